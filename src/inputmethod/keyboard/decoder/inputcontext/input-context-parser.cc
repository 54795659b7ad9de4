/*
 * Turns the text around the cursor, which a request gives in three parts, into a context of spans
 * with a composing region and a shift mode. `Parse` segments the texts, aligns the new spans with
 * those of the context in the request, and copies what was known onto spans with the same text.
 * The cursor is placed after that, because a span put in for it would upset the alignment;
 * sentence starts, shift mode and decodability depend on the final spans and come last.
 * `ParseFromPreviousContext` reshapes an earlier context without any texts.
 */
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"

#include <algorithm>
#include <string>
#include <utility>
#include <vector>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/span-alignment.h"
#include "inputmethod/keyboard/decoder/inputcontext/text-segmentation.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

int LengthOfLastSpan(const InputContext& context) {
  return TextSpanCharLength(context.spans(context.spans_size() - 1));
}

// Cuts the three texts of a request into spans, with the selection between them.
void AddTexts(const ParseInputContextRequest& request, const LanguageUtilsInterface& language_utils,
              InputContext* context) {
  // Appends to the spans so far and may lengthen the last one, so "wor" and "ld" can end up as one
  // span. The selection's place is therefore read between the three calls.
  SegmentTextIntoSpans(request.text_before_selection(), language_utils, context);
  const bool has_text_before = !context->spans().empty();
  int start = has_text_before ? context->spans_size() - 1 : 0;
  int character = has_text_before ? LengthOfLastSpan(*context) : 0;

  SegmentTextIntoSpans(request.selected_text(), language_utils, context);
  const int end = std::max(context->spans_size() - 1, 0);
  // For "a " and a selected "b" the start is first span 1, character 1. That span has not grown,
  // so the start becomes span 2, character 0. Where the span has grown, the selection starts
  // inside it and the indexes stay.
  if (has_text_before && start < end &&
      character == TextSpanCharLength(context->spans(start))) {  // a span begins with it
    ++start;
    character = 0;
  }
  context->set_start_of_composing_span_index(start);
  context->set_end_of_composing_span_index(end + 1);
  context->set_start_of_selection_span_index(start);
  context->set_start_of_selection_character_index(character);
  context->set_end_of_selection_span_index(end);
  context->set_end_of_selection_character_index(
      context->spans().empty() ? 0 : LengthOfLastSpan(*context));

  SegmentTextIntoSpans(request.text_after_selection(), language_utils, context);
}

// Needs a span, which `Parse` sees to. Text at a cut may be just a part of a word, so it is not to
// be decoded. One span can be both edges.
void MarkEdges(const ParseInputContextRequest& request, InputContext* context) {
  const auto mark_cut = [](TextSpan* span) {
    span->set_at_cut_edge(true);
    span->set_not_decodable(true);
  };
  TextSpan* const last = context->mutable_spans(context->spans_size() - 1);
  if (request.text_after_cut() && !last->text().empty()) mark_cut(last);
  if (request.text_before_cut()) {
    mark_cut(context->mutable_spans(0));
  } else {
    context->mutable_spans(0)->set_starts_sentence(true);
  }
}

// The second span's touch points belong to the joined word only if all of them are taps.
void JoinToSpanBefore(int index, InputContext* context) {
  const TouchData& first = context->spans(index - 1).touch_data();
  const TouchData& second = context->spans(index).touch_data();
  // Has to be worked out before the merge, after which both references are no longer good.
  const bool all_taps = !first.touch_points().empty() && !second.touch_points().empty() &&
                        !first.is_gesture() && !second.is_gesture();
  MergeFollowingSpans(index - 1, /*count=*/1, /*keep_last_candidates=*/false, context);
  if (!all_taps) context->mutable_spans(index - 1)->clear_touch_data();
}

// Makes the spans of an earlier text look like freshly parsed ones: without empty ones, and with
// the parts of each word in one.
void MergeAdjacentWordSpans(InputContext* context) {
  const auto is_word = [&](int index) {
    const TextSpan& span = context->spans(index);
    return !span.is_separator() && !ContainsChineseOrJapanese(span.text());
  };
  DeleteSpansOptions no_repair;  // which would put an empty span in again
  no_repair.repair_cursor = false;
  // `i` stays put after a deletion or a join, since the next span has moved into its place: of
  // "wor", "" and "ld" the second goes, then "ld" joins "wor". The last remaining span is not
  // deleted, even when empty.
  for (int i = 0; i < context->spans_size() && context->spans_size() > 1;) {
    const TextSpan& span = context->spans(i);
    if (span.text().empty()) {
      const bool has_cursor = i == context->end_of_selection_span_index() &&
                              (i == context->spans_size() - 1 || span.is_separator());
      if (has_cursor) {
        ++i;
      } else {
        DeleteSpans(i, i + 1, no_repair, context);
      }
    } else if (i > 0 && is_word(i - 1) && is_word(i)) {
      JoinToSpanBefore(i, context);
    } else {
      ++i;
    }
  }
}

// Gives a parsed span all that was known about the same text before.
void CarryOverSpan(const TextSpan& old_span, bool was_composing, TextSpan* span,
                   InputContext* context) {
  // These two tell where the text lies in the new request, so the old values must not replace
  // them.
  const bool starts_sentence = span->starts_sentence();
  const bool at_cut_edge = span->at_cut_edge();
  *span = old_span;
  span->set_starts_sentence(starts_sentence);
  span->set_at_cut_edge(at_cut_edge);
  // The space behind a glided word makes room for a typed one only until the cursor has moved.
  if (TextSpanIsAutomaticSpace(*span)) span->clear_original_span();
  // An id of 0 means none so far. The new one comes from the counter that `CarryOverSpans` has
  // copied first, so it goes on from the earlier ids.
  if (was_composing && !span->is_separator() && !span->text().empty() && span->segment_id() == 0) {
    span->set_segment_id(NextSavedSpanId(context));
  }
}

// Spans of an earlier text that are in the new one, too.
struct KnownSpans {
  int length = 0;
  int old_start = 0;
  int new_start = 0;
};

// The session forgets the beginning of a text: where the text repeats itself, its end is what is
// known.
KnownSpans FindAtEnd(SpanView old_spans, SpanView new_spans) {
  if (old_spans.back()->text().empty()) old_spans.remove_suffix(1);  // the cursor's
  if (old_spans.size() > new_spans.size()) return {};
  const int skipped = static_cast<int>(new_spans.size() - old_spans.size());
  for (size_t i = 0; i < old_spans.size(); ++i) {
    const std::string& old_text = old_spans[i]->text();
    const std::string& text = new_spans[skipped + i]->text();
    // The first old span may be the rest of a cut word, so "llo" matches "hello".
    const bool is_cut = i == 0 && old_spans[i]->at_cut_edge();
    if (is_cut ? !absl::EndsWith(text, old_text) : text != old_text) return {};
  }
  return {static_cast<int>(old_spans.size()), /*old_start=*/0, /*new_start=*/skipped};
}

KnownSpans FindKnownSpans(SpanView old_spans, SpanView new_spans) {
  if (old_spans.empty()) return {};
  if (const KnownSpans at_end = FindAtEnd(old_spans, new_spans); at_end.length > 0) return at_end;
  const bool first_cut = old_spans.front()->at_cut_edge();
  const bool last_cut = old_spans.back()->at_cut_edge();
  // The alignment takes the longer sequence as its text and the shorter as the pattern, so the two
  // starts and the cut flags change places when there are more new spans than old ones.
  if (old_spans.size() >= new_spans.size()) {
    const SpanAlignment found = AlignSpanSequences(old_spans, new_spans, {first_cut, last_cut});
    return {found.length, found.text_start, found.pattern_start};
  }
  const SpanAlignment found = AlignSpanSequences(new_spans, old_spans, {last_cut, first_cut});
  return {found.length, found.pattern_start, found.text_start};
}

bool HaveWordInCommon(SpanView old_spans, SpanView new_spans,
                      const LanguageUtilsInterface& language_utils) {
  for (size_t i = 0; i < new_spans.size(); ++i) {
    const std::string& text = new_spans[i]->text();
    if (old_spans[i]->text() == text && !language_utils.IsSeparator(NthCodepointFromEnd(text, 0))) {
      return true;
    }
  }
  return false;
}

void CarryOverSpans(const InputContext& previous, const LanguageUtilsInterface& language_utils,
                    InputContext* context) {
  // Stands before the early return, so that ids go on counting even when the texts have nothing in
  // common.
  if (previous.has_segment_counter()) context->set_segment_counter(previous.segment_counter());
  // Candidates of either text may be on the strip still.
  context->set_last_candidate_id(previous.last_candidate_id());

  const SpanView old_spans = SpansBetween(previous, 0, previous.spans_size());
  const SpanView new_spans = SpansBetween(*context, 0, context->spans_size());
  const KnownSpans known = FindKnownSpans(old_spans, new_spans);
  // A blank, a mark or a part of a word alone may be any other one of the text.
  if (!HaveWordInCommon(old_spans.subspan(known.old_start, known.length),
                        new_spans.subspan(known.new_start, known.length), language_utils)) {
    return;
  }
  for (int i = 0; i < known.length; ++i) {
    const int old_index = known.old_start + i;
    const TextSpan& old_span = previous.spans(old_index);
    TextSpan* span = context->mutable_spans(known.new_start + i);
    if (old_span.text() != span->text()) continue;
    const bool was_composing = old_index >= previous.start_of_composing_span_index() &&
                               old_index < previous.end_of_composing_span_index();
    CarryOverSpan(old_span, was_composing, span, context);
  }
}

// Typing between two separators, or beside a Chinese or Japanese word, begins a span of its own; at
// the start of a word it goes on in that word.
void PlaceCursor(InputContext* context) {
  const int index = context->end_of_selection_span_index();
  const int character = context->end_of_selection_character_index();
  const TextSpan& span = context->spans(index);
  const int length = TextSpanCharLength(span);
  const bool is_word = !span.is_separator() || TextStartsWithEmoji(span.text());
  if (is_word && !ContainsChineseOrJapanese(span.text())) return;
  if (character == 0 && (is_word || index == 0)) {
    InsertCursorSpan(index, context);
    if (index == 0 && context->spans_size() >= 2) {
      // `Parse` looks for sentence starts from span 1 on, so the new first span has to take the
      // mark over from the one it pushed back.
      context->mutable_spans(0)->set_starts_sentence(context->spans(1).starts_sentence());
    }
  } else if (is_word) {
    if (character == length) InsertCursorSpan(index + 1, context);
  } else if (index + 1 < context->spans_size() && !span.text().empty() &&
             !context->spans(index + 1).is_separator()) {
    // Behind the blank of "a b" the cursor moves to character 0 of "b", which becomes the
    // composing span.
    if (character == length) ComposeSpan(index + 1, 0, context);
  } else {
    // At the end of "hi, " or between two marks there is no word to go on with, so typing gets an
    // empty span.
    InsertCursorSpan(index + 1, context);
  }
}

// Needs the sentence starts, and the cursor where `PlaceCursor` left it. Capitals for all
// characters hold anywhere; the other modes ask for one at character 0 of a span and nowhere else.
ShiftMode ParsedShiftMode(const InputContext& context, const ParseInputContextRequest& request,
                          KeyboardRuntimeParams::CapsMode caps_mode) {
  if (request.input_context().shift_mode() == SHIFT_MODE_ALL) return SHIFT_MODE_ALL;
  if (caps_mode == KeyboardRuntimeParams::CAPS_MODE_CHARACTERS) return SHIFT_MODE_ALL;
  if (context.start_of_selection_character_index() != 0) return SHIFT_MODE_OFF;
  const TextSpan& span = context.spans(context.start_of_selection_span_index());
  const bool capital =
      (caps_mode == KeyboardRuntimeParams::CAPS_MODE_WORDS && !span.is_separator()) ||
      (caps_mode == KeyboardRuntimeParams::CAPS_MODE_SENTENCES && span.starts_sentence());
  return capital ? SHIFT_MODE_NEXT : SHIFT_MODE_OFF;
}

// Runs after the carry-over, which may bring a mark from an earlier context. The mark goes if the
// language can decode the word, but at a cut edge it is left as it is.
void UpdateDecodability(const LanguageUtilsInterface& language_utils, InputContext* context) {
  for (TextSpan& span : *context->mutable_spans()) {
    const std::string& text = span.text();
    const bool is_word = !text.empty() && (!span.is_separator() || TextStartsWithEmoji(text));
    if (is_word && !language_utils.IsDecodable(text)) {
      span.set_not_decodable(true);
    } else if (!span.at_cut_edge()) {
      span.clear_not_decodable();
    }
  }
}

}  // namespace

// Both methods use the pointer without a check, so it must not be null and must outlive the
// parser.
InputContextParser::InputContextParser(const LanguageUtilsInterface* language_utils)
    : language_utils_(language_utils) {}

InputContext InputContextParser::Parse(KeyboardRuntimeParams::CapsMode caps_mode,
                                       const ParseInputContextRequest& request) const {
  InputContext context;
  context.set_revertible_span_index(-1);
  // Bad bytes in one of the texts give back a context without any span, so callers must check
  // before they read one.
  if (!IsStructurallyValidUtf8(request.text_before_selection()) ||
      !IsStructurallyValidUtf8(request.selected_text()) ||
      !IsStructurallyValidUtf8(request.text_after_selection())) {
    LOG(ERROR) << "Error: Input not structurally valid UTF-8.";
    return context;
  }
  AddTexts(request, *language_utils_, &context);
  if (context.spans().empty()) InsertCursorSpan(0, &context);
  MarkEdges(request, &context);
  if (language_utils_->FixPeriodsAndAbbreviations(&context)) {
    for (TextSpan& span : *context.mutable_spans()) {
      const bool is_word = !span.is_separator() && !span.text().empty();
      // The -1 lasts on words that the earlier context does not know; `CarryOverSpan` writes the
      // old id over the others.
      if (is_word && span.segment_id() == 0) span.set_segment_id(-1);
    }
  }
  if (!request.input_context().spans().empty()) {
    InputContext previous = request.input_context();
    // Segmented text has each word in one span, so an old "wor" and "ld" must be joined before
    // "world" can match.
    MergeAdjacentWordSpans(&previous);
    // A dictated number has several spans. Other words would only lose what is known of them.
    InputContext with_numbers = previous;
    if (language_utils_->FixPeriodsAndAbbreviations(&with_numbers)) {
      previous = std::move(with_numbers);
    }
    CarryOverSpans(previous, *language_utils_, &context);
  }
  if (!HasSelection(context)) PlaceCursor(&context);
  // Asked after the cursor has its span, so the answers line up with the final indexes. Span 0 is
  // left out below, as `MarkEdges` or `PlaceCursor` has settled it.
  const std::vector<bool> starts = language_utils_->FindSentenceStarts(context);
  for (int i = 1; i < context.spans_size(); ++i) {
    if (starts[i]) context.mutable_spans(i)->set_starts_sentence(true);
  }
  context.set_shift_mode(ParsedShiftMode(context, request, caps_mode));
  UpdateDecodability(*language_utils_, &context);
  return context;
}

bool InputContextParser::ParseFromPreviousContext(const InputContext& previous,
                                                  InputContext* context) const {
  // False says two things: without spans in `previous`, `context` is untouched; otherwise it has
  // already been replaced, and false is the answer of the last call alone.
  if (previous.spans().empty()) return false;
  *context = previous;
  ComposeSpan(context->spans_size() - 1, LengthOfLastSpan(*context), context);
  MergeAdjacentWordSpans(context);
  return language_utils_->FixPeriodsAndAbbreviations(context);
}

}  // namespace decoder
}  // namespace keyboard
