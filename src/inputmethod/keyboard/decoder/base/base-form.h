#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_BASE_FORM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_BASE_FORM_H_

#include <cstdint>
#include <string_view>
#include <vector>

namespace keyboard {
namespace decoder {

// Comparing words while ignoring case, accents and the variant forms of each script.

// The letter without its accent or variant form: "É" gives "E".
int32_t BaseFormFold(int32_t codepoint);
int32_t ToLowerCodepointSimple(int32_t codepoint);
// Both: "É" gives "e".
int32_t ToLowerBaseForm(int32_t codepoint);
std::vector<int32_t> ToLowerBaseFormCodepoints(std::string_view text);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_BASE_FORM_H_
