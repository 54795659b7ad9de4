/*
 * Turns the touches that are not committed yet into syllable candidates, by searching the syllable
 * table with the scores of SyllableKeyScorer. FindTarget() picks the point where the syllable
 * starts and the length it should have, from the best hypothesis if there is one and else from the
 * typed codes. Each syllable found can become a raw-key candidate, and unless the prefix check is
 * disabled its reading goes to the caller's reading_infos. AddLongerReadings() comes last, because
 * it takes its costs from the best beginning that the loop has found.
 */
#include "inputmethod/keyboard/decoder/fst/selection/reading-text-partial-selection.h"

#include <algorithm>
#include <cstdlib>
#include <utility>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr float kSyllableCost = 5000;  // behind everything from the language model
constexpr int kMinTargetLength = 3;
constexpr float kLongerReadingCost = 0.00001f;

// The result is never below 5000: totals of 12 and 6200 give 6200, while an empty or null set
// gives 5000.
float LargestCost(const ReadingTextHypInfos* reading_infos) {
  float largest = kSyllableCost;
  if (reading_infos == nullptr) return largest;
  for (const ReadingTextHypInfo& info : *reading_infos) {
    largest = std::max(largest, info.spatial_cost + info.lm_cost);
  }
  return largest;
}

}  // namespace

ReadingTextSyllableBasedPartialSelectionGenerator::
    ReadingTextSyllableBasedPartialSelectionGenerator(
        const ReadingTextPartialSelectionParams& params, const KeyboardLayout& layout,
        const SyllableTable* syllable_table, PointOfFrameFn point_of_frame,
        FrameOfPointFn frame_of_point)
    : params_(params),
      syllable_table_(syllable_table),
      point_of_frame_(std::move(point_of_frame)),
      frame_of_point_(std::move(frame_of_point)),
      only_on_request_(params.only_on_request() && !IsNineKeyLayout(layout)),
      key_scorer_(layout, params.key_score_spread()) {
  CHECK(syllable_table);
}

std::optional<ReadingTextSyllableBasedPartialSelectionGenerator::Target>
ReadingTextSyllableBasedPartialSelectionGenerator::FindTarget(
    const TouchPointRange& range, const FstDecoderHypothesisList& hypotheses,
    absl::Span<const int32_t> typed_codes) const {
  // These values hold when there is no hypothesis. A longest prefix of 2 codes is raised to 3.
  Target target = {
      range.committed_count(),
      std::max(syllable_table_->LongestSyllablePrefixLength(typed_codes), kMinTargetLength)};
  const FstDecoderHypothesis* const best = hypotheses.Best();
  if (best != nullptr && !best->alignment.empty()) {
    target.length = Utf8CodepointCount(FirstReading(*best, hypotheses));
    target.start_point = StartPoint(range, *best, point_of_frame_);
  } else if (!hypotheses.prefix_words().empty() && !hypotheses.prefix_check_disabled()) {
    LOG(ERROR) << "unexpected fixed-prefix with no hypotheses";
    return std::nullopt;
  }
  // Comes last, so that a configured length wins over the other two; the start point stays as
  // found.
  if (params_.has_target_reading_length()) target.length = params_.target_reading_length();
  return target;
}

FstDecoderHypothesisList
ReadingTextSyllableBasedPartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  // Set ahead of the early returns, so a request that yields nothing uses up the single pass too.
  done_ = true;
  FstDecoderHypothesisList candidates;
  const TouchPointRange* const range = request.range;
  if (range == nullptr || range->committed_count() >= range->size()) return candidates;
  std::vector<int32_t> codes;
  for (int i = range->committed_count(); i < range->size(); ++i) {
    codes.push_back((*range)[i].tapped_code());
  }
  const std::optional<Target> target = FindTarget(*range, *request.hypotheses, codes);
  if (!target) return candidates;

  const std::string typed = CodepointsToUtf8(codes);
  const bool adds_readings = !request.hypotheses->prefix_check_disabled();
  // Taken before the loop adds readings of its own, which could otherwise push later syllables
  // further back.
  const float lm_cost = LargestCost(request.reading_infos);
  const int start = target->start_point;
  // The syllable starts at the frame of the point before it. For start 0 that is point -1, and the
  // maximum turns a negative answer into 0.
  const int start_frame = std::max(frame_of_point_(start - 1), 0);
  const TouchPointRange rest(&range->data(), range->first_index() + start,
                             range->data().touch_points_size(), range->committed_count());
  std::vector<SyllableTable::ScoredSyllable> syllables;
  // Without the search the loop below has nothing to do, but longer readings can still be added.
  if (!params_.skip_syllable_search()) {
    const auto key_score = [this](int32_t code, float x, float y) {
      return key_scorer_.Score(code, x, y);
    };
    syllables = syllable_table_->FindSyllables(rest, key_scorer_.codes(), key_score, params_);
  }
  FstDecoderHypothesis best_beginning;  // of what was typed
  for (const SyllableTable::ScoredSyllable& syllable : syllables) {
    const int length = Utf8CodepointCount(syllable.text);
    // A target of 5 and a syllable of 2 codepoints add three times length_mismatch_cost.
    const float score =
        syllable.score + params_.length_mismatch_cost() * std::abs(target->length - length);
    HypothesisAlignment word;
    word.text = word.second_text = syllable.text;
    word.start = start_frame;
    // Counts one touch point for each codepoint: from start 0 a syllable of 5 ends at point 4.
    word.end = frame_of_point_(start - 1 + length);
    word.spatial_cost = -score;
    // The same for all syllables of a request, so it does not change their order among themselves.
    word.lm_cost = lm_cost;
    FstDecoderHypothesis candidate({word}, score, -lm_cost, /*skip_prefix_check=*/true,
                                   /*raw_key=*/true);
    candidate.decoder_index = 1;
    if (adds_readings) {
      AddReadingInfo(candidate, /*is_free=*/syllable.kind == SyllableSet::KIND_FREE_READING,
                     request.reading_infos);
      // Keeps the longest syllable that the typed text begins with; of equal lengths the first
      // stays. It has to be copied here, before the candidate is moved from below.
      if (params_.extra_readings_limit() >= 1 && absl::StartsWith(typed, syllable.text) &&
          syllable.text.size() > best_beginning.text.size()) {
        best_beginning = candidate;
      }
    }
    if (!syllable.reading_only) {
      AddCandidate(std::move(candidate), point_of_frame_(word.end), &candidates);
    }
  }
  if (adds_readings) {
    AddLongerReadings(typed, start_frame, best_beginning, request.reading_infos);
  }
  return candidates;
}

void ReadingTextSyllableBasedPartialSelectionGenerator::AddLongerReadings(
    const std::string& typed, int start_frame, const FstDecoderHypothesis& best_beginning,
    ReadingTextHypInfos* reading_infos) const {
  if (reading_infos == nullptr || params_.extra_readings_limit() < 0) return;
  for (const std::string& keys :
       syllable_table_->PredictiveSearch(typed, params_.extra_readings_limit())) {
    // Scores are costs with the sign turned, so a longer reading gets the spatial cost of the best
    // beginning.
    reading_infos->insert({keys, start_frame, -best_beginning.spatial_score,
                           kLongerReadingCost - best_beginning.lm_score});
  }
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
