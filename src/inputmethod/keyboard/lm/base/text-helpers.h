#ifndef INPUTMETHOD_KEYBOARD_LM_BASE_TEXT_HELPERS_H_
#define INPUTMETHOD_KEYBOARD_LM_BASE_TEXT_HELPERS_H_

#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"

namespace keyboard {
namespace lm {

// Splits at spaces and around runs of Chinese letters, which are a word each, or a word a letter
// when `split_chinese` is set.
std::vector<std::string> SplitWords(std::string_view text, bool split_chinese);

// Unicode normalisation form C, except for "<" and ">".
std::string NormalizeText(std::string_view text);

// The ways in which a sequence of pinyin syllables may be typed: in full or by initials.
std::set<std::string> BuildSyllableSpellings(absl::Span<const std::string> syllables);

}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_BASE_TEXT_HELPERS_H_
