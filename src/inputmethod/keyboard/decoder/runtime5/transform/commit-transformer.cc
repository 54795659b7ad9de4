/*
 * Commits the words of the composing region once what follows shows that they are finished.
 * Transform first tidies the spans, and then takes one of two ways: a gesture gets its first
 * candidate as text, while anything else gets the space it lacks before it and, if it is a
 * separator, has the words ahead of it corrected and committed. The state lies in the
 * InputContext, where moving the start of the composing region forward is what takes spans out of
 * it. Many steps insert, split or remove spans, so indices and pointers must be read again after
 * them.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"

#include <algorithm>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"

namespace keyboard {
namespace decoder {
namespace {

// The region runs from start up to, but not including, end: 2 and 3 hold one span, 3 and 3 none.
// Transform stops without a region, because the steps after it read its last span unchecked.
bool HasComposingRegion(const InputContext& context) {
  const int start = context.start_of_composing_span_index();
  const int end = context.end_of_composing_span_index();
  return start >= 0 && start < end && end <= context.spans_size();
}

// Removes the empty spans that stand before the composing region.
void RemoveEmptySpans(InputContext* context) {
  // After a deletion i stays, as the next span has moved into its place, and the bound is read
  // again for the same reason. Separators stay even without text.
  for (int i = 0; i < context->start_of_composing_span_index();) {
    const TextSpan& span = context->spans(i);
    if (!span.text().empty() || span.is_separator()) {
      ++i;
      continue;
    }
    DeleteSpansOptions options;
    options.repair_cursor = false;
    DeleteSpans(i, i + 1, options, context);
  }
}

// Dictated words are finished as soon as another one follows.
void CommitVoiceSpans(InputContext* context) {
  // With two dictated words and a typed one in the region, both words get an id and the start
  // moves to the typed one. With a single dictated word as the last span nothing moves, so it
  // stays open until another follows. If no dictation is pending, the region is left alone.
  const int last = LastComposingSpanIndex(*context);
  int start = context->start_of_composing_span_index();
  bool found = false;
  for (int i = start; i <= last && !found; ++i) found = IsPendingDictation(context->spans(i));
  if (!found) return;
  for (int i = start; i < last; ++i) {
    TextSpan* const span = context->mutable_spans(i);
    // An id goes only to a span that is still pending, but the start moves past each dictated one,
    // also those that had their id before.
    if (IsPendingDictation(*span)) span->set_segment_id(NextSavedSpanId(context));
    if (span->source() == TextSpan::VOICE_IME) start = i + 1;
  }
  if (start == last && context->start_of_composing_span_index() < last) {
    context->mutable_spans(last)->clear_candidates();  // they were for the words before
  }
  context->set_start_of_composing_span_index(start);
}

// Whole words, made by the decoder at once.
bool IsDecodedSource(TextSpan::Source source) {
  return source == TextSpan::GESTURE || source == TextSpan::SUGGESTION ||
         source == TextSpan::PREDICTION;
}

// Derives the source from the touches again, so a span marked as corrected or suggested counts as
// typed once it has touch points of a tap. Edits by hand, dictation and picked parts keep theirs,
// as does a span without touches. Transform chooses its way by the result.
void RefreshSource(TextSpan* span) {
  switch (span->source()) {
    case TextSpan::USER_EDIT:
    case TextSpan::VOICE_IME:
    case TextSpan::PARTIAL_SELECTION:
      return;
    default:
      if (span->touch_data().touch_points().empty()) return;
      span->set_source(span->touch_data().is_gesture() ? TextSpan::GESTURE : TextSpan::TAP);
  }
}

// The candidate that may correct the span, -1 for none. What the user has taken back or changed
// himself stays as it is.
int FindAutocorrection(const TextSpan& span) {
  if (span.source() != TextSpan::TAP) return -1;
  const TextSpan::Source original = span.original_span().source();
  // The original alone does not bar a correction: a span with a period may still be corrected, and
  // so may one whose original was, say, a gesture.
  if (span.has_original_span() && !TextSpanContainsPeriod(span) &&
      (original == TextSpan::TAP || original == TextSpan::AUTO_CORRECTION ||
       original == TextSpan::USER_EDIT)) {
    return -1;
  }
  const auto& candidates = span.candidates();
  const auto found =
      std::find_if(candidates.begin(), candidates.end(), [&span](const DecodedCandidate& c) {
        return c.is_autocorrection() && c.text() != span.text();  // or nothing could be taken back
      });
  return found == candidates.end() ? -1 : static_cast<int>(found - candidates.begin());
}

}  // namespace

// The first three must not be null, which is checked at once. segmentation may be null;
// ApplyAutocorrection then skips the step that needs it.
CommitTransformer::CommitTransformer(const LanguageUtilsInterface* language_utils,
                                     const DecodingContext* decoding_context,
                                     AndroidDecoderInterface* decoder,
                                     const SegmentationTransformersInterface* segmentation)
    : language_utils_(CHECK_NOTNULL(language_utils)),
      decoding_context_(CHECK_NOTNULL(decoding_context)),
      decoder_(CHECK_NOTNULL(decoder)),
      segmentation_(segmentation) {}

void CommitTransformer::Transform(InputContext* context) const {
  VLOG(3) << "CommitTransformer:Transform. " << InputContextDebugString(*context);
  if (!HasComposingRegion(*context)) return;
  language_utils_->FixPeriodsAndAbbreviations(context);
  // Starts at the first span of the text, not of the region, and leaves out the last composing
  // one.
  for (int i = 0; i < LastComposingSpanIndex(*context); ++i) {
    KeepTypedKeys(context->mutable_spans(i));
  }
  RemoveEmptySpans(context);
  CommitVoiceSpans(context);

  // Fetched after the removals above, which shift the spans.
  TextSpan* last = context->mutable_spans(LastComposingSpanIndex(*context));
  const bool is_separator = last->is_separator();
  // For a separator this has to wait: ApplyAutocorrection looks back no further than the start of
  // the region, and this call would move the start past words it may have to correct.
  // CommitAtSeparator ends them afterwards.
  if (!is_separator) CommitSpansBeforeLast(context);
  RefreshSource(last);
  if (last->source() == TextSpan::GESTURE) {
    CommitGestureSpan(context);
  } else {
    InsertAutospaceBeforeLastSpan(context);
    if (is_separator) {
      ApplyAutocorrection(context);
      CommitAtSeparator(context);
    }
  }
  // Comes at the end, when the texts no longer change.
  RefreshNonWordFlags(context);
  VLOG(3) << "CommitTransformer:end of Transform. " << InputContextDebugString(*context);
}

// Commits the decoded words ahead of the last span. A gesture behind a word that is still being
// typed leaves that word composing, and all that follows it.
void CommitTransformer::CommitSpansBeforeLast(InputContext* context) const {
  const int last = LastComposingSpanIndex(*context);
  const bool is_gesture = context->spans(last).source() == TextSpan::GESTURE;
  int start = context->start_of_composing_span_index();
  for (int i = start; i < last; ++i) {
    const TextSpan& span = context->spans(i);
    // An id of 0 means the word has not been committed yet. With a typed "good" of id 0 before a
    // gesture the loop stops at once, and the region keeps both.
    if (is_gesture && span.segment_id() == 0 && !span.is_separator()) break;
    // A typed span is passed over, but leaves the region if a decoded one follows. With typed,
    // suggested and typed spans at 0, 1 and 2, the start becomes 2.
    if (!IsDecodedSource(span.source())) continue;
    decoder_->AssignSpanLanguage(context, i);
    start = i + 1;
  }
  context->set_start_of_composing_span_index(start);
}

// Makes the first candidate of a finished gesture its text.
void CommitTransformer::CommitGestureSpan(InputContext* context) const {
  // Typed words ahead of the gesture are corrected first. That can change the number of spans, so
  // last is read only afterwards.
  ApplyAutocorrection(context);
  int last = LastComposingSpanIndex(*context);
  int start = context->start_of_composing_span_index();
  // Goes past committed words and separators, but never past the gesture itself, so at least one
  // span stays in the region.
  while (start < last &&
         (context->spans(start).segment_id() != 0 || context->spans(start).is_separator())) {
    ++start;
  }
  context->set_start_of_composing_span_index(start);

  const TextSpan& gesture = context->spans(last);
  // While the finger is still moving, the cursor is elsewhere, a text is already there or no
  // candidate has come, the gesture stays as it is, and a later call may finish it.
  if (gesture.touch_data().touch_points().empty() || TextSpanIsGestureInProgress(gesture) ||
      !IsCursorAtEndOfSpan(*context, last) || !gesture.text().empty() ||
      gesture.candidates().empty()) {
    return;
  }
  // The last argument is the one called all_spans in ApplyAutocorrection; here it depends on
  // whether corrections are allowed.
  decoder_->ApplySpanResults(context, last, 0, TextSpan::GESTURE,
                             decoding_context_->auto_correction());
  last = LastComposingSpanIndex(*context);
  // Where it goes on from typed letters, they stand where the user put them.
  if (context->start_of_composing_span_index() == last) {
    language_utils_->InsertAutoSpaceBeforeComposing(last, context);
    last = LastComposingSpanIndex(*context);
  }
  InsertSpaceBehind(last, *language_utils_, context);
  TextSpan* word = context->mutable_spans(last);
  if (language_utils_->IsStartOfSentence(*context, last)) word->set_starts_sentence(true);
  if (word->starts_sentence()) word->mutable_original_span()->set_starts_sentence(true);
  if (decoding_context_->hide_composing()) {
    context->set_composing_hidden(true);
    // With -1 there is nothing to revert, and AutospacePunctuationTransformer::DeleteAutospace
    // gives up on it as well.
    context->set_revertible_span_index(-1);
    context->clear_revertible_shift_mode();
  } else {
    context->clear_composing_hidden();
    // Keeps the present shift mode, so that it can be put back if the gesture is reverted.
    context->mutable_revertible_shift_mode()->set_revertible(true);
    context->mutable_revertible_shift_mode()->set_shift_mode(context->shift_mode());
  }
  // The cursor goes to the end of the word, not behind the space that follows it.
  SetCursor(last, TextSpanCharLength(*word), context);
}

// Parts the word that was just begun from a decoded one before it, or from punctuation behind that.
void CommitTransformer::InsertAutospaceBeforeLastSpan(InputContext* context) const {
  // Three cases get a space: a word right after a whole word, a word after a dictated mark, and a
  // word after another mark that itself follows a gestured or dictated word. Anything else returns
  // without a change, and so does a span that does not begin with a word character.
  const int index = LastComposingSpanIndex(*context);
  if (context->spans(index).source() == TextSpan::USER_EDIT) return;  // it was there before
  if (index < 1 || !language_utils_->StartsWithWordCharacter(
                       context->spans(index).text(), FindRecentSpanLanguage(*context, index))) {
    return;
  }
  const TextSpan& before = context->spans(index - 1);
  const bool is_mark =
      before.is_separator() && language_utils_->EndsWithWordConnector(before.text());
  if (is_mark && before.source() == TextSpan::VOICE_IME) {
    // The user wants no space there, or goes on in a number or an address.
    if (IsSpaceUnwantedBefore(*context, index) || TextSpanContainsPeriod(context->spans(index))) {
      return;
    }
  } else if (TextSpanIsWholeWord(before)) {
    language_utils_->InsertAutoSpaceBeforeComposing(index, context);
    return;
  } else {
    // Two spans must stand before this one, the word and the mark. With "hello" at 0, the mark at
    // 1 and the new word at 2, it is the span at 0 whose id and source decide.
    if (index < 2 || !is_mark) return;
    const TextSpan& word_before = context->spans(index - 2);
    // The word must carry the id that the counter shows now; behind older words the user's spacing
    // is kept.
    const bool is_latest = word_before.segment_id() == context->segment_counter();
    if (!is_latest || (word_before.source() != TextSpan::VOICE_IME &&
                       word_before.source() != TextSpan::GESTURE)) {
      return;
    }
    const bool is_face = context->spans(index).is_separator() &&
                         (before.text() == ":" || before.text() == ";");  // ":("
    if (is_face) return;
  }
  language_utils_->InsertAutoSpaceBeforeComposing(index, context);

  // With the space the word may start a sentence.
  const int last = LastComposingSpanIndex(*context);
  if (!language_utils_->IsStartOfSentence(*context, last)) return;
  TextSpan* word = context->mutable_spans(last);
  word->set_starts_sentence(true);
  if (decoding_context_->caps_mode() == KeyboardRuntimeParams::CAPS_MODE_SENTENCES &&
      language_utils_->IsLowerCase(word->text())) {
    const int length = TextSpanCharLength(*word);
    word->set_text(language_utils_->ToTitleCase(word->text()));
    // The capital of "ß" is two letters.
    const int added = TextSpanCharLength(*word) - length;
    // For "ß" the length goes from 1 to 2, so a cursor at 1 moves to 2 and stays behind the
    // letter.
    SetCursor(last, context->end_of_selection_character_index() + added, context);
    // They were made for the small letters. A candidate "the" now differs from the text "The", so
    // FindAutocorrection would accept it and the capital would be lost at the next separator.
    DropAutocorrections(word);
  }
}

// Corrects one span at most, the last in the region that has a fitting candidate. Returns where
// that span ends up, the start of the region if there was none, and 0 if corrections are turned
// off.
int CommitTransformer::ApplyAutocorrection(InputContext* context) const {
  if (!decoding_context_->auto_correction()) return 0;
  const int start = context->start_of_composing_span_index();
  int index = LastComposingSpanIndex(*context);
  while (index >= start && FindAutocorrection(context->spans(index)) < 0) --index;
  if (index < start) return start;

  if (index > 0 && context->spans(index - 1).source() == TextSpan::PARTIAL_SELECTION) {
    RecordSyllableModeUsage(SyllableModeUsage::kCorrected);
  }
  const int candidate_index = FindAutocorrection(context->spans(index));
  // A copy, because ApplySpanResults rewrites the spans that hold the candidates.
  const DecodedCandidate candidate = context->spans(index).candidates(candidate_index);
  const int old_size = context->spans_size();
  decoder_->ApplySpanResults(context, index, candidate_index, TextSpan::AUTO_CORRECTION,
                             /*all_spans=*/true);
  // The correction may join or split spans. If it joins two of 4 into one, the size falls to 3 and
  // an index of 2 becomes 1. The bounds and the text are checked below before the index is used.
  index += context->spans_size() - old_size;
  // A correction of several spans has a word in each, and one of the first keys leaves a rest.
  if (segmentation_ != nullptr && index >= 0 && index < context->spans_size() &&
      context->spans(index).text() == candidate.text()) {
    segmentation_->SegmentSpan(context, candidate, index);
  }
  return index;
}

// Ends the words before a separator, and opens the next one behind it.
void CommitTransformer::CommitAtSeparator(InputContext* context) const {
  // end is the first index behind the region. Either a word already stands there, or an empty span
  // is put in, so that spans(end) exists for the steps below.
  int end = context->end_of_composing_span_index();
  const bool has_next_word = end < context->spans_size() && !context->spans(end).is_separator() &&
                             !context->spans(end).text().empty();
  if (!has_next_word) InsertEmptySpan(end, context)->set_source(TextSpan::PREDICTION);
  // A full stop that lost the letters behind it ends a sentence again.
  language_utils_->FixPeriodsAndAbbreviations(context);
  // Read again, as fixing the periods may have changed the number of spans.
  end = context->end_of_composing_span_index();
  if (language_utils_->IsStartOfSentence(*context, end)) {
    context->mutable_spans(end)->set_starts_sentence(true);
  }
  for (int i = context->start_of_composing_span_index(); i < end; ++i) {
    TextSpan* span = context->mutable_spans(i);
    // The parts of a word that was picked piece by piece share an id.
    const TextSpan* before = i > 0 ? &context->spans(i - 1) : nullptr;
    // The id is handed on from left to right: if "wo" was picked with id 4, the next picked part
    // takes 4, and a corrected rest behind that takes it from there. Going backwards would copy
    // ids not yet set.
    if (before != nullptr && before->source() == TextSpan::PARTIAL_SELECTION &&
        before->segment_id() != 0 &&
        (span->source() == TextSpan::PARTIAL_SELECTION ||
         span->source() == TextSpan::AUTO_CORRECTION)) {
      span->set_segment_id(before->segment_id());
    } else if (!span->is_separator() && span->segment_id() == 0) {
      decoder_->AssignSpanLanguage(context, i);
    }
  }
  // Must come after the loop, which still needs the old region; from here on the span at end is
  // composed, with the cursor at its beginning.
  ComposeSpan(end, 0, context);
}

bool CommitTransformer::IsSentenceEndKey(int32_t codepoint) const {
  return language_utils_->IsSentenceEndCharacter(codepoint);
}

// Separators and empty spans count as finished without asking the language, so they are never
// flagged as non-words.
bool CommitTransformer::IsSpanFinished(const TextSpan& span) const {
  return span.is_separator() || span.text().empty() || language_utils_->IsDecodable(span.text());
}

void CommitTransformer::RefreshNonWordFlags(InputContext* context) const {
  // Covers the whole text and not just the region, since words outside it may have changed too.
  for (TextSpan& span : *context->mutable_spans()) {
    if (IsSpanFinished(span)) {
      span.clear_not_decodable();
    } else if (span.candidates().empty() || !TextSpanContainsPeriod(span)) {
      span.set_not_decodable(true);
    }
  }
}

}  // namespace decoder
}  // namespace keyboard
