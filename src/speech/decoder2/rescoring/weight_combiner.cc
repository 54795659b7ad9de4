/*
 * Mixes the search's cost for a word with the cost from each rescoring component, and undoes that
 * mixing. CombineScores and LatticeScores walk parameters and scores in step and hand each pair to
 * Mix or Unmix, which share UseLatticeScore to decide when the search's own cost stands.
 * CombineOrLattice wraps the Combine of a subclass and falls back to the lattice cost.
 */
#include "speech/decoder2/rescoring/weight_combiner.h"

#include <algorithm>
#include <cmath>

#include "absl/strings/str_cat.h"
#include "base/strings.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "speech/decoder2/search_error.h"

namespace speech_decoder {
namespace {

// Whether the parameters prefer the search's own cost to the mixed one.
bool UseLatticeScore(const WeightCombinationParams& params, float mixed, float lattice) {
  // An unset flag must not act like false, hence the has_ test. True lets no mixed cost above the
  // lattice cost through, false none below it: with mixed 5 and lattice 2, true keeps 2, while
  // false goes on to the mixing method.
  if (params.has_positive_biasing() &&
      (params.positive_biasing() ? mixed > lattice : mixed < lattice)) {
    return true;
  }
  switch (params.lm_mixing_method()) {
    case LM_MIXING_METHOD_MIN:
      return lattice < mixed;
    case LM_MIXING_METHOD_MAX:
      return mixed < lattice;
    default:
      return false;
  }
}

float Mix(const WeightCombinationParams& params, float lattice, float rescore) {
  float mixed = params.rescore_lm_scale() * rescore + params.lattice_lm_scale() * lattice;
  // The floor applies to the weighted sum, before normalization turns a sum x into log(e^x + 1),
  // which maps 0 to about 0.693. The choice against the lattice cost comes last and sees the final
  // value.
  if (params.has_min_rescoring_weight()) mixed = std::max(mixed, params.min_rescoring_weight());
  if (params.local_normalization()) mixed = std::log(std::exp(mixed) + 1);
  return UseLatticeScore(params, mixed, lattice) ? lattice : mixed;
}

// Solves Mix for the lattice cost, so lattice_lm_scale must not be zero. With scales 0.25 and
// 0.75, combined 3.75 and rescore 4 give (3.75 - 3) / 0.25 = 3.
float Unmix(const WeightCombinationParams& params, float combined, float rescore) {
  float lattice = combined;
  if (!params.local_normalization()) {
    lattice = (combined - params.rescore_lm_scale() * rescore) / params.lattice_lm_scale();
  } else if (combined > 0) {
    lattice = (std::log(std::exp(combined) - 1) - params.rescore_lm_scale() * rescore) /
              params.lattice_lm_scale();
  }
  // If Mix had kept the lattice cost, `combined` already is that cost. With MIN, scales of 0.5,
  // lattice 2 and rescore 6, Mix returns 2; solving gives -2, which is below 2, so 2 is returned.
  return UseLatticeScore(params, combined, lattice) ? combined : lattice;
}

bool ApproximatelyEqual(float a, float b) {
  constexpr float kEpsilon = 1.0f / (1 << 18);
  // Catches equal infinities, whose difference would be NaN.
  if (a == b) return true;
  if (!std::isfinite(a) || !std::isfinite(b)) return false;
  const float largest = std::max(std::abs(a), std::abs(b));
  // The tolerance is relative above 1 and absolute below: about 0.0038 at 1000, about 0.0000038 at
  // 0.5.
  return largest <= kEpsilon || std::abs(a - b) <= std::max(largest * kEpsilon, kEpsilon);
}

}  // namespace

// The count reads the member, not the parameter, which has been moved from by then. This relies on
// weight_params_ being declared before num_weights_.
WeightCombiner::WeightCombiner(std::vector<std::string> identifiers,
                               std::vector<WeightCombinationParams> weight_params,
                               int32_t num_extra_weights)
    : identifiers_(std::move(identifiers)),
      weight_params_(std::move(weight_params)),
      num_weights_(static_cast<int32_t>(weight_params_.size()) + num_extra_weights) {}

WeightCombiner::~WeightCombiner() = default;

util::Status WeightCombiner::Initialize() {
  if (identifiers_.size() != weight_params_.size()) {
    return SearchError(StdSv(absl::StrCat("different number of identifiers and weight params ",
                                          identifiers_.size(), " vs ", weight_params_.size())));
  }
  if (identifiers_.empty()) return SearchError("invalid number of identifiers.");
  return util::Status();
}

void WeightCombiner::CombineScores(float lattice, const std::vector<float>& scores,
                                   std::vector<float>* combined) const {
  combined->clear();
  for (size_t i = 0; i < weight_params_.size(); ++i) {
    // Scaling kNoScore would make it look like a real cost, so it bypasses Mix. `scores` needs an
    // entry for each component; further ones are not read here.
    combined->push_back(scores[i] == kNoScore ? kNoScore
                                              : Mix(weight_params_[i], lattice, scores[i]));
  }
}

void WeightCombiner::LatticeScores(float combined, const std::vector<float>& scores,
                                   std::vector<float>* lattice) const {
  lattice->clear();
  for (size_t i = 0; i < weight_params_.size(); ++i) {
    lattice->push_back(scores[i] == kNoScore ? kNoScore
                                             : Unmix(weight_params_[i], combined, scores[i]));
  }
}

float CombineOrLattice(WeightCombiner* combiner, float lattice, const std::vector<float>& scores,
                       bool outside_set) {
  // Checked first because Combine may index `scores` by component.
  if (combiner->num_weights() != static_cast<int32_t>(scores.size())) return lattice;
  const float combined = combiner->Combine(lattice, scores, outside_set).second;
  // Rounding noise counts as no change: 2.000001 against 2 returns the lattice cost itself.
  return combined == kNoScore || ApproximatelyEqual(combined, lattice) ? lattice : combined;
}

}  // namespace speech_decoder
