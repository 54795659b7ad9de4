#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VIETNAMESE_VNI_TRANSFORM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VIETNAMESE_VNI_TRANSFORM_H_

#include <cstdint>

namespace keyboard {
namespace decoder {

// What a digit makes of the letter before it in the VNI way of typing Vietnamese: 0 to 5 change the
// tone, 6 to 9 put a hat, horn, breve or stroke on the letter. The letter itself where that makes
// no Vietnamese letter, or the same one.
int32_t VietnameseVniTransform(int32_t letter, char digit);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_TRANSFORM_VIETNAMESE_VNI_TRANSFORM_H_
