/*
 * Compares two states of an input context and works out what a client has to change in its text
 * field, keyboard, inline suggestion and strip. BuildClientDiff wraps both contexts in a
 * ShownText, which divides the text at the composing region or, where none is shown, at the
 * selection. AddTextChanges then narrows the text on either side in two steps, first by equal
 * spans and then by equal whole characters. The first different span and the number of unchanged
 * characters also place the corrected text and the dictation alternatives. Nothing is kept between
 * calls.
 */
#include "inputmethod/keyboard/decoder/inputcontext/client-diff.h"

#include <algorithm>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/strings/match.h"
#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr int kInlineSuggestionSpans = 3;

// One span that can't be decoded and has no candidates is enough to hide the whole region; a
// selection hides it too.
bool ShowsComposingRegion(const InputContext& context) {
  if (HasSelection(context) || context.composing_hidden()) return false;
  const SpanView spans = ComposingSpans(context);
  return std::none_of(spans.begin(), spans.end(), [](const TextSpan* span) {
    return span->not_decodable() && span->candidates().empty();
  });
}

// The end of the selection names a span and a character in it, so the selected text lands in
// neither part. With "so", " ", "it" and the last span composed, a cursor at character 1 of "it"
// gives "i" and "t". Indexes that don't fit the spans give two empty texts.
ComposingText SplitComposingText(const InputContext& context) {
  const int start = context.start_of_selection_span_index();
  const int end = context.end_of_selection_span_index();
  if (start < 0 || end < start || end >= context.spans_size()) return {};
  const std::string_view first =
      FirstCharacters(context.spans(start).text(), context.start_of_selection_character_index());
  const std::string_view last =
      TextFromCharacter(context.spans(end).text(), context.end_of_selection_character_index());
  return {
      absl::StrCat(JoinTexts(SpansBetween(context, context.start_of_composing_span_index(), start)),
                   Sv(first)),
      absl::StrCat(Sv(last), JoinTexts(SpansBetween(context, end + 1,
                                                    context.end_of_composing_span_index())))};
}

// A context as the client shows it.
struct ShownText {
  explicit ShownText(const InputContext& context)
      : context(context),
        has_composing(ShowsComposingRegion(context)),
        around_cursor(SplitComposingText(context)),
        composing(has_composing ? around_cursor : ComposingText()) {}

  // The text before the composing region or the selection, from a span on.
  std::string TextBefore(int first) const {
    std::string text =
        JoinTexts(SpansBetween(context, first, context.start_of_composing_span_index()));
    // With no region shown, the composed text up to the selection is ordinary text for the client
    // and has to take part in the comparison.
    if (!has_composing) text += around_cursor.before_cursor;
    return text;
  }

  // The text after it, up to a span.
  std::string TextAfter(int end) const {
    const std::string text =
        JoinTexts(SpansBetween(context, context.end_of_composing_span_index(), end));
    return has_composing ? text : around_cursor.after_cursor + text;
  }

  // Only a reference: the context must outlive this object.
  const InputContext& context;
  const bool has_composing;
  const ComposingText around_cursor;
  // Members are initialised in the order of declaration, and this one is made from has_composing
  // and around_cursor, so it has to stay below them.
  const ComposingText composing;
};

int FirstDifferentSpan(const InputContext& before, const InputContext& after) {
  // The search stops where either composing region starts, because composed text is compared on
  // its own.
  const int end =
      std::min({before.start_of_composing_span_index(), after.start_of_composing_span_index(),
                before.spans_size(), after.spans_size()});
  int i = 0;
  while (i < end && before.spans(i).text() == after.spans(i).text()) ++i;
  return std::max(i, 0);
}

// How many spans at the end of both have the same texts.
int EqualSpansAtEnd(const InputContext& before, const InputContext& after) {
  // This is negative when a composing region ends behind the last span; the loop then doesn't run
  // and the count is 0.
  const int max = std::min(before.spans_size() - before.end_of_composing_span_index(),
                           after.spans_size() - after.end_of_composing_span_index());
  int count = 0;
  while (count < max && before.spans(before.spans_size() - 1 - count).text() ==
                            after.spans(after.spans_size() - 1 - count).text()) {
    ++count;
  }
  return count;
}

// The end of the text doesn't count as a cut.
bool CutsCharacter(std::string_view text, size_t at) {
  return at < text.size() && IsUtf8Continuation(text[at]);
}

// Removes the whole characters with which both texts start, and returns them.
std::string CutCommonPrefix(std::string* a, std::string* b) {
  // Bytes are compared first, then the length goes back to the start of a character. "é" (C3 A9)
  // and "è" (C3 A8) share one byte, but a cut there would split both, so the length drops to 0.
  size_t length =
      std::mismatch(a->begin(), a->begin() + std::min(a->size(), b->size()), b->begin()).first -
      a->begin();
  while (length > 0 && (CutsCharacter(*a, length) || CutsCharacter(*b, length))) --length;
  // The loop leaves a cut standing only at length 0, which means that a text begins in the middle
  // of a character.
  if (CutsCharacter(*a, length) || CutsCharacter(*b, length)) {
    LOG(ERROR) << "Incoming strings are structurally invalid.";
  }
  std::string prefix = a->substr(0, length);
  a->erase(0, length);
  b->erase(0, length);
  return prefix;
}

void CutCommonSuffix(std::string* a, std::string* b) {
  // Looking at one text is enough here: the common bytes are the same in both, so a character
  // starts at the same place. "é" (C3 A9) and "©" (C2 A9) share their last byte, which continues a
  // character, and nothing is cut.
  size_t length =
      std::mismatch(a->rbegin(), a->rbegin() + std::min(a->size(), b->size()), b->rbegin()).first -
      a->rbegin();
  while (length > 0 && CutsCharacter(*a, a->size() - length)) --length;
  a->resize(a->size() - length);
  b->resize(b->size() - length);
}

// The text up to the last word that was corrected by this change.
std::string ChangedAutocorrectionText(const InputContext& before, const InputContext& after,
                                      int first) {
  // Goes backwards, so the first hit is the last corrected word, and the text returned includes
  // the unchanged spans between `first` and it. A correction that stood at the same index with the
  // same text before is not new.
  for (int i = after.start_of_composing_span_index() - 1; i >= first; --i) {
    const TextSpan& span = after.spans(i);
    if (span.source() == TextSpan::AUTO_CORRECTION &&
        (i >= before.spans_size() || before.spans(i).text() != span.text())) {
      return JoinTexts(SpansBetween(after, first, i + 1));
    }
  }
  return "";
}

// The alternatives of dictated spans, counted from the first changed character.
void AddTextViewCandidates(const InputContext& after, int first, int unchanged_length,
                           ClientDiff* diff) {
  // Starts below zero by the characters the client already has. With 2 unchanged characters, an
  // alternative at 0 of the first span comes to -2 and is skipped, while one at 3 is moved to 1.
  int offset = -unchanged_length;
  for (const TextSpan* span : SpansBetween(after, first, after.start_of_composing_span_index())) {
    for (const TextViewCandidate& candidate : span->text_view_candidates()) {
      if (candidate.start() + offset < 0) continue;
      TextViewCandidate* added = diff->mutable_text_view_suggestion_diff()->add_candidates();
      *added = candidate;
      added->set_start(candidate.start() + offset);
    }
    offset += TextSpanCharLength(*span);
  }
}

// The typed text went into the text field as it was, and no model knows it.
bool CommitsNewWord(const InputContext& before, const InputContext& after) {
  const int old_start = before.start_of_composing_span_index();
  const int new_start = after.start_of_composing_span_index();
  // The region must have moved on past its old start, so that the span there now stands before it.
  // These checks also keep the indexes used below within the spans.
  if (new_start <= old_start || old_start >= before.spans_size() ||
      new_start > after.spans_size()) {
    return false;
  }
  const TextSpan& span = before.spans(old_start);
  if (!span.has_typed_text_candidate() && span.candidates().empty()) return false;
  if (after.spans(new_start - 1).source() == TextSpan::SUGGESTION) return false;
  // The typed text candidate goes before the first of the list; either one must match the text
  // that now stands at the old start.
  const DecodedCandidate& chosen =
      span.has_typed_text_candidate() ? span.typed_text_candidate() : span.candidates(0);
  return chosen.text() == after.spans(old_start).text() &&
         chosen.kind() == DecodedCandidate::KIND_TYPED_TEXT && chosen.is_new_word();
}

void AddTextChanges(const ShownText& before, const ShownText& after, ClientDiff* diff) {
  const int first = FirstDifferentSpan(before.context, after.context);
  std::string old_before = before.TextBefore(first);
  std::string new_before = after.TextBefore(first);
  // The cut leaves in old_before what the client has to take away and in new_before what it has to
  // put there. The length is counted in characters, as the offsets of the alternatives are.
  const int unchanged_length = Utf8LengthInChars(CutCommonPrefix(&old_before, &new_before));
  AddTextViewCandidates(after.context, first, unchanged_length, diff);

  const int at_end = EqualSpansAtEnd(before.context, after.context);
  // Spans that are equal at the end are left out before the texts are joined; the suffix cut then
  // handles the spans that differ in part.
  std::string old_after = before.TextAfter(before.context.spans_size() - at_end);
  std::string new_after = after.TextAfter(after.context.spans_size() - at_end);
  CutCommonSuffix(&old_after, &new_after);

  const std::string selected = GetSelectedText(after.context);
  // The composed texts are compared on each side of the cursor, so a cursor that moves within the
  // same word still gives a diff.
  if (HasSelection(before.context) == HasSelection(after.context) &&
      GetSelectedText(before.context) == selected &&
      before.composing.before_cursor == after.composing.before_cursor &&
      before.composing.after_cursor == after.composing.after_cursor && old_before.empty() &&
      new_before.empty() && old_after.empty() && new_after.empty()) {
    return;
  }
  TextFieldDiff* changes = diff->mutable_text_field_diff();
  changes->set_replaced_text_before(std::move(old_before));
  changes->set_replaced_text_after(std::move(old_after));
  changes->set_new_text_before(std::move(new_before));
  changes->set_autocorrected_text(ChangedAutocorrectionText(before.context, after.context, first));
  changes->set_new_text_after(std::move(new_after));
  changes->set_composing_text_before_cursor(after.composing.before_cursor);
  changes->set_composing_text_after_cursor(after.composing.after_cursor);
  changes->set_selected_text(selected);
  changes->set_committed_new_word(CommitsNewWord(before.context, after.context));
}

void AddKeyboardChanges(const InputContext& before, const InputContext& after, ClientDiff* diff) {
  if (!after.dynamic_key_mappings().empty()) {
    *diff->mutable_keyboard_diff()->mutable_dynamic_key_mappings() = after.dynamic_key_mappings();
  }
  // New key mappings take the shift mode along even when it is the same as before.
  if (diff->has_keyboard_diff() || before.shift_mode() != after.shift_mode()) {
    diff->mutable_keyboard_diff()->set_shift_mode(after.shift_mode());
  }
}

// Inline phrases go to the client through AddInlineSuggestion; the strip takes them only when they
// are autocorrections.
bool IsForStrip(const DecodedCandidate& candidate) {
  return !candidate.hide_from_strip() &&
         (candidate.kind() != DecodedCandidate::KIND_INLINE_PHRASE ||
          candidate.is_autocorrection());
}

// Several words that go on from what is typed, shown behind the cursor.
void AddInlineSuggestion(const InputContext& after, ClientDiff* diff) {
  if (!IsCursorAtEndOfContext(after) || after.end_of_composing_span_index() > after.spans_size()) {
    return;
  }
  const int composing_start = after.start_of_composing_span_index();
  const int first = std::max(composing_start - kInlineSuggestionSpans, 0);
  // Goes back to the nearest span with candidates, at most three spans before the region, since a
  // phrase may have been offered before the next word was begun.
  int index = LastComposingSpanIndex(after);
  while (index >= first && after.spans(index).candidates().empty()) --index;
  if (index < first) return;
  const std::string typed =
      JoinTexts(SpansBetween(after, index, composing_start)) + GetComposingText(after);
  // A later match overwrites an earlier one, so the last phrase that fits is the one sent.
  for (const DecodedCandidate& candidate : after.spans(index).candidates()) {
    if (candidate.kind() != DecodedCandidate::KIND_INLINE_PHRASE ||
        !absl::StartsWith(candidate.text(), typed)) {
      continue;
    }
    InlineSuggestionDiff* suggestion = diff->mutable_inline_suggestion_diff();
    *suggestion->mutable_candidate() = candidate;
    suggestion->set_completion_suffix(candidate.text().substr(typed.size()));
  }
}

}  // namespace

ClientDiff BuildClientDiff(const InputContext& before, const InputContext& after) {
  const ShownText old_text(before);
  const ShownText new_text(after);
  ClientDiff diff;
  AddTextChanges(old_text, new_text, &diff);
  // Set even where the text field has no diff.
  if (old_text.has_composing) {
    diff.set_old_composing_text_before_cursor(old_text.composing.before_cursor);
    diff.set_old_composing_text_after_cursor(old_text.composing.after_cursor);
  }
  AddKeyboardChanges(before, after, &diff);
  AddInlineSuggestion(after, &diff);
  return diff;
}

SuggestionDiff BuildSuggestionDiff(const InputContext& before, const InputContext& after,
                                   DecoderOperation operation) {
  SuggestionDiff suggestions;
  // Set before the early return, so the client learns the mode even when there are no candidates
  // to show.
  suggestions.set_suggestion_mode(after.suggestion_mode());
  const int last = LastComposingSpanIndex(after);
  if (!ShowsComposingRegion(after) || last < 0 || last >= after.spans_size()) return suggestions;

  std::vector<int> shown;
  if (operation == GetMoreSuggestions) {
    suggestions.set_more_suggestions(true);
    // What was shown is recognised by candidate id, in the span with the same index; if the old
    // state has no such span, every candidate fit for the strip counts as new.
    if (last < before.spans_size()) {
      for (const DecodedCandidate& candidate : before.spans(last).candidates()) {
        shown.push_back(candidate.candidate_id());
      }
    }
  }
  for (const DecodedCandidate& candidate : after.spans(last).candidates()) {
    if (IsForStrip(candidate) &&
        std::find(shown.begin(), shown.end(), candidate.candidate_id()) == shown.end()) {
      *suggestions.add_candidates() = candidate;
    }
  }
  return suggestions;
}

ComposingText GetComposingTextAroundCursor(const InputContext& context) {
  return ShowsComposingRegion(context) ? SplitComposingText(context) : ComposingText();
}

}  // namespace decoder
}  // namespace keyboard
