#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_LM_FST_STATE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_LM_FST_STATE_H_

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {

// Finds the state of a language model that spells its words in smaller units.
//
// States with a back-off arc lie between two words, those without one inside a word. A word that a
// history does not know is walked once more, from its first unit, after backing off.
class SubwordLmFstState : public speech::NgramFstState {
 public:
  using NgramFstState::NgramFstState;

  std::unique_ptr<NgramFstState> Clone() const override;
  int32_t GetState(const std::vector<int32_t>& context, bool from_unigram,
                   float* cost = nullptr) override;

  // The state that the units lead to and their cost. The cost is infinite when the model cannot
  // spell them; the state is the unigram state then, or -1 without a state to start from.
  std::pair<int32_t, float> Walk(const std::vector<int32_t>& labels, int32_t start_state);

 private:
  SubwordLmFstState(const SubwordLmFstState&) = default;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_CONTEXT_SUBWORD_LM_FST_STATE_H_
