#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_H_

#include <memory>

#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {

class DecodingContext;
class KeyboardLanguageParams;

// The rules of one language. Null, with an error in the log, when the parameters name no language.
// `decoding_context` must outlive them.
std::unique_ptr<LanguageUtilsInterface> MakeLanguageUtils(const DecodingContext* decoding_context,
                                                          const KeyboardLanguageParams& params);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_H_
