/*
 * Writes a picked candidate into the spans of the context. Transform looks the candidate up by its
 * id and hands it on by kind: a syllable takes the first keys of a transliterated word, a single
 * punctuation mark is set beside the word, and the rest replaces a span or is applied by the
 * decoder. After that last path it parts a closing full stop from its word, adds the space before
 * and starts the next composing span, in that order. Spans come and go on the way, so later steps
 * read their indexes from the context again.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"

#include <algorithm>
#include <string>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// The cursor at the end of the span, if it is in there.
void PutCursorAtEnd(int span_index, InputContext* context) {
  // Counted in characters, not bytes. When "hello" gives way to "hi", an index of 5 would lie
  // beyond the text, so it becomes 2.
  const int length = TextSpanCharLength(context->spans(span_index));
  if (context->start_of_selection_span_index() == span_index) {
    context->set_start_of_selection_character_index(length);
  }
  // The two ends are tested apart, so a selection that has only one end in this span keeps the
  // other where it is.
  if (context->end_of_selection_span_index() == span_index) {
    context->set_end_of_selection_character_index(length);
  }
}

// Dictated words that may still change stand before the span of the cursor, which has their
// candidates. Returns how many spans are gone.
int DeletePendingDictation(int cursor_span, InputContext* context) {
  const int start = context->start_of_composing_span_index();
  if (start >= cursor_span || !IsPendingDictation(context->spans(cursor_span - 1))) return 0;
  // Read before the deletion, which takes the span that carries it. The span that moves up to
  // `start` inherits it. With dictation in spans 2 and 3 and the cursor span at 4, the latter ends
  // up at 2 and the result is 2.
  const bool starts_sentence = context->spans(start).starts_sentence();
  DeleteSpansOptions options;
  options.repair_cursor = false;
  DeleteSpans(start, cursor_span, options, context);
  if (starts_sentence) context->mutable_spans(start)->set_starts_sentence(true);
  return cursor_span - start;
}

// The full stop of "a.m.", which became a span of its own when that was picked, goes with its word.
void DeleteSplitSentenceEnd(int word_index, InputContext* context) {
  if (word_index + 1 >= context->spans_size()) return;
  const TextSpan& word = context->spans(word_index);
  const TextSpan& mark = context->spans(word_index + 1);
  const std::string& picked = mark.original_span().text();
  // SplitSentenceEnd leaves the whole picked text in the original of both spans. For "a.m" and "."
  // both say "a.m.", which is also what the two make together, so the mark goes. Once the word has
  // been edited to "a.n", the texts no longer match and the mark stays.
  if (mark.source() != TextSpan::PREDICTION || picked != word.original_span().text() ||
      picked != word.text() + mark.text()) {
    return;
  }
  DeleteSpansOptions options;
  // A cursor before the word is to stay with it.
  options.repair_cursor = context->end_of_selection_span_index() != word_index;
  DeleteSpans(word_index + 1, word_index + 2, options, context);
}

}  // namespace

SuggestionTransformer::SuggestionTransformer(const LanguageUtilsInterface* language_utils,
                                             const DecodingContext* decoding_context,
                                             AndroidDecoderInterface* decoder,
                                             const SegmentationTransformersInterface* segmentation)
    : language_utils_(language_utils),
      decoding_context_(decoding_context),
      decoder_(decoder),
      segmentation_(segmentation) {
  CHECK(language_utils != nullptr);
  CHECK(decoding_context != nullptr);
  for (const int32_t codepoint : language_utils->GetPunctuationSuggestions()) {
    // One codepoint and this kind are what Transform looks for when it sends a pick to
    // ApplyPunctuation.
    DecodedCandidate* const candidate = punctuation_candidates_.Add();
    candidate->set_text(CodepointsToUtf8({codepoint}));
    candidate->set_kind(DecodedCandidate::KIND_PUNCTUATION);
    candidate->set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  }
}

void SuggestionTransformer::Transform(InputContext* context, int candidate_id) const {
  const auto position = FindCandidateById(*context, candidate_id, /*all_spans=*/true);
  if (!position) {
    LOG(ERROR) << "suggestion picked candidate not found for id: " << candidate_id;
    return;
  }
  // A copy, because the edits below clear or delete the span that holds the candidate.
  const DecodedCandidate candidate = context->spans(position->span).candidates(position->candidate);
  if (candidate.kind() == DecodedCandidate::KIND_TRANSLITERATED_PART)
    return ApplySyllable(candidate, context);
  // A longer mark takes the general path, since ApplyPunctuation looks at the first codepoint
  // only.
  if (candidate.kind() == DecodedCandidate::KIND_PUNCTUATION &&
      Utf8LengthInChars(candidate.text()) == 1) {
    return ApplyPunctuation(candidate, context);
  }

  // Taken before the edits, which can move the composing range.
  const bool was_finished = position->span < context->start_of_composing_span_index();
  // Has to come before ApplyCandidate, which overwrites the original that the test relies on. If
  // "p.m." replaced "a.m" while the mark was still there, the text would read "p.m..".
  DeleteSplitSentenceEnd(position->span, context);
  ApplyCandidate(position->span, position->candidate, context);
  if (was_finished) return;  // the user has gone on typing behind it
  // A candidate for the first part of the text leaves the rest to be typed on.
  const bool rest_is_typed = candidate.partial_selection_length() > 0 &&
                             context->start_of_composing_span_index() > position->span;
  if (!rest_is_typed) SplitSentenceEnd(candidate.locale_id(), context);
  // Typed text that is picked as it stands gets no space here. For other kinds this comes before
  // StartNewComposingSpan, while the composing range still begins at the picked word or at the
  // rest behind it.
  if (candidate.kind() != DecodedCandidate::KIND_TYPED_TEXT) {
    language_utils_->InsertAutoSpaceBeforeComposing(context->start_of_composing_span_index(),
                                                    context);
  }
  // The rest of the keys is still being composed, so no new span is started.
  if (rest_is_typed) return;
  language_utils_->StartNewComposingSpan(context, decoding_context_->auto_space_after_suggestion());
}

void SuggestionTransformer::ApplyCandidate(int span_index, int candidate_index,
                                           InputContext* context) const {
  // A copy, because the span is cleared below while its old content is still needed.
  TextSpan before = context->spans(span_index);
  const DecodedCandidate candidate = before.candidates(candidate_index);
  const TextSpan& cursor_span = context->spans(context->end_of_selection_span_index());
  // With no text at the cursor the candidate was a prediction; otherwise it stands for something
  // typed.
  const TextSpan::Source source =
      cursor_span.text().empty() ? TextSpan::PREDICTION : TextSpan::SUGGESTION;

  const bool is_partial = candidate.partial_selection_length() > 0;
  // The decoder applies candidates for text that has no segment id yet, that cover only a part, or
  // that make several spans. What goes on below is an empty span, or a saved word that one whole
  // candidate replaces.
  if (!before.text().empty() &&
      (before.segment_id() == 0 || is_partial || CountSpans(candidate) > 1)) {
    decoder_->ApplySpanResults(context, span_index, candidate_index, source, /*all_spans=*/true);
    // The decoder may have changed the number of spans, so the index is read anew. Segmentation
    // runs only if the last span holds the whole candidate.
    const int last = LastComposingSpanIndex(*context);
    if (segmentation_ != nullptr && context->spans(last).text() == candidate.text()) {
      segmentation_->SegmentSpan(context, candidate, last);
    }
    return;
  }

  if (before.text().empty()) {
    // The dictated words go, and the index follows the span to where they began. `before` is read
    // again because that span may just have inherited the start of a sentence.
    span_index -= DeletePendingDictation(span_index, context);
    before = context->spans(span_index);  // it stands where they began
  }
  TextSpan* span = context->mutable_spans(span_index);
  // Wipes candidates, touches and segment id along with the text. What has to outlast the change
  // is put back from `before`, which is also kept whole as the original.
  span->Clear();
  span->set_source(source);
  TextSpanSetText(span, candidate.text(), /*strip_zero_width_spaces=*/true);
  *span->mutable_original_span() = before;
  if (before.starts_sentence()) span->set_starts_sentence(true);
  if (before.at_cut_edge()) span->set_at_cut_edge(true);
  span->set_locale_id(candidate.locale_id());
  // A result above zero ends the work here, as the steps below deal with a single span.
  if (segmentation_ != nullptr && segmentation_->SegmentSpan(context, candidate, span_index) > 0) {
    return;
  }
  // A word that was already chosen or corrected keeps its list, so that another candidate can
  // still be picked. The autocorrection flags in it were meant for the former text and are
  // dropped.
  const bool was_chosen =
      before.source() == TextSpan::SUGGESTION || before.source() == TextSpan::AUTO_CORRECTION;
  if (was_chosen && !candidate.is_multi_word()) {
    *span->mutable_candidates() = before.candidates();
    DropAutocorrections(span);
  }
  decoder_->AssignSpanLanguage(context, span_index);
  // Comes after the text is set, because the position is the length of the new text.
  PutCursorAtEnd(span_index, context);
}

// "word." becomes "word" and ".": two spans that know where they come from.
void SuggestionTransformer::SplitSentenceEnd(int locale_id, InputContext* context) const {
  const int last = LastComposingSpanIndex(*context);
  TextSpan* const word = context->mutable_spans(last);
  // A copy, since the word is shortened below and the mark is still to be cut from the full text.
  const std::string text = word->text();
  // At least two characters are needed, or a lone "." would leave an empty word.
  if (!language_utils_->EndsSentence(*word) || language_utils_->IsMixedToken(text) ||
      Utf8LengthInChars(text) < 2) {
    return;
  }
  // The byte where the last character begins, so a mark of several bytes stays whole. "a.m." is
  // cut at 3 into "a.m" and "."; "好。" has six bytes and is cut at 3 as well.
  const size_t cut = Utf8PrevCharStart(text.data(), text.data() + text.size()) - text.data();
  // DeleteSplitSentenceEnd later needs the uncut text in both originals; the mark gets its copy of
  // this one below.
  word->mutable_original_span()->set_source(TextSpan::PREDICTION);
  word->mutable_original_span()->set_text(text);
  word->set_text(text.substr(0, cut));
  DropAutocorrections(word);
  PutCursorAtEnd(last, context);

  TextSpan* const mark = InsertEmptySpan(last + 1, context);
  mark->set_text(text.substr(cut));
  mark->set_source(TextSpan::PREDICTION);
  mark->set_is_separator(true);
  mark->set_not_decodable(true);
  mark->set_segment_id(NextSavedSpanId(context));
  mark->set_locale_id(locale_id);
  *mark->mutable_original_span() = context->spans(last).original_span();
  // The end is exclusive, so this makes the mark the last composing span, and what is typed next
  // starts behind it.
  context->set_end_of_composing_span_index(last + 2);
}

// The candidate stands for the first keys of a transliterated word; the others are typed on.
void SuggestionTransformer::ApplySyllable(const DecodedCandidate& candidate,
                                          InputContext* context) const {
  // The keys "ni" of "nihao" show the path: a new span in front takes the candidate's text and the
  // first two touch points, and the old span is refilled with "hao" and the other three.
  const int last = LastComposingSpanIndex(*context);
  const TextSpan before = context->spans(last);
  const std::string& keys = candidate.capitalized_input_text();
  const bool is_taken = keys.empty() && before.text().empty();  // by the same pick
  // Empty keys are a prefix of everything, so StartsWith alone would let the same pick through
  // twice; `is_taken` stops it once the text is gone, too.
  if (is_taken || !absl::StartsWith(before.transliteration(), keys)) {
    LOG(ERROR) << "Ignoring the syllable suggestion. Candidate out of sync.";
    return;
  }
  if (HasSelection(*context)) return;
  // Asked before the new span goes in; it only matters for the usage record at the end.
  const bool picked_again = IsComposingPartialSelection(*context);

  const auto& points = before.touch_data().touch_points();
  // There may be fewer points than keys, and the smaller number keeps both DeleteSubrange calls
  // within the list. `points` belongs to the copy, so cutting the spans does not change its size.
  const int num_points = std::min(points.size(), Utf8LengthInChars(keys));
  // The new span takes the index `last` and pushes the old one to `last + 1`.
  TextSpan* const picked = InsertEmptySpan(last, context);
  *picked = before;
  picked->set_source(TextSpan::PARTIAL_SELECTION);
  picked->set_text(candidate.text());
  picked->set_locale_id(candidate.locale_id());
  picked->clear_transliteration();
  picked->mutable_touch_data()->mutable_touch_points()->DeleteSubrange(num_points,
                                                                       points.size() - num_points);

  const int rest_index = last + 1;
  TextSpan* const rest = context->mutable_spans(rest_index);
  rest->Clear();
  // The prefix test above makes this byte offset valid.
  const std::string rest_keys = before.transliteration().substr(keys.size());
  // When all keys are used up, the span stays empty and is there for the next word.
  if (!rest_keys.empty()) {
    rest->set_source(before.source());
    rest->set_text(rest_keys);
    rest->set_transliteration(rest_keys);
    *rest->mutable_touch_data() = before.touch_data();
    rest->mutable_touch_data()->mutable_touch_points()->DeleteSubrange(0, num_points);
  }
  ComposeSpan(rest_index, TextSpanCharLength(*rest), context);
  RecordSyllableModeUsage(rest_keys.empty() ? SyllableModeUsage::kPickedLast
                          : picked_again    ? SyllableModeUsage::kPickedAgain
                                            : SyllableModeUsage::kPicked);
}

void SuggestionTransformer::ApplyPunctuation(const DecodedCandidate& candidate,
                                             InputContext* context) const {
  // Comes first, because a span with keys but no text would pass for an empty one below, and the
  // mark would be written over it.
  KeepTypedKeysAtCursor(context);
  const std::string& text = candidate.text();
  const int32_t codepoint = CodepointsFromUtf8(text)[0];
  const int cursor_span = context->end_of_selection_span_index();
  const bool waits_for_word = context->spans(cursor_span).text().empty();
  const int space = waits_for_word ? cursor_span - 1 : cursor_span;
  const auto is_space = [context](int index) { return context->spans(index).text() == " "; };

  int target = cursor_span;
  if (space >= 1 && is_space(space) && !is_space(space - 1) &&
      !language_utils_->StartsWithWordCharacter(text, FindRecentSpanLanguage(*context, space))) {
    // "word |" becomes "word, |", or "word-|" where no space is wanted behind the mark.
    target = space;
    if (language_utils_->EndsWithWordConnector(text)) InsertEmptySpan(space, context);
  } else {
    if (!waits_for_word) {  // the mark goes behind the word that is still being typed
      // The word is left behind here, so its language is settled before the mark gets its own
      // span.
      decoder_->AssignSpanLanguage(context, cursor_span);
      InsertEmptySpan(++target, context);
      // The range has to reach past the mark before the next composing span is started; otherwise
      // that would begin too early.
      context->set_end_of_composing_span_index(target + 1);
    }
    language_utils_->StartNewComposingSpan(context, /*add_separator=*/false);
  }
  if (language_utils_->IsSentenceEndCharacter(codepoint)) {
    // The flag goes to the span where the next word will stand, not to the mark.
    context->mutable_spans(LastComposingSpanIndex(*context))->set_starts_sentence(true);
  }

  TextSpan* const span = context->mutable_spans(target);
  TextSpanSetText(span, text, /*strip_zero_width_spaces=*/true);
  span->set_source(decoding_context_->user_pref_predictions() ? TextSpan::PREDICTION
                                                              : TextSpan::PUNCTUATION_SUGGESTION);
  span->set_not_decodable(!language_utils_->IsDecodable(text));
  span->set_is_separator(language_utils_->IsSeparator(codepoint));
  span->set_locale_id(candidate.locale_id());
  // The target may be a span that was in use before, whose candidates and touches do not fit the
  // mark.
  span->clear_candidates();
  span->clear_touch_data();
  span->set_segment_id(NextSavedSpanId(context));
}

}  // namespace decoder
}  // namespace keyboard
