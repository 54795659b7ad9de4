#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_HALVOREN_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_HALVOREN_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

namespace keyboard {

namespace logging::halvoren {
enum InputSource : int;
}

namespace decoder {

class InputContext;

// One edit of the text around the cursor. All positions count characters.
struct HalvorenDiff {
  std::string inserted_text;
  std::string deleted_text;
  int32_t cursor_delta = 0;  // how far the cursor moved
  int32_t edit_offset = 0;   // where the edit starts, from where the cursor was
  logging::halvoren::InputSource source = {};
  std::vector<std::string> text_metadata;  // a serialised QuorbleTextMetadata for each new span
};

// Takes edits to the host's training cache.
class HalvorenClientInterface {
 public:
  // Waits until everything queued has arrived.
  virtual ~HalvorenClientInterface() = default;

  // Sends at once; only on a thread that may call the host.
  virtual void LogDecoderDiff(const HalvorenDiff& diff) const = 0;
  // Queues the edit. When the queue is full the edit is lost and the client has failed.
  virtual void LogDecoderDiffAsync(HalvorenDiff diff) = 0;
  // A client that has failed never recovers.
  virtual bool HasFailed() const = 0;
  // Tells the host that no more edits will come.
  virtual void ShutdownClient() = 0;
};

// Reports each operation of a decoder session to a training-cache client, as one edit. The session
// owns it, and destroys it outside its locks, since the client's destructor waits.
class Halvoren {
 public:
  explicit Halvoren(std::unique_ptr<HalvorenClientInterface> client);

  // `operation` is the DecoderOperation that changed `before` into `after`. Returns false when the
  // client has failed; this object is of no more use then.
  bool LogInputContextDiff(const InputContext& before, const InputContext& after, int operation);

 private:
  const std::unique_ptr<HalvorenClientInterface> client_;
};

// Valid during the call that it is handed to.
using HalvorenClientFactory = std::function<std::unique_ptr<Halvoren>()>;

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_HALVOREN_H_
