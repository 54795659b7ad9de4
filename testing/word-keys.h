#ifndef TESTING_WORD_KEYS_H_
#define TESTING_WORD_KEYS_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_map.h"

namespace fixtures {

// Key labels: 0 for none, `kSilence` for the pause after a word, then one for each letter.
inline constexpr int32_t kSilence = 10;
// "'" and "-", which are on no layout of ours but can be typed.
inline constexpr int32_t kApostrophe = 37;
inline constexpr int32_t kHyphen = 38;
inline constexpr int32_t kNumKeySymbols = 39;

// Special input labels: a gesture stays on its key for the second of two equal letters; a word ends
// without a key.
inline constexpr int32_t kSameKeyAgain = 1;
inline constexpr int32_t kWordEnd = 2;

// Whether the word has letters and nothing else but "'" and "-". Chinese, Japanese and Korean
// characters are no letters: there are too many for a key each.
bool IsMadeOfLetters(std::string_view word);

// The keys of a model: those above, and behind them one for each other letter of its words. On a
// keyboard without a key for "é", that of "e" types it, too.
class WordKeys {
 public:
  explicit WordKeys(const std::vector<std::string>& words = {});

  const fst::SymbolTable& symbols() const { return symbols_; }
  const std::vector<int32_t>& letters() const { return letters_; }  // without "'" and "-"

  // Capitals are typed as small letters. Empty for a word with other characters.
  std::vector<int32_t> KeysOfWord(std::string_view word, bool with_marks = false) const;
  // With "'" and "-" or without them; with "œ" or "oe".
  std::vector<std::vector<int32_t>> WaysToType(std::string_view word) const;

  // The lexicon's input label for `key` after `previous` (0: none).
  int32_t PairLabel(int32_t previous, int32_t key) const;

 private:
  void AddKey(int32_t character, int32_t label);

  fst::SymbolTable symbols_;
  std::vector<int32_t> letters_;
  absl::flat_hash_map<int32_t, int32_t> labels_;  // by character
};

// The same for words of "a" to "z".
std::vector<int32_t> KeysOfWord(std::string_view word);
int32_t KeyPairLabel(int32_t previous, int32_t key);
// The input labels of words, each with a space behind it.
std::vector<int32_t> KeyPairLabels(const std::vector<std::string>& words);

}  // namespace fixtures

#endif  // TESTING_WORD_KEYS_H_
