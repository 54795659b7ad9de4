#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_MORSE_CODE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_MORSE_CODE_H_

#include <cstdint>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

// A Morse pattern is a number: a leading 1, then a bit for each sign, 1 for a dash.
constexpr int32_t kEmptyMorsePattern = 1;

// The pattern with one more sign. After six signs the next one starts anew.
int32_t AddMorseSign(int32_t pattern, bool dash);

// The character of a pattern; 0 for none. An empty pattern stands for a blank.
int32_t MorseCharacter(int32_t pattern);
MorseAction MorseActionOf(int32_t pattern);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_MORSE_CODE_H_
