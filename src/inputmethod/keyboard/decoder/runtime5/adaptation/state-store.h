#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATE_STORE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATE_STORE_H_

#include <string>

#include "inputmethod/keyboard/decoder/base/proto-store.h"

namespace keyboard {
namespace decoder {

class AdaptationState;

namespace adaptation {

// Keeps what was learnt for each locale in a file of its own: "adapt_state.en_US.dat".
class StateStore {
 public:
  explicit StateStore(std::string directory);

  // As those of the ProtoStore. Without a folder all files are missing.
  FileReading Load(const std::string& locale, AdaptationState* state) const;
  bool Save(const std::string& locale, const AdaptationState& state) const;

  // Locales come from the host: one that would lead to another folder names no file.
  static bool IsValidLocale(const std::string& locale);

 private:
  std::string PathFor(const std::string& locale) const;

  const std::string directory_;
  const ProtoStore files_;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATE_STORE_H_
