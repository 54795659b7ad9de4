#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_REACHABLE_WORDS_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_REACHABLE_WORDS_H_

#include <fst/fst.h>

#include <cstdint>
#include <memory>

#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"

namespace speech_decoder {
namespace keyboard {

using NbestWords = ::keyboard::decoder::NbestKeyedHeap<int32_t>;
using ::keyboard::decoder::NbestRecord;

namespace internal {
class ReachableDataInterface;
}  // namespace internal

// Tells which words a state of the lexicon can still become and what the language model thinks of
// them.
class ReachableWords {
 public:
  // What is missing in either model is logged and makes the object invalid.
  ReachableWords(const fst::Fst<fst::StdArc>& lexicon, const fst::Fst<fst::StdArc>& lm);
  ~ReachableWords();

  bool IsValid() const;

  // Whether every word can still follow: nothing of a new one was typed yet.
  bool ReachesAll(int32_t lexicon_state) const {
    return NumReachable(lexicon_state) >= num_reachable_;
  }

  // Offers the words that the lexicon state reaches and that have an arc at the language model's
  // state, with the arc's weight added to both costs of the record. `want_next_state`: the record
  // tells where the arc leads. True when a word was taken.
  bool AddReachable(int32_t lexicon_state, int32_t lm_state, const NbestRecord& costs,
                    NbestWords* nbest, bool want_next_state);

 private:
  int32_t NumReachable(int32_t lexicon_state) const;

  const std::unique_ptr<const fst::Fst<fst::StdArc>> lm_;
  const bool lm_is_sorted_;
  const std::unique_ptr<internal::ReachableDataInterface> data_;  // null: the lexicon has none
  int32_t num_reachable_ = 0;                                     // from the start of the lexicon
  int32_t lm_num_states_ = 0;
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_REACHABLE_WORDS_H_
