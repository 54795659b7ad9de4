#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_CONTEXT_CASING_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_CONTEXT_CASING_H_

#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

class DecodingContext;
class LanguageUtilsInterface;

// The text in the case in which the composing region is typed. `keep_case`: capitals throughout
// only for caps lock.
std::string ApplyContextCasing(const LanguageUtilsInterface& language_utils, std::string_view text,
                               const InputContext& context,
                               KeyboardRuntimeParams::CapsMode caps_mode, bool keep_case);

// Whether the typed text, by its capitals, may be corrected to `text`.
bool AcceptsCasing(const LanguageUtilsInterface& language_utils,
                   const DecodingContext& decoding_context, std::string_view typed_text,
                   std::string_view text, bool starts_sentence);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REPLY_CONTEXT_CASING_H_
