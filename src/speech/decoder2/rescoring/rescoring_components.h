#ifndef SPEECH_DECODER2_RESCORING_RESCORING_COMPONENTS_H_
#define SPEECH_DECODER2_RESCORING_RESCORING_COMPONENTS_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "speech/decoder2/rescoring/rescoring_lm.h"
#include "speech/decoder2/rescoring/weight_combiner.h"

namespace speech_decoder {

// A rescoring language model with the combiner that mixes its costs into the search's. One thread at
// a time.
class RescoringComponents {
 public:
  RescoringComponents(std::unique_ptr<RescoringLm> lm, std::unique_ptr<WeightCombiner> combiner);
  ~RescoringComponents();

  bool IsValid() const { return lm_ != nullptr && combiner_ != nullptr; }
  RescoringLm* lm() const { return lm_.get(); }
  WeightCombiner* combiner() const { return combiner_.get(); }

  // Replaces the cost of a word after a history by the mixed one and answers the history that
  // follows. False, and the cost stays, when the model does not know the word.
  bool Rescore(int32_t state, int32_t label, float* cost, int32_t* next_state) const;

 private:
  const std::unique_ptr<RescoringLm> lm_;
  const std::unique_ptr<WeightCombiner> combiner_;
  mutable std::vector<float> scores_;  // kept for its memory: a search rescores thousands of words
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_RESCORING_RESCORING_COMPONENTS_H_
