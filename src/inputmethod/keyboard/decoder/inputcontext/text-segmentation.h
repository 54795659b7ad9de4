#ifndef INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_TEXT_SEGMENTATION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_TEXT_SEGMENTATION_H_

#include <string_view>

namespace keyboard {
namespace decoder {

class InputContext;
class LanguageUtilsInterface;

// Appends the words, separators and emoji of a text to the context. A word that goes on where the
// context ends joins its last span.
void SegmentTextIntoSpans(std::string_view text, const LanguageUtilsInterface& language_utils,
                          InputContext* context);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_INPUTCONTEXT_TEXT_SEGMENTATION_H_
