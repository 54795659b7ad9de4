/*
 * Splits a typed span into word spans with separator spans between them, led by a decoded
 * candidate whose words are aligned with the touches. SegmentSpan cuts at each word, while
 * AutoCommit takes only the first word off and then trims the results to match; both describe the
 * job in a Cut and leave it to SplitSpanIntoWords. The factory picks this aligner or a version
 * that does nothing. The proxy forwards each call to the transformer set at that moment.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/word-aligner.h"

namespace keyboard {
namespace decoder {
namespace {

// Parts the words only in the text given to the aligner. The span put between two words is
// `separator_`, whose text comes from the parameters.
constexpr std::string_view kSeparator = " ";

// False when there is no other word.
bool DropFirstWord(DecodedCandidate* candidate) {
  int words = 0;
  for (CandidateAlignmentIterator it(*candidate, AlignmentEntry::ALIGNMENT_WORD); !it.done();
       it.Next()) {
    // Units without words or text do not count, so the slice starts at the second real word. When
    // there is none the candidate stays unchanged.
    if (it.words() == 0 || it.text().empty() || ++words < 2) continue;
    it.SliceFromUnit(candidate);
    return true;
  }
  return false;
}

// Finds the place of the cursor again after its span was cut into words.
void PutCursor(int character, int old_length, int first_word, int last_word,
               InputContext* context) {
  int span = last_word;
  int place = TextSpanCharLength(context->spans(last_word));
  // A cursor at the old end, or beyond it, goes to the end of the last word.
  if (character < old_length) {
    place = character;
    // Steps of two pass over the separators. In "helloworld" character 7 is beyond the 5 of
    // "hello", which leaves place 2 in "world"; character 5 stays at the end of "hello".
    for (span = first_word; span < last_word; span += 2) {
      const int length = TextSpanCharLength(context->spans(span));
      if (place <= length) break;
      place -= length;
    }
    // A word may have got the candidate's text, which can be shorter than what was typed.
    place = std::min(place, TextSpanCharLength(context->spans(span)));
  }
  SetCursor(span, place, context);
}

// For languages whose own spaces part the words.
class WhitespaceSegmentation : public SegmentationTransformersInterface {
 public:
  int SegmentSpan(InputContext*, const DecodedCandidate&, int) const override { return 0; }
  AutoCommitResult AutoCommit(const DecodingContext&, InputContext*, Candidates*,
                              std::string*) const override {
    return AutoCommitResult::kNothing;
  }
};

// Cuts where the letters of the candidate fit the typed keys best.
class SegmentationAligner : public SegmentationTransformersInterface {
 public:
  explicit SegmentationAligner(const SegmentationParams& params);

  int SegmentSpan(InputContext* context, const DecodedCandidate& candidate,
                  int span_index) const override;
  AutoCommitResult AutoCommit(const DecodingContext& decoding_context, InputContext* context,
                              Candidates* results, std::string* composing_text) const override;

 private:
  // Holds a view and a reference, so the text and the alignment must outlive it. Both callers keep
  // them as locals during the split.
  struct Cut {
    int words;  // the last one takes all that is left
    std::string_view text;
    const WordAlignment& alignment;
    // The words that get the candidate's text and not the typed one, counted from the last one.
    int corrected_begin = 0;
    // Exclusive, so with both bounds at 0 each word keeps its typed text.
    int corrected_end = 0;
    // False when the alignment was made from the text alone and says nothing of the touches.
    bool keep_touch_points = true;
    // When false, the last span is the uncommitted rest. It may hold several words and keeps the
    // old source.
    bool commit_all = true;
  };
  int SplitSpanIntoWords(const Cut& cut, int span_index, InputContext* context) const;
  bool IsLongEnough(int num_words, const std::string& text) const;
  bool MayCommitFirstWord(int num_words, const WordAlignment& alignment) const;
  bool KeepResultsThatBeginWith(const std::string& word, Candidates* results) const;

  const SegmentationParams params_;
  TextSpan separator_;
};

SegmentationAligner::SegmentationAligner(const SegmentationParams& params) : params_(params) {
  separator_.set_source(TextSpan::AUTO_GENERATED);
  separator_.set_is_separator(true);
  separator_.set_text(params.span_text());
}

int SegmentationAligner::SegmentSpan(InputContext* context, const DecodedCandidate& candidate,
                                     int span_index) const {
  if (span_index < 0 || span_index >= context->spans_size()) return 0;
  std::string text;
  const int words = JoinCandidateWords(candidate, kSeparator, &text).size();
  if (words < 2) return 0;
  // A copy, because the span is cleared by the split and its old source is still needed
  // afterwards.
  const TextSpan before = context->spans(span_index);
  WordAlignment alignment;
  if (!before.touch_data().touch_points().empty()) {
    alignment = AlignWords(before.touch_data(), text, params_.touch_alignment_costs());
  }
  const bool fits = !alignment.ends.empty();
  // Without touches, or when they fit the text too badly, the cut follows the candidate's text and
  // the new spans get no touch points.
  if (!fits) alignment = AlignWordsOfText(text);

  Cut cut = {words, text, alignment};
  // Together with the begin of 0 this covers each word, so all of them get the candidate's text.
  cut.corrected_end = words;
  cut.keep_touch_points = fits;
  const int added = SplitSpanIntoWords(cut, span_index, context);
  const bool was_chosen = before.source() == TextSpan::SUGGESTION ||
                          before.source() == TextSpan::PREDICTION ||
                          before.source() == TextSpan::AUTO_CORRECTION;
  if (added > 0 && was_chosen && before.has_original_span()) {
    // The last word is no longer the chosen text as a whole, so it goes back to the source from
    // before the choice. With one cut in span 2, that word is span 4.
    context->mutable_spans(span_index + added)->set_source(before.original_span().source());
  }
  return added;
}

// Answers how many spans were added.
int SegmentationAligner::SplitSpanIntoWords(const Cut& cut, int span_index,
                                            InputContext* context) const {
  const std::vector<WordEnd>& ends = cut.alignment.ends;
  const int num_ends = ends.size();
  // A full cut needs exactly one end for each word. A partial one may have more ends: two words
  // with three ends put the second and third word together into the last span.
  if (cut.words < 2 || num_ends < cut.words || (cut.commit_all && num_ends != cut.words)) return 0;

  const TextSpan before = context->spans(span_index);
  // The cursor is read before spans are inserted, since PutCursor needs its place in the old text.
  const bool has_cursor = context->start_of_selection_span_index() == span_index;
  const int cursor = context->start_of_selection_character_index();
  // Each cut adds a separator and a word: three words turn one span into five, so 4 are added.
  const int added = 2 * (cut.words - 1);
  // What could be taken back was one text.
  if (context->revertible_span_index() == span_index) context->set_revertible_span_index(-1);
  context->mutable_spans(span_index)->Clear();
  InsertEmptySpans(span_index, added, context);

  WordEnd start;
  for (int word = 0; word < cut.words; ++word) {
    const int from_last = cut.words - 1 - word;
    const WordEnd& end = from_last == 0 ? ends.back() : ends[word];
    TextSpan* const span = context->mutable_spans(span_index + 2 * word);
    // In a cut of two, a range from 1 to 2 corrects the first word and leaves the rest as typed.
    if (cut.corrected_begin <= from_last && from_last < cut.corrected_end) {
      int length = end.text_bytes - start.text_bytes;
      // The end of each word but the last includes the separator behind it: "ça " ends at byte 4,
      // and the span gets 3 bytes.
      if (from_last > 0) length -= kSeparator.size();
      span->set_text(std::string(cut.text.substr(start.text_bytes, length)));
    } else {
      span->set_text(
          cut.alignment.typed.substr(start.typed_bytes, end.typed_bytes - start.typed_bytes));
    }
    if (cut.keep_touch_points) {
      const auto& points = before.touch_data().touch_points();
      TouchData* const touch_data = span->mutable_touch_data();
      // The ends count touches from the start of the whole span, so each word takes those between
      // the end before it and its own.
      for (int i = start.touch_points; i < end.touch_points; ++i) {
        *touch_data->add_touch_points() = points[i];
      }
      if (before.touch_data().is_gesture()) touch_data->set_is_gesture(true);
    }
    span->set_locale_id(before.locale_id());
    // The uncommitted rest gets no id and keeps its source. AutoCommit asks for just that, so it
    // can later take another word off the same rest.
    if (from_last > 0 || cut.commit_all) {
      span->set_segment_id(NextSavedSpanId(context));
      span->set_source(TextSpan::SEGMENTATION);
    } else {
      span->set_source(before.source());
    }
    if (from_last > 0) *context->mutable_spans(span_index + 2 * word + 1) = separator_;
    start = end;
  }
  // These two marks belong to the start of the old text, so the words behind the first do not get
  // them.
  TextSpan* const first = context->mutable_spans(span_index);
  if (before.starts_sentence()) first->set_starts_sentence(true);
  if (before.at_cut_edge()) first->set_at_cut_edge(true);

  if (has_cursor) {
    PutCursor(cursor, TextSpanCharLength(before), span_index, span_index + added, context);
  }
  return added;
}

SegmentationAligner::AutoCommitResult SegmentationAligner::AutoCommit(
    const DecodingContext& decoding_context, InputContext* context, Candidates* results,
    std::string* composing_text) const {
  const int index = context->start_of_composing_span_index();
  // Before the word, too, the user does something else than typing on.
  if (!IsCursorAtEndOfSpan(*context, index) ||
      context->end_of_composing_span_index() - index != 1) {
    return AutoCommitResult::kNothing;
  }
  const TextSpan& span = context->spans(index);
  // Words that were cut off before carry an id and another source, which keeps them from being cut
  // again.
  if (span.segment_id() != 0 || span.source() != TextSpan::TAP) return AutoCommitResult::kNothing;

  const SegmentationParams::AutoCommitParams& params = params_.auto_commit();
  // The parameter is an index, so 0 still tries one candidate. The first one that passes all tests
  // decides, and the rest are not tried.
  const int num_tried = std::min<int>(results->size(), params.max_candidate_index() + 1);
  for (int i = 0; i < num_tried; ++i) {
    const DecodedCandidate& candidate = (*results)[i];
    std::string text;
    const auto words = JoinCandidateWords(candidate, kSeparator, &text);
    if (candidate.ends_with_word_piece() || !IsLongEnough(words.size(), text)) continue;
    const WordAlignment alignment =
        AlignWords(span.touch_data(), text, params_.commit_alignment_costs());
    // Keys may type more than their code.
    if (alignment.typed != span.text() || !MayCommitFirstWord(words.size(), alignment)) continue;

    Cut cut = {/*words=*/2, text, alignment};
    cut.commit_all = false;
    // With auto-correction off both bounds stay 0, and the first word is committed as it was
    // typed.
    if (decoding_context.auto_correction()) {
      cut.corrected_begin = params.range_start();
      cut.corrected_end = params.range_end();
    }
    // The answer needs no check: the tests above made sure of at least two words and one end for
    // each. From here on `span` no longer holds the whole typed text.
    SplitSpanIntoWords(cut, index, context);
    *composing_text = alignment.typed.substr(alignment.ends[0].typed_bytes);
    // The word is passed as a copy, because the candidate it comes from is itself cut down in
    // there.
    return KeepResultsThatBeginWith(std::string(words[0]), results)
               ? AutoCommitResult::kCommitted
               : AutoCommitResult::kCommittedDecodeAgain;
  }
  return AutoCommitResult::kNothing;
}

bool SegmentationAligner::IsLongEnough(int num_words, const std::string& text) const {
  const SegmentationParams::AutoCommitParams& params = params_.auto_commit();
  // Long text counts as more words: "hello world again" has 17 bytes, so at 8 bytes per word its
  // three words count as five. A value below 1 turns this off and avoids a division by zero.
  const int more = params.bytes_per_word() < 1 ? 0 : text.size() / params.bytes_per_word();
  return num_words >= 2 && num_words + more >= params.min_commit_size();
}

// The words behind the first one must not have more letters than there are keys.
bool SegmentationAligner::MayCommitFirstWord(int num_words, const WordAlignment& alignment) const {
  // Also catches an alignment that found no fit, whose empty list has no front or back.
  if (static_cast<int>(alignment.ends.size()) != num_words) return false;
  const WordEnd& first = alignment.ends.front();
  const WordEnd& last = alignment.ends.back();
  // Characters include the separators. For "hello world again" that is 17 - 6 - 1 = 10: the first
  // end already covers its own space, and one more is left between the other words.
  const int letters_left = last.text_characters - first.text_characters - (num_words - 2);
  return letters_left + params_.auto_commit().cost_penalty() <= last.typed_keys;
}

// Takes the committed word off the results. False when too few are left, the best of them counting
// most.
bool SegmentationAligner::KeepResultsThatBeginWith(const std::string& word,
                                                   Candidates* results) const {
  // Weights fall by one from the best result on. Of three results, the first and the third weigh 3
  // + 1 out of 6.
  int64_t weight = results->size();
  int64_t kept = 0;
  int64_t all = 0;
  // Uses the arena of the results, since protobuf turns a move between different arenas into a
  // copy.
  Candidates left(results->GetArena());
  for (DecodedCandidate& result : *results) {
    const auto words = GetCandidateWords(result);
    // DropFirstWord comes last because it changes the result. One that holds nothing but the
    // committed word is dropped too.
    if (!words.empty() && words[0] == word && DropFirstWord(&result)) {
      kept += weight;
      left.Add(std::move(result));
    }
    all += weight--;
  }
  *results = std::move(left);
  const SegmentationParams::AutoCommitParams& params = params_.auto_commit();
  // Multiplied crosswise, so that no integer division rounds the share.
  return kept * params.ratio_denominator() >= all * params.ratio_numerator();
}

}  // namespace

std::unique_ptr<SegmentationTransformersInterface> CreateSegmentationTransformers(
    const LanguageUtilsInterface& language_utils, const SegmentationParams& params,
    const DecoderExperimentParams& experiment_params) {
  if (experiment_params.enable_segmentation()) {
    if (!language_utils.UsesWordSeparators()) return std::make_unique<SegmentationAligner>(params);
    // Reached only when the experiment is on but the language parts its words itself. With the
    // experiment off the same fallback is used without a log entry.
    LOG(ERROR) << "auto-commit logic requested for segmenting language, using default segmentation";
  }
  return std::make_unique<WhitespaceSegmentation>();
}

SegmentationTransformersProxy::SegmentationTransformersProxy(
    std::unique_ptr<SegmentationTransformersInterface> transformer)
    : transformer_(std::move(transformer)) {
  CHECK(transformer_ != nullptr);
}

void SegmentationTransformersProxy::SetTransformer(
    std::unique_ptr<SegmentationTransformersInterface> transformer) {
  CHECK(transformer != nullptr);
  std::shared_ptr<const SegmentationTransformersInterface> next = std::move(transformer);
  MutexLock lock(&mutex_);
  // The swap leaves the old transformer in `next`. That was declared before the lock, so it is
  // released after the mutex is free.
  transformer_.swap(next);
}

std::shared_ptr<const SegmentationTransformersInterface>
SegmentationTransformersProxy::transformer() const {
  MutexLock lock(&mutex_);
  return transformer_;
}

int SegmentationTransformersProxy::SegmentSpan(InputContext* context,
                                               const DecodedCandidate& candidate,
                                               int span_index) const {
  // The returned pointer lives until the call ends, so a transformer that is replaced meanwhile
  // stays alive. No lock is held during the work.
  return transformer()->SegmentSpan(context, candidate, span_index);
}

SegmentationTransformersInterface::AutoCommitResult SegmentationTransformersProxy::AutoCommit(
    const DecodingContext& decoding_context, InputContext* context, Candidates* results,
    std::string* composing_text) const {
  return transformer()->AutoCommit(decoding_context, context, results, composing_text);
}

}  // namespace decoder
}  // namespace keyboard
