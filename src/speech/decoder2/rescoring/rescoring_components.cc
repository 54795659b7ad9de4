/*
 * Has the language model score a word and the combiner mix the result with the search's cost.
 */
#include "speech/decoder2/rescoring/rescoring_components.h"

#include <utility>
#include <vector>

namespace speech_decoder {

RescoringComponents::RescoringComponents(std::unique_ptr<RescoringLm> lm,
                                         std::unique_ptr<WeightCombiner> combiner)
    : lm_(std::move(lm)), combiner_(std::move(combiner)) {}

RescoringComponents::~RescoringComponents() = default;

bool RescoringComponents::Rescore(int32_t state, int32_t label, float* cost,
                                  int32_t* next_state) const {
  scores_.clear();
  // Returns before `cost` is written, so a refused word keeps its price. The scores are cleared
  // first so that none of the previous word remain.
  if (!lm_->ScoreNextWord(state, label, *cost, &scores_, next_state)) return false;
  const bool outside_set = combiner_->WantsLabelTest() && lm_->IsLabelOutsideSet(label);
  *cost = CombineOrLattice(combiner_.get(), *cost, scores_, outside_set);
  return true;
}

}  // namespace speech_decoder
