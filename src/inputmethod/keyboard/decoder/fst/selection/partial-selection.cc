/*
 * Offers candidates that cover only the beginning of the input, so that the rest can be decoded
 * further. The composite checks the request, then passes one set of readings through its
 * generators and merges what they return. The generators cut phrases behind a word, cut the first
 * word behind a piece, or take the first syllable typed. Each works out how many touch points its
 * candidate uses up and hands it to AddCandidate, which drops unusable counts. Single-pass
 * generators answer once and need a Reset before they answer again.
 */
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

// Scores of the first words of a phrase: far behind the phrase, and of two with the same cost the
// longer one ahead.
constexpr float kPartialPhraseCost = 100;
// Comes on top of the cost above, so a lone character ends up 200 behind its phrase.
constexpr float kSingleCharacterCost = 100;
constexpr float kLongerPhraseBonus = 0.00001f;
// A phrase is cut only behind short words, and before words that follow naturally.
constexpr int kMaxCharactersBeforeWord = 2;
constexpr float kMaxCostOfNextWord = 5;

}  // namespace

bool IsNineKeyLayout(const KeyboardLayout& layout) { return layout.name() == "9key"; }

// Splits the typed text of all words at spaces into one list and steps over the fixed prefix. With
// "ni hao" and "ma" typed and the prefix "ni", the result is "hao"; without a fixed reading it is
// "ni". A prefix that differs, or that uses up all pieces, gives an empty string.
std::string FirstReading(const FstDecoderHypothesis& hypothesis,
                         const FstDecoderHypothesisList& hypotheses) {
  std::vector<std::string> pieces;
  for (const HypothesisAlignment& word : hypothesis.alignment) {
    for (const absl::string_view piece : absl::StrSplit(word.second_text, ' ')) {
      pieces.emplace_back(piece);
    }
  }
  const std::vector<std::string> no_words;
  const std::vector<std::string>& prefix =
      hypotheses.prefix_check_disabled() ? hypotheses.prefix_words() : no_words;
  // The size check comes first: it keeps std::equal from reading past the end of the pieces and
  // makes the index below valid.
  const bool has_prefix =
      prefix.size() < pieces.size() && std::equal(prefix.begin(), prefix.end(), pieces.begin());
  return has_prefix ? pieces[prefix.size()] : "";
}

// Committed points win over the alignment, which is consulted only when nothing is committed. A
// negative point for the first frame counts as 0, so -1 is left to mean an empty alignment.
int StartPoint(const TouchPointRange& range, const FstDecoderHypothesis& hypothesis,
               const PointOfFrameFn& point_of_frame) {
  if (range.committed_count() > 0) return range.committed_count();
  if (hypothesis.alignment.empty()) {
    LOG(ERROR) << "Error getting start point from an empty alignment.";
    return -1;
  }
  return std::max(point_of_frame(hypothesis.alignment[0].start), 0);
}

// Scores are negated costs, so the sign is turned here. A free reading is stored with no cost at
// all.
void AddReadingInfo(const FstDecoderHypothesis& candidate, bool is_free,
                    ReadingTextHypInfos* reading_infos) {
  if (reading_infos == nullptr || candidate.alignment.empty()) return;
  reading_infos->insert({candidate.text, candidate.alignment[0].start,
                         is_free ? 0 : -candidate.spatial_score,
                         is_free ? 0 : -candidate.lm_score});
}

void AddCandidate(FstDecoderHypothesis candidate, int consumed_points,
                  FstDecoderHypothesisList* candidates) {
  // The count is stored in 16 bits; 65536 would turn into 0 without this check.
  if (consumed_points <= 0 || consumed_points > std::numeric_limits<uint16_t>::max()) return;
  candidate.consumed_points = static_cast<uint16_t>(consumed_points);
  candidates->Add(std::move(candidate), false);
}

CompositePartialSelectionGenerator::CompositePartialSelectionGenerator(Generators generators)
    : generators_(std::move(generators)) {}

FstDecoderHypothesisList CompositePartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  FstDecoderHypothesisList candidates;
  // The generators use the hypotheses without a check of their own and rely on this one.
  if (request.hypotheses == nullptr) return candidates;
  if (request.range != nullptr && request.range->is_gesture()) return candidates;
  ReadingTextHypInfos infos;
  if (request.hypotheses->prefix_check_disabled()) {
    if (request.hypotheses->prefix_words().empty()) {
      LOG(ERROR) << "Fixed prefix is empty when reading text is fixed.";
      return candidates;
    }
    // With a fixed reading, its first word is the reading that the generators start from.
    infos.insert(ReadingTextHypInfo{request.hypotheses->prefix_words()[0]});
  }
  // A copy, so that the caller's request keeps its own pointer. The set of readings lives only as
  // long as this call.
  PartialSelectionRequest shared = request;
  shared.reading_infos = &infos;
  for (const auto& generator : generators_) {
    if (!generator->HasMorePartialSelections()) continue;
    // A generator passed over here isn't marked as done, so it can still answer a later request
    // that does ask for more.
    if (!request.num_more && generator->RequiresMoreSuggestionsCount()) continue;
    candidates.Merge(generator->ComputePartialSelections(shared));
  }
  return candidates;
}

void CompositePartialSelectionGenerator::Reset() {
  for (const auto& generator : generators_) generator->Reset();
}

WordPartialSelectionGenerator::WordPartialSelectionGenerator(PointOfFrameFn point_of_frame)
    : point_of_frame_(std::move(point_of_frame)) {}

FstDecoderHypothesisList WordPartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  // Set even if nothing is found, so a second request before Reset skips this generator.
  done_ = true;
  FstDecoderHypothesisList candidates;
  for (const FstDecoderHypothesis& phrase : request.hypotheses->hypotheses()) {
    std::vector<HypothesisAlignment> words;
    int num_characters = 0;
    // The last word is left out, as the whole phrase is a hypothesis already. Phrases of one word
    // give nothing, and the addition keeps an empty alignment from wrapping around.
    for (size_t i = 0; i + 1 < phrase.alignment.size(); ++i) {
      const HypothesisAlignment& word = phrase.alignment[i];
      // The first word is exempt from both limits. The count doesn't yet include the current word:
      // with cheap words of 1, 2 and 1 characters and more to follow, the second is taken at a
      // count of 1, and the third stops the loop at 3.
      if (i > 0 &&
          (num_characters > kMaxCharactersBeforeWord || word.lm_cost > kMaxCostOfNextWord)) {
        break;
      }
      words.push_back(word);
      num_characters += Utf8CodepointCount(word.text);
      const int points = point_of_frame_(word.end);
      if (points <= 0) break;
      // For a phrase with a score of -20, a first word of two characters gets -120 and one of a
      // single character -220.
      float lm_score = phrase.lm_score - kPartialPhraseCost + i * kLongerPhraseBonus;
      if (num_characters == 1) lm_score -= kSingleCharacterCost;
      FstDecoderHypothesis candidate(words, phrase.spatial_score, lm_score,
                                     /*skip_prefix_check=*/true, /*raw_key=*/false);
      candidate.decoder_index = phrase.decoder_index;
      AddCandidate(std::move(candidate), points, &candidates);
    }
  }
  return candidates;
}

PrefixPartialSelectionGenerator::PrefixPartialSelectionGenerator(
    const PrefixPartialSelectionParams& params, PointOfFrameFn point_of_frame)
    : params_(params), point_of_frame_(std::move(point_of_frame)) {}

FstDecoderHypothesisList PrefixPartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  done_ = true;
  FstDecoderHypothesisList candidates;
  for (const FstDecoderHypothesis& hypothesis : request.hypotheses->hypotheses()) {
    // The check for an empty alignment is needed by AddPrefixes, which reads the first word.
    if (hypothesis.alignment.empty() || EndsWithZeroWidthSpace(hypothesis.text)) continue;
    AddPrefixes(hypothesis, &candidates);
  }
  return candidates;
}

void PrefixPartialSelectionGenerator::AddPrefixes(const FstDecoderHypothesis& hypothesis,
                                                  FstDecoderHypothesisList* candidates) const {
  const std::vector<HypothesisAlignment>& pieces = hypothesis.alignment[0].parts;
  // The full word is never offered as its own prefix: three pieces give at most two prefixes. The
  // cast makes the limit -1 for a word without pieces, so the loop doesn't run.
  const int num_prefixes =
      std::min<int>(params_.max_prefix_words(), static_cast<int>(pieces.size()) - 1);
  float spatial_cost = -hypothesis.spatial_score;
  // Raises the cost so that both parts together reach the minimum before the offset is added. With
  // a spatial cost of 4, another cost of 3 and a minimum of 10, it becomes 6 plus the offset.
  float lm_cost = std::max(-hypothesis.lm_score, params_.min_total_cost() - spatial_cost) +
                  params_.prefix_cost_offset();
  HypothesisAlignment prefix;
  for (int i = 0; i < num_prefixes; ++i) {
    const HypothesisAlignment& piece = pieces[i];
    if (i == 0) prefix.start = piece.start;
    prefix.text += piece.text;
    prefix.second_text += piece.second_text;
    // Keeps the end from moving back when a later piece ends before an earlier one.
    prefix.end = std::max(prefix.end, piece.end);
    // The costs of the pieces come on top of those of the whole hypothesis and add up from one
    // prefix to the next.
    spatial_cost += piece.spatial_cost;
    lm_cost += piece.lm_cost;
    FstDecoderHypothesis candidate({prefix}, -spatial_cost, -lm_cost, /*skip_prefix_check=*/true,
                                   /*raw_key=*/false);
    candidate.decoder_index = hypothesis.decoder_index;
    AddCandidate(std::move(candidate), point_of_frame_(prefix.end), candidates);
  }
}

// A nine-key layout overrides the parameter: there the syllables are offered without a request for
// more.
ReadingTextHypothesesBasedPartialSelectionGenerator::
    ReadingTextHypothesesBasedPartialSelectionGenerator(
        const ReadingTextPartialSelectionParams& params, const KeyboardLayout& layout,
        const SyllableTable* syllable_table, PointOfFrameFn point_of_frame,
        FrameOfPointFn frame_of_point)
    : syllable_table_(syllable_table),
      point_of_frame_(std::move(point_of_frame)),
      frame_of_point_(std::move(frame_of_point)),
      only_on_request_(params.only_on_request() && !IsNineKeyLayout(layout)) {
  CHECK(syllable_table);
}

FstDecoderHypothesisList
ReadingTextHypothesesBasedPartialSelectionGenerator::ComputePartialSelections(
    const PartialSelectionRequest& request) {
  done_ = true;
  FstDecoderHypothesisList candidates;
  const TouchPointRange* const range = request.range;
  // With every point committed, no syllable is left to choose.
  if (range == nullptr || range->committed_count() >= range->size()) return candidates;
  for (const FstDecoderHypothesis& hypothesis : request.hypotheses->hypotheses()) {
    const std::string text = FirstReading(hypothesis, *request.hypotheses);
    if (text.empty() || !syllable_table_->Contains(text)) continue;
    // Can't be -1 here, since a reading that isn't empty means that the alignment has words.
    const int start = StartPoint(*range, hypothesis, point_of_frame_);
    // Counts one touch point for each character, up to the end of the range. With 2 points
    // committed, "hao" and a range of 4 points, the end is 4, not 5. The committed points are part
    // of the count that the candidate consumes.
    const int end = std::min(start + Utf8CodepointCount(text), range->size());

    HypothesisAlignment syllable;
    syllable.text = syllable.second_text = text;
    // The syllable begins at the frame of the point before it. At the start of the range that is
    // point -1, and a negative frame for it becomes 0.
    syllable.start = std::max(frame_of_point_(start - 1), 0);
    syllable.end = frame_of_point_(end - 1);
    FstDecoderHypothesis candidate({syllable}, hypothesis.spatial_score, hypothesis.lm_score,
                                   /*skip_prefix_check=*/true, /*raw_key=*/true);
    candidate.decoder_index = hypothesis.decoder_index;
    // A fixed reading is already in the set, put there by the composite, so nothing is added to
    // it. This has to happen before the candidate is moved away below.
    if (!request.hypotheses->prefix_check_disabled()) {
      AddReadingInfo(candidate, /*is_free=*/false, request.reading_infos);
    }
    AddCandidate(std::move(candidate), end, &candidates);
  }
  return candidates;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
