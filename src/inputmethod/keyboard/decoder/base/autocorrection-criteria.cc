/*
 * Decides whether a candidate may replace the typed text by itself. `Make` gathers the model's
 * criteria, the experiment's settings and the keyboard mode into one set of options, which the
 * check then applies in order: length rule, unfinished phrases, spatial window, score margin. The
 * first two hold even without criteria from a model. The last two depend on the candidate's kind,
 * and a kind for which nothing is set passes them.
 */
#include "inputmethod/keyboard/decoder/base/autocorrection-criteria.h"

#include <algorithm>
#include <optional>

#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using fst::AutocorrectionCriteria;

// The shift binds tighter than `&`. With `kinds` 5, binary 101, kinds 0 and 2 are in the set and
// kind 1 is not. The kind must be below 32, the width of the mask.
bool HasKind(uint32_t kinds, const DecodedCandidate& candidate) {
  return (kinds >> candidate.kind() & 1) != 0;
}

// Counts characters, not bytes: "café" against "cafe" adds 0, though it is a byte longer. Negative
// when the candidate is shorter.
int CharactersAdded(const DecodedCandidate& candidate, const DecodedCandidate& reference) {
  return Utf8LengthInChars(candidate.text()) - Utf8LengthInChars(reference.text());
}

bool LengthDifferenceWithin(const DecodedCandidate& candidate, const DecodedCandidate* reference,
                            int bound) {
  // Kinds other than unfinished words fail here, so setting the bit of such a kind in the length
  // mask bars it altogether.
  if (reference == nullptr || candidate.kind() != DecodedCandidate::KIND_UNFINISHED_WORD)
    return false;
  const int added = CharactersAdded(candidate, *reference);
  // Both ends are exclusive: a bound of 2 admits exactly one added character, and a bound of 1 or
  // less admits nothing.
  return added > 0 && added < bound;
}

const AutocorrectionCriteria::SpatialCriteria* FindSpatialCriteria(
    const AutocorrectionCriteria& criteria, DecodedCandidate::Kind kind) {
  switch (kind) {
    case DecodedCandidate::KIND_WORD:
      // An unset message field reads as a default message, so presence has to be asked for; null
      // means that no window applies.
      return criteria.has_spatial_criteria_type_0() ? &criteria.spatial_criteria_type_0() : nullptr;
    case DecodedCandidate::KIND_WITH_DIGITS:
      return criteria.has_spatial_criteria_type_5() ? &criteria.spatial_criteria_type_5() : nullptr;
    case DecodedCandidate::KIND_UNFINISHED_WORD:
      return criteria.has_spatial_criteria_type_13() ? &criteria.spatial_criteria_type_13()
                                                     : nullptr;
    default:
      return nullptr;
  }
}

bool MeetsSpatialCriteria(const AutocorrectionCriteria& criteria, const DecodedCandidate& candidate,
                          const DecodedCandidate* reference) {
  const auto* window = FindSpatialCriteria(criteria, candidate.kind());
  if (window == nullptr) return true;
  // A spatial score of 0 counts as having none, and then the window's own flag decides.
  if (reference == nullptr || reference->spatial_score() == 0) {
    return window->accept_without_spatial_score();
  }
  // Positive when the candidate fits the touches less well than the reference: -4 against -7 gives
  // 3. Both ends of the window are inclusive, and an end that isn't set doesn't limit.
  const float gap = reference->spatial_score() - candidate.spatial_score();
  return !(window->has_min_spatial_gap() && gap < window->min_spatial_gap()) &&
         !(window->has_max_spatial_gap() && gap > window->max_spatial_gap());
}

// For candidates that end in an unfinished word: the more they add, the better they must be.
std::optional<float> FindWordPieceMargin(const AutocorrectionCriteria& criteria,
                                         const DecodedCandidate& candidate,
                                         const DecodedCandidate* reference) {
  std::optional<float> margin;
  if (criteria.has_min_score_gap_type_13()) margin = criteria.min_score_gap_type_13();
  const auto& by_length = criteria.min_score_gap_by_length();
  if (by_length.empty()) return margin;
  // Answers a margin, if only 0, and not `nullopt`: `MeetsScoreMargin` then rejects the candidate,
  // because a margin can't be met without a reference.
  if (reference == nullptr) return margin.value_or(0);
  const int added = CharactersAdded(candidate, *reference);
  if (added <= 0) return margin;
  // The first entry is for one added character, and the last one serves all greater lengths. With
  // entries 1, 2, 5 and five characters added, the index is min(3, 5) - 1 = 2 and the entry 5.
  const float entry = by_length[std::min(by_length.size(), added) - 1];
  // The stricter of the two wins: a general margin of 1.5 beats an entry of 1 but yields to an
  // entry of 2.
  return margin ? std::max(*margin, entry) : entry;
}

// How much the candidate's score must exceed that of the reference, where it must.
std::optional<float> FindScoreMargin(const AutocorrectionCriteria& criteria,
                                     const DecodedCandidate& candidate,
                                     const DecodedCandidate* reference) {
  switch (candidate.kind()) {
    case DecodedCandidate::KIND_WORD:
      // A margin set to 0 differs from an unset one: it still demands a reference and a score no
      // lower than its score.
      if (criteria.has_min_score_gap_type_0()) return criteria.min_score_gap_type_0();
      return std::nullopt;
    case DecodedCandidate::KIND_SEVERAL_SPANS:
      if (criteria.has_min_score_gap_type_7()) return criteria.min_score_gap_type_7();
      return std::nullopt;
    case DecodedCandidate::KIND_JOINED_SPANS:
      if (criteria.has_min_score_gap_type_8()) return criteria.min_score_gap_type_8();
      return std::nullopt;
    case DecodedCandidate::KIND_UNFINISHED_WORD:
      return FindWordPieceMargin(criteria, candidate, reference);
    default:
      return std::nullopt;
  }
}

bool MeetsScoreMargin(const AutocorrectionCriteria& criteria, const DecodedCandidate& candidate,
                      const DecodedCandidate* reference) {
  const std::optional<float> margin = FindScoreMargin(criteria, candidate, reference);
  if (!margin) return true;
  return reference != nullptr && candidate.score() - reference->score() >= *margin;
}

}  // namespace

AutocorrectionOptions AutocorrectionOptions::Make(const AutocorrectionCriteria* criteria,
                                                  const DecoderExperimentParams& experiment_params,
                                                  KeyboardRuntimeParams::KeyboardMode mode) {
  AutocorrectionOptions options;
  if (criteria != nullptr) options.criteria = *criteria;
  options.criteria_absent = criteria == nullptr;
  // Must follow the copy of the criteria, whose exclusions it reads. Kinds 1010 in binary without
  // the excluded 0010 leave 1000.
  options.length_test_kinds =
      experiment_params.length_test_kinds() & ~options.criteria.excluded_length_check_types();
  options.max_length_difference = experiment_params.max_length_difference();
  options.pass_without_reference = mode == KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
  options.reject_unfinished_multi_word = experiment_params.reject_unfinished_multi_word();
  return options;
}

bool MeetsAutocorrectionCriteria(const AutocorrectionOptions& options,
                                 const DecodedCandidate* candidate,
                                 const DecodedCandidate* reference) {
  // With no candidate there is nothing to reject, so true doesn't tell the caller that one exists.
  if (candidate == nullptr) return true;
  if (HasKind(options.length_test_kinds, *candidate) &&
      !LengthDifferenceWithin(*candidate, reference, options.max_length_difference)) {
    return false;
  }
  if (options.reject_unfinished_multi_word && candidate->ends_with_word_piece() &&
      candidate->is_multi_word()) {
    return false;
  }
  if (options.criteria_absent) return true;
  // Stands after the length rule, so even in transliteration a missing reference fails a kind that
  // the length mask names.
  if (reference == nullptr && options.pass_without_reference) return true;
  return MeetsSpatialCriteria(options.criteria, *candidate, reference) &&
         MeetsScoreMargin(options.criteria, *candidate, reference);
}

bool MeetsAutocorrectionLengthRule(const DecoderExperimentParams& experiment_params,
                                   const DecodedCandidate& candidate,
                                   const DecodedCandidate* reference) {
  // Takes the mask straight from the experiment, without the model's exclusions, so it can refuse
  // a candidate that `MeetsAutocorrectionCriteria` lets through.
  return !HasKind(experiment_params.length_test_kinds(), candidate) ||
         LengthDifferenceWithin(candidate, reference, experiment_params.max_length_difference());
}

}  // namespace decoder
}  // namespace keyboard
