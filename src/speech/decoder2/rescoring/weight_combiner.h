#ifndef SPEECH_DECODER2_RESCORING_WEIGHT_COMBINER_H_
#define SPEECH_DECODER2_RESCORING_WEIGHT_COMBINER_H_

#include <cstdint>
#include <limits>
#include <string>
#include <utility>
#include <vector>

#include "util/task/status.h"

namespace speech_decoder {

class WeightCombinationParams;

// A component that has no cost for a word says this.
constexpr float kNoScore = std::numeric_limits<float>::max();

// Mixes the costs that rescoring models give a word into the one that the search found.
class WeightCombiner {
 public:
  // `num_extra_weights` costs are expected beside the one of each component.
  WeightCombiner(std::vector<std::string> identifiers,
                 std::vector<WeightCombinationParams> weight_params, int32_t num_extra_weights);
  virtual ~WeightCombiner();

  // Fails when identifiers and parameters don't pair up.
  util::Status Initialize();
  int32_t num_weights() const { return num_weights_; }

  // Whether Combine wants to know that a word is outside the main vocabulary.
  virtual bool WantsLabelTest() const { return false; }

  // One mixed cost for each component; kNoScore stays as it is.
  virtual void CombineScores(float lattice, const std::vector<float>& scores,
                             std::vector<float>* combined) const;
  // The inverse: the search's cost from the mixed one.
  virtual void LatticeScores(float combined, const std::vector<float>& scores,
                             std::vector<float>* lattice) const;

  // The component that decides and the cost of the word.
  virtual std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores) = 0;
  virtual std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores,
                                            bool /*outside_set*/) {
    return Combine(lattice, scores);
  }

 protected:
  const std::vector<WeightCombinationParams>& weight_params() const { return weight_params_; }

 private:
  const std::vector<std::string> identifiers_;
  const std::vector<WeightCombinationParams> weight_params_;
  const int32_t num_weights_;
};

// The cost of a word after mixing, or `lattice` when the scores don't fit the combiner or change
// nothing.
float CombineOrLattice(WeightCombiner* combiner, float lattice, const std::vector<float>& scores,
                       bool outside_set);

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_RESCORING_WEIGHT_COMBINER_H_
