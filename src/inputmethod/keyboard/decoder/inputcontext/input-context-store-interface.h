#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_INTERFACE_H_

#include <memory>
#include <string>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// Takes suggestions out of a diff that do not suit the text field, such as all but addresses.
class SuggestionDiffFilterInterface {
 public:
  virtual ~SuggestionDiffFilterInterface() = default;

  // `context` is the text after the change. Called while the store is locked.
  virtual void Filter(const InputContext& context, ClientDiff* diff) = 0;
};

// Keeps the text around the cursor as the client is known to show it.
//
// An edit asks for the text, changes a copy and hands both back; the answer is what the client has
// to change. Client and store may be out of step by one change: every request tells which reply the
// client saw last, and one that missed the last reply works on the text before it. Requests that
// are older than the last accepted one are stale and change nothing. Thread-safe.
class InputContextStoreInterface {
 public:
  virtual ~InputContextStoreInterface() = default;

  // The text to work on; null for a stale request.
  virtual std::shared_ptr<const InputContext> GetInputContextForOperation(
      DecoderOperation operation, const DecoderRequestMetadata& request_metadata) = 0;

  struct UpdateOptions {
    bool send_suggestions = false;
    SuggestionDiffFilterInterface* filter = nullptr;
  };
  // Stores the text after an operation; nobody else may change it any more.
  virtual void UpdateInputContext(DecoderOperation operation,
                                  std::shared_ptr<const InputContext> before,
                                  std::shared_ptr<InputContext> after,
                                  const DecoderRequestMetadata& request_metadata,
                                  const UpdateOptions& options, ClientDiff* diff) = 0;
  virtual void UpdateForRecapitalization(std::shared_ptr<const InputContext> before,
                                         std::shared_ptr<InputContext> after,
                                         const DecoderRequestMetadata& request_metadata,
                                         RecapitalizeSelectionResponse* response) = 0;
  // Starts afresh with a text; returns the sequence number to tell the client.
  virtual int ResetInputContext(InputContext context,
                                const DecoderRequestMetadata& request_metadata) = 0;

  // The text that the last abort of the composing region replaced.
  virtual void SetAbortedInputContext(InputContext context) = 0;
  virtual InputContext GetAbortedInputContext() const = 0;

  virtual GetInputContextResponse MakeGetInputContextResponse(
      const GetInputContextRequest& request) = 0;
  // With nothing in it that was typed.
  virtual void GetDebugInputContext(GetDebugInputContextResponse* response) const = 0;
  virtual SuggestionMode GetSuggestionMode() const = 0;
  virtual bool IsCursorPastSpanStart() const = 0;

  // How much text is kept, and how much of its history.
  virtual void SetParams(const KeyboardRuntimeParams& params) = 0;
};

std::string DecoderOperationName(int operation);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_INPUT_CONTEXT_STORE_INTERFACE_H_
