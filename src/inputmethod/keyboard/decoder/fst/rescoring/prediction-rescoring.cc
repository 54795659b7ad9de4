/*
 * Runs labels through the user's models, handing the state on from one to the next, and gives back
 * the mixed costs.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/prediction-rescoring.h"

#include <algorithm>
#include <limits>

namespace keyboard {
namespace decoder {

bool RescoreLabel(const speech_decoder::RescoringComponents& rescoring, int32_t label,
                  int32_t* state, float* cost) {
  std::vector<float> scores;
  int32_t next_state = 0;
  // Both outputs are still untouched here.
  if (!rescoring.lm()->ScoreNextWord(*state, label, *cost, &scores, &next_state)) return false;
  *cost = speech_decoder::CombineOrLattice(rescoring.combiner(), *cost, scores,
                                           /*outside_set=*/false);
  *state = next_state;
  return true;
}

float RescoreSequence(const speech_decoder::RescoringComponents& rescoring,
                      const std::vector<int32_t>& labels, int32_t state, float cost) {
  // An infinite cost becomes the largest finite float before it is handed on or returned.
  cost = std::min(cost, std::numeric_limits<float>::max());
  float total = 0;
  for (size_t i = 0; i < labels.size(); ++i) {
    // The last label carries the cost.
    float label_cost = i + 1 == labels.size() ? cost : 0;
    int32_t next_state = 0;
    // One refused label makes the sum so far useless, so the word keeps its cost as a whole.
    if (!rescoring.Rescore(state, labels[i], &label_cost, &next_state)) return cost;
    total += label_cost;
    state = next_state;
  }
  return total;
}

}  // namespace decoder
}  // namespace keyboard
