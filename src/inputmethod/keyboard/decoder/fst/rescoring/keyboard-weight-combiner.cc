/*
 * Mixes the main model's cost of a word with those of the user's models and returns the index of
 * the cheapest with its cost. Scores hold one cost for each user model and then those that subword
 * models add, for which the main cost of the whole word replaces that of the last piece.
 */
#include "inputmethod/keyboard/decoder/fst/rescoring/keyboard-weight-combiner.h"

#include <algorithm>

#include "base/logging.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace keyboard {
namespace decoder {
namespace {

using speech_decoder::kNoScore;

// The cost of a word that no model at all has one for.
constexpr float kUnknownWordCost = 15;

// Must agree with the number of scores that the language model from MakeLm appends.
int32_t NumExtraScores(fst::LmType lm_type) {
  switch (lm_type) {
    case fst::CHAR_LM:
      return 2;
    case fst::BISE_LM:
      return 1;
    default:
      return 0;
  }
}

// The first of the cheapest; -1 when there are none but missing ones.
std::pair<int32_t, float> Cheapest(const std::vector<float>& scores) {
  const auto best = std::min_element(scores.begin(), scores.end());
  if (best == scores.end() || !(*best < kNoScore)) return {-1, kNoScore};
  return {best - scores.begin(), *best};
}

}  // namespace

KeyboardWeightCombiner::KeyboardWeightCombiner(
    std::vector<std::string> identifiers,
    std::vector<speech_decoder::WeightCombinationParams> weight_params,
    std::vector<float> oov_costs, fst::LmType lm_type)
    : WeightCombiner(std::move(identifiers), std::move(weight_params), NumExtraScores(lm_type)),
      oov_costs_(std::move(oov_costs)) {
  CHECK(oov_costs_.size() == this->weight_params().size());
}

// Without `outside_set` the right costs can't be chosen, so callers must use the other overload.
std::pair<int32_t, float> KeyboardWeightCombiner::Combine(float, const std::vector<float>&) {
  LOG(FATAL) << "Invalid call";
  return {-1, kNoScore};
}

std::pair<int32_t, float> KeyboardWeightCombiner::Combine(float lattice,
                                                          const std::vector<float>& scores,
                                                          bool outside_set) {
  if (outside_set) {
    const std::pair<int32_t, float> best = Cheapest(OovScores(scores));
    // A word outside the set still gets an answer, under index 0.
    return best.first == -1 ? std::make_pair(0, kUnknownWordCost) : best;
  }

  const size_t num_models = oov_costs_.size();
  float reference = lattice;
  float offset = 0;  // from the mixed cost of the word to that of its last piece
  if (scores.size() > num_models && scores[num_models] != kNoScore) {
    reference = scores[num_models];
    // With 3 for the last piece and 6 for the whole word this is -3: the earlier pieces are
    // already paid for on the path, so a mixed cost of 5 returns 2.
    offset = lattice - reference;
  }
  if (scores.size() > num_models + 1) {
    const float main_score = scores[num_models + 1];
    // With a main score the offset becomes `lattice` minus that score. Without one it becomes
    // `lattice` itself, on top of the user's cost.
    offset += main_score == kNoScore ? reference : reference - main_score;
    reference = main_score;
  }

  std::vector<float> combined;
  if (reference == kNoScore) {
    combined = OovScores(scores);
  } else {
    CombineScores(reference, scores, &combined);
  }
  std::pair<int32_t, float> best = Cheapest(combined);
  // A missing result stays exactly `kNoScore`.
  if (best.first != -1) best.second += offset;
  return best;
}

std::vector<float> KeyboardWeightCombiner::OovScores(const std::vector<float>& scores) const {
  std::vector<float> sums(oov_costs_.size(), kNoScore);
  for (size_t i = 0; i < sums.size(); ++i) {
    // Adding to `kNoScore` could make a missing cost look like a real one.
    if (scores[i] != kNoScore) sums[i] = scores[i] + oov_costs_[i];
  }
  return sums;
}

}  // namespace decoder
}  // namespace keyboard
