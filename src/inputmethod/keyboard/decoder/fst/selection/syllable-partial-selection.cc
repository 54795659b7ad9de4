#include "inputmethod/keyboard/decoder/fst/selection/syllable-partial-selection.h"

#include <algorithm>
#include <ctime>
#include <limits>
#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

bool IsCostlier(const SyllableHypIterator& a, const SyllableHypIterator& b) {
  return a.Cost() > b.Cost();
}

std::vector<std::string_view> SplitCharacters(std::string_view text) {
  std::vector<std::string_view> characters;
  while (!text.empty()) {
    size_t length = 1;
    while (length < text.size() && IsUtf8Continuation(text[length])) ++length;
    characters.push_back(text.substr(0, length));
    text.remove_prefix(length);
  }
  return characters;
}

// Whether these are the keys that were touched.
bool IsTyped(std::string_view keys, const TouchPointRange& range) {
  const std::vector<int32_t> codes = CodepointsFromUtf8(keys);
  return static_cast<int>(codes.size()) <= range.size() &&
         std::equal(
             codes.begin(), codes.end(), range.begin(),
             [](int32_t code, const TouchPoint& point) { return code == point.tapped_code(); });
}

}  // namespace

SyllablePartialSelectionGenerator::SyllablePartialSelectionGenerator(
    const SyllablePartialSelectionParams& params, const KeyboardLayout& layout,
    PointOfFrameFn point_of_frame, FrameOfPointFn frame_of_point,
    const SyllableTable* syllable_table, const ::fst::SymbolTable* lm_symbols,
    UnigramCostFn unigram_cost)
    : params_(params),
      point_of_frame_(std::move(point_of_frame)),
      frame_of_point_(std::move(frame_of_point)),
      syllable_table_(syllable_table),
      lm_symbols_(lm_symbols),
      unigram_cost_(std::move(unigram_cost)),
      is_nine_key_(IsNineKeyLayout(layout)) {
  CHECK(syllable_table);
  CHECK(lm_symbols);
}

FstDecoderHypothesisList SyllablePartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  if (done_) {
    if (request.num_more) return TakeCheapest(*request.num_more);
    LOG(ERROR) << "Error checking more_suggestions_count in "
                  "SyllablePartialSelectionGenerator::ComputePartialSelections();";
    return {};
  }
  done_ = true;
  pending_.clear();
  const TouchPointRange* const range = request.range;
  if (range == nullptr || range->empty()) return {};
  const std::clock_t start = std::clock();
  num_points_ = range->size();
  num_frames_ = frame_of_point_(num_points_ - 1);
  const ReadingTextHypInfos* const infos = request.reading_infos;
  if (infos != nullptr && !infos->empty()) {
    for (const ReadingTextHypInfo& info : *infos) {
      AddSyllables(info, /*exact=*/true, infos->size() == 1, *range);
    }
  } else {
    AddSyllables({request.reading.first, request.reading.second}, /*exact=*/false, true, *range);
  }
  std::make_heap(pending_.begin(), pending_.end(), IsCostlier);
  FstDecoderHypothesisList candidates = TakeCheapest(request.num_more.value_or(DefaultCount()));
  VLOG(2) << "SyllablePartialSelectionGenerator::ComputePartialSelections "
          << " took " << (std::clock() - start) * 1000 / CLOCKS_PER_SEC << " ms";
  return candidates;
}

int SyllablePartialSelectionGenerator::DefaultCount() const {
  if (params_.has_max_selections()) return params_.max_selections();
  return is_nine_key_ ? 0 : params_.default_max_selections();
}

// An exact match goes to the end of the reading.
SyllablePartialSelectionGenerator::Matches SyllablePartialSelectionGenerator::FindMatches(
    const std::vector<std::string_view>& characters, bool exact) const {
  Matches matches(characters.size());
  if (characters.empty()) return matches;
  const char* const end = characters.back().data() + characters.back().size();
  for (size_t i = 0; i < characters.size(); ++i) {
    const char* const begin = characters[i].data();
    const std::string_view rest(begin, end - begin);
    for (const SyllableTable::SyllableMatch& match :
         exact ? syllable_table_->FindExactSyllableSets(rest)
               : syllable_table_->FindPrefixSyllableSets(rest)) {
      const std::string_view text = rest.substr(0, match.length);
      matches[i].push_back({text, Utf8CodepointCount(text), match.syllables});
    }
  }
  return matches;
}

// The least cost from each character to the end of the reading.
std::vector<float> SyllablePartialSelectionGenerator::FindRemainingCosts(
    const Matches& matches) const {
  std::vector<float> costs(matches.size() + 1, 0);
  for (size_t i = matches.size(); i-- > 0;) {
    costs[i] = params_.unmatched_position_cost() + costs[i + 1];
    for (const Match& match : matches[i]) {
      if (match.syllables->syllables().empty()) continue;
      costs[i] = std::min(costs[i], costs[i + match.length] + match.syllables->syllables(0).cost());
    }
  }
  return costs;
}

void SyllablePartialSelectionGenerator::AddSyllables(const ReadingTextHypInfo& reading, bool exact,
                                                     bool is_only_reading,
                                                     const TouchPointRange& range) {
  const std::vector<std::string_view> characters = SplitCharacters(reading.text);
  const Matches matches = FindMatches(characters, exact);
  const std::vector<float> remaining_costs = FindRemainingCosts(matches);
  const int start_frame = std::max(reading.frame, 0);
  const int start_point = std::max(point_of_frame_(start_frame), 0);
  const float reading_cost =
      (reading.spatial_cost + reading.lm_cost) * params_.hypothesis_cost_weight();

  // Some characters may stay as they are before the syllable.
  std::string kept;
  for (int i = 0; i < static_cast<int>(characters.size()); ++i) {
    if (i > params_.max_syllable_matches()) break;
    const float base_cost = params_.selection_cost_offset() + i * params_.unmatched_position_cost();
    for (const Match& match : matches[i]) {
      const std::string text = kept + std::string(match.text);
      if (!is_only_reading && match.syllables->kind() == SyllableSet::KIND_ONLY_AS_TYPED &&
          !IsTyped(text, range)) {
        continue;
      }
      const int end_point = std::min(start_point + i + match.length, range.size());
      for (const SyllableInfo& syllable : match.syllables->syllables()) {
        SyllableHypIterator candidates(
            &syllable, lm_symbols_, &unigram_cost_,
            {text, start_frame, frame_of_point_(end_point - 1), end_point,
             base_cost + remaining_costs[i + match.length], reading_cost});
        if (!candidates.Done()) pending_.push_back(std::move(candidates));
      }
    }
    kept += characters[i];
  }
}

FstDecoderHypothesisList SyllablePartialSelectionGenerator::TakeCheapest(int count) {
  FstDecoderHypothesisList candidates;
  while (static_cast<int>(candidates.hypotheses().size()) < count && !pending_.empty()) {
    std::pop_heap(pending_.begin(), pending_.end(), IsCostlier);
    SyllableHypIterator& cheapest = pending_.back();
    FstDecoderHypothesis candidate = cheapest.Candidate();
    if (UsesAllPoints(cheapest.typed())) candidate.consumed_points = 0;
    if (!candidate.text.empty()) candidates.Add(std::move(candidate), false);
    cheapest.Next();
    if (cheapest.Done()) {
      pending_.pop_back();
    } else {
      std::push_heap(pending_.begin(), pending_.end(), IsCostlier);
    }
  }
  return candidates;
}

bool SyllablePartialSelectionGenerator::UsesAllPoints(
    const SyllableHypIterator::Typed& typed) const {
  // Some spatial models don't know the frames of points.
  return num_frames_ < 0 || typed.end_frame < 0 ? typed.end_point == num_points_
                                                : typed.end_frame == num_frames_;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
