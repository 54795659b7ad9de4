#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_WORD_HISTORIES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_WORD_HISTORIES_H_

#include <cstdint>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/container/inlined_vector.h"

namespace keyboard {
namespace decoder {

// Labels of words, oldest first.
using WordHistory = absl::InlinedVector<int32_t, 4>;

// Gives numbers to the histories of words that a search meets. Two ways to count them:
//
// By what is left of a history, the last words that a language model still looks at: all others are
// one. Or by all words since the start: a search that knows histories by their numbers alone then
// keeps them apart, even where no model knows any of the words.
class WordHistories {
 public:
  enum class Identity { kLastWords, kAllWords };

  explicit WordHistories(Identity identity) : identity_(identity) { Clear(); }

  Identity identity() const { return identity_; }

  // Forgets all histories but the empty one.
  void Clear();

  static constexpr int32_t kEmpty = 0;

  // The last words; valid until the next call of Add or Clear.
  const WordHistory& last_words(int32_t history) const;

  // The history that `label` follows, of which `last_words` still count afterwards.
  int32_t Add(int32_t history, int32_t label, const WordHistory& last_words);

 private:
  const Identity identity_;
  std::vector<WordHistory> last_words_;                // by number, when only they count
  absl::flat_hash_map<WordHistory, int32_t> numbers_;  // of them
  absl::flat_hash_map<int32_t, WordHistory> by_path_;  // by a hash of all words
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_WORD_HISTORIES_H_
