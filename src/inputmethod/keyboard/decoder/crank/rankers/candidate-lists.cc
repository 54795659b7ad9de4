/*
 * Helpers with which the rankers tell responses apart and combine their candidates. A response
 * counts as the decoder's when it has a client diff, else its first candidate shows the source.
 * Lists are merged by text and then sorted, as merging appends without regard to scores.
 */
#include "inputmethod/keyboard/decoder/crank/rankers/candidate-lists.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"

namespace keyboard::decoder::crank {

bool IsDecoderResponse(const EngineOperationResponse& response) {
  return response.decoder_response().has_client_diff();
}

const CandidateList& GetDecoderCandidates(const EngineOperationResponse& response) {
  return response.decoder_response().client_diff().suggestion_diff().candidates();
}

bool IsFrom(const EngineOperationResponse& response,
            LanguageModelDescriptor::LanguageModelType source) {
  // The first candidate speaks for all. A response without candidates comes from no source.
  return !IsDecoderResponse(response) && !response.candidates().empty() &&
         response.candidates(0).lm_mask() == 1 << source;
}

void JoinSources(const DecodedCandidate& other, DecodedCandidate* candidate) {
  candidate->set_lm_mask(candidate->lm_mask() | other.lm_mask());
  if (other.origin() == DecodedCandidate::ORIGIN_OUTSIDE) candidate->set_origin(other.origin());
}

void MergeByText(const CandidateList& others, CandidateList* list) {
  StringMap<DecodedCandidate*> known;
  // The pointers outlast `Add`, since a RepeatedPtrField doesn't move its elements when it grows.
  // Added candidates are not entered here, so equal texts within `others` are both added.
  for (DecodedCandidate& candidate : *list) known[candidate.text()] = &candidate;
  for (const DecodedCandidate& other : others) {
    const auto same = known.find(other.text());
    if (same == known.end()) {
      *list->Add() = other;
      continue;
    }
    DecodedCandidate* const candidate = same->second;
    JoinSources(other, candidate);
    if (other.score() > candidate->score()) candidate->set_score(other.score());
  }
}

void SortByScore(CandidateList* list) {
  std::stable_sort(list->pointer_begin(), list->pointer_end(),
                   [](const DecodedCandidate* a, const DecodedCandidate* b) {
                     // Without these checks a NaN would break the strict order that the sort
                     // requires.
                     if (std::isnan(a->score())) return false;
                     return std::isnan(b->score()) || a->score() > b->score();
                   });
  VLOG(2) << "Rank(): Ranked candidates";
  for (const DecodedCandidate& candidate : *list) VLOG(2) << CandidateDebugString(candidate);
}

}  // namespace keyboard::decoder::crank
