#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_LAYOUT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_LAYOUT_H_

#include <cstdint>
#include <string_view>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

// Questions to a layout that need no Keyboard. Keys are answered as null when there is none.

// Whether decoders must be rebuilt for a new layout: only sizes, codes, labels and places count.
bool KeyboardLayoutsEqual(const KeyboardLayout& a, const KeyboardLayout& b);
bool KeysEqual(const Key& a, const Key& b);

// The first key with the code. Visible keys are those not excluded from decoding.
const Key* GetKeyGeometry(const KeyboardLayout& layout, int32_t code);
const Key* GetVisibleKeyGeometry(const KeyboardLayout& layout, int32_t code);
// The key of the lower-case character or else of its base letter.
const Key* GetVisibleKeyGeometryAnyCase(const KeyboardLayout& layout, int32_t code);

const Key* FindNearestKey(const KeyboardLayout& layout, float x, float y, bool visible_only);

// Types the text as people do, missing the centres of keys by a normal deviation. The scales are
// standard deviations in key widths. Each thread repeats its own sequence of deviations.
TouchData SynthesizeNoisyTouchData(std::string_view text, float x_scale, float y_scale,
                                   const KeyboardLayout& layout);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_LAYOUT_H_
