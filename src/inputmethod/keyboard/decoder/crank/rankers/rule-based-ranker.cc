/*
 * Puts the suggestions of the decoder and the engines into one list by their own scores. Rank()
 * first drops the answers of engines that doubt themselves, then rescales emoji, joins equal
 * texts, adds a weight to next words that have another source too, and sorts. The order matters,
 * since joining compares rescaled scores and the last weight depends on the joined sources. The
 * weights are fixed at construction and Rank() works on copies, so calls share nothing that
 * changes.
 */
#include "inputmethod/keyboard/decoder/crank/rankers/rule-based-ranker.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "absl/strings/str_format.h"
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"
#include "inputmethod/keyboard/decoder/crank/rankers/candidate-lists.h"

namespace keyboard::decoder::crank {
namespace {

// No candidate is likelier than certain.
void SetScore(float score, DecodedCandidate* candidate) {
  // NaN has to be caught first: std::min(NaN, 0) would return NaN.
  candidate->set_score(std::isnan(score) ? -std::numeric_limits<float>::infinity()
                                         : std::min(score, 0.0f));
}

// Whether the network of the engine thinks that none of its candidates fits.
bool IsDoubtful(const EngineOperationResponse& response) {
  // Both fields must be present, and a score equal to the threshold is not yet doubtful.
  return response.has_unk_score() && response.has_unk_threshold() &&
         response.unk_score() > response.unk_threshold();
}

}  // namespace

RuleBasedRanker::RuleBasedRanker(const RankerDefinition& definition)
    : emoji_slope_(GetFloatParam(definition.params(), "ranker_additional_weight_slope_emoji", 0.9)),
      emoji_intercept_(
          GetFloatParam(definition.params(), "ranker_additional_weight_intercept_emoji", -0.25)),
      next_word_and_other_weight_(
          GetFloatParam(definition.params(), "ranker_additional_weight_nwp_and_other", 0)) {}

RankerResponse RuleBasedRanker::Rank(const std::vector<EngineOperationResponse>& responses) const {
  RankerResponse result;
  CandidateList* const ranked = result.mutable_candidates();
  CandidateList of_engines;
  for (const EngineOperationResponse& response : responses) {
    if (IsDecoderResponse(response)) {
      ranked->MergeFrom(GetDecoderCandidates(response));
    } else if (!IsDoubtful(response)) {
      of_engines.MergeFrom(response.candidates());
    }
  }
  // Emoji that the decoder suggests are rescaled as well.
  for (CandidateList* const list : {ranked, &of_engines}) {
    for (DecodedCandidate& candidate : *list) {
      if ((candidate.lm_mask() & kEmoji) == 0) continue;
      const float score = candidate.score();
      SetScore(score + emoji_slope_ * score + emoji_intercept_, &candidate);
    }
  }
  MergeByText(of_engines, ranked);
  for (DecodedCandidate& candidate : *ranked) {
    // Skips what the next-word engine doesn't suggest and what it alone suggests.
    if ((candidate.lm_mask() & kNextWord) == 0 || candidate.lm_mask() == kNextWord) continue;
    SetScore(candidate.score() + next_word_and_other_weight_, &candidate);
  }
  SortByScore(ranked);
  return result;
}

std::string RuleBasedRanker::GetDump(bool) const {
  return absl::StrFormat(
      "[RuleBasedRanker] \n Weight[nwp]? %f, Weight[emoji][slope]? %f, "
      "Weight[emoji][intercept]? %f",
      next_word_and_other_weight_, emoji_slope_, emoji_intercept_);
}

}  // namespace keyboard::decoder::crank
