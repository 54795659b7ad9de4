#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_KEYBOARD_WEIGHT_COMBINER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_KEYBOARD_WEIGHT_COMBINER_H_

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "speech/decoder2/rescoring/weight_combiner.h"

namespace keyboard {
namespace decoder {

// Mixes the costs that the user's own models give a word into the one that the search found.
//
// In models of characters or word segments, where the search found the word piece by piece, extra
// costs follow those of the user's models: what the search's pieces cost together, and for
// characters also what the main model itself asks for the word. The change that the user's models
// make to them is carried over to the cost of the last piece.
class KeyboardWeightCombiner : public speech_decoder::WeightCombiner {
 public:
  // One parameter message and one cost of words unknown to the main model for each user model.
  KeyboardWeightCombiner(std::vector<std::string> identifiers,
                         std::vector<speech_decoder::WeightCombinationParams> weight_params,
                         std::vector<float> oov_costs, fst::LmType lm_type);

  bool WantsLabelTest() const override { return true; }
  // Not to be called without the flag.
  std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores) override;
  std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores,
                                    bool outside_set) override;

 private:
  // The costs of a word that the main model has none for.
  std::vector<float> OovScores(const std::vector<float>& scores) const;

  const std::vector<float> oov_costs_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_KEYBOARD_WEIGHT_COMBINER_H_
