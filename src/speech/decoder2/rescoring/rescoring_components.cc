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
  std::vector<float> scores;
  if (!lm_->ScoreNextWord(state, label, *cost, &scores, next_state)) return false;
  const bool outside_set = combiner_->WantsLabelTest() && lm_->IsLabelOutsideSet(label);
  *cost = CombineOrLattice(combiner_.get(), *cost, scores, outside_set);
  return true;
}

}  // namespace speech_decoder
