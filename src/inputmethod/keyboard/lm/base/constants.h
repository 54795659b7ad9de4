#ifndef INPUTMETHOD_KEYBOARD_LM_BASE_CONSTANTS_H_
#define INPUTMETHOD_KEYBOARD_LM_BASE_CONSTANTS_H_

#include <string_view>

namespace keyboard {
namespace lm {

// The texts that stand in a context for the start of a sentence and for a word that nobody knows.
inline constexpr char kSentenceStartText[] = "<S>";
inline constexpr char kUnknownText[] = "<UNK>";

// The term ids that every language model keeps for itself.
enum ReservedTermId {
  kSentenceStartId = 0,  // "<S>"
  kSentenceEndId = 1,    // "</S>"
  kUnknownId = 2,        // "<UNK>"
  kNoneId = 3,           // "<NONE>"
  kNotReservedId = 4,    // the answer for any other text
};

int GetReservedTermId(std::string_view text);
// Empty, with an error in the log, for an id that is not reserved.
std::string_view GetReservedTermText(int id);

}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_BASE_CONSTANTS_H_
