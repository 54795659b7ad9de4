#ifndef SPEECH_DECODER2_KEY_PAIR_LABELS_H_
#define SPEECH_DECODER2_KEY_PAIR_LABELS_H_

#include <fst/symbol-table.h>

#include <cstdint>

#include "speech/decoder2/keyboard_score_cache.h"

namespace speech_decoder {
namespace keyboard {

// The symbol of the silence between two words, which the space key types.
inline constexpr char kSilenceSymbol[] = "sil";

// What may stand in the place of the key before, where there is none.
inline constexpr int32_t kNoPreviousKey = 0;
inline constexpr int32_t kUserWordStart = 2;  // of a word spelt in characters
inline constexpr int32_t kLiteralStart = 3;   // of a word kept as typed

// The input labels of a lexicon over pairs of keys, behind the special labels: with n = the first
// free key of the key symbols, label 9 + p + n * q stands for key q after key p.
class KeyPairLabels {
 public:
  constexpr explicit KeyPairLabels(int32_t num_keys) : num_keys_(num_keys) {}
  explicit KeyPairLabels(const fst::SymbolTable& key_symbols)
      : KeyPairLabels(static_cast<int32_t>(key_symbols.AvailableKey())) {}

  constexpr int32_t Label(int32_t previous, int32_t key) const {
    return kNumSpecialLabels + previous + num_keys_ * key;
  }
  // The two keys of a label from `kFirstKeyLabel` on.
  constexpr int32_t Key(int32_t label) const { return (label - kNumSpecialLabels) / num_keys_; }
  constexpr int32_t PreviousKey(int32_t label) const {
    return (label - kNumSpecialLabels) % num_keys_;
  }

  // The size of tables over all labels, with some room behind the last one.
  constexpr int32_t TableSize() const { return num_keys_ * num_keys_ + 2 * kNumSpecialLabels; }

 private:
  int32_t num_keys_;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_KEY_PAIR_LABELS_H_
