#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_MASKED_COPY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_MASKED_COPY_H_

#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// The context without anything that tells what was typed: letters and digits are masked, and touch
// points have neither keys nor places.
InputContext MakeMaskedInputContextCopy(const InputContext& context);

// One character for each: "Hi, 42 é!" gives "Aa, 00 a!".
std::string MaskTextForDebug(std::string_view text);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_MASKED_COPY_H_
