/*
 * Builds strings from the spans of an InputContext: the text before, in and after the selection,
 * the composing text, a form with sentence markers and a dump for logs. Character indices count
 * characters while strings are cut by bytes, so cuts go through CharacterOffset. FirstCharacters
 * and TextFromCharacter return views into their argument, which must outlive them, whereas the
 * functions that join spans return new strings.
 */
#include <algorithm>
#include <iterator>
#include <string>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/stringprintf.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Turns a count of characters into a byte offset by stepping over each UTF-8 sequence: 2
// characters of "aéb" give 1 + 2 = 3. A count of 0 or less gives 0, and one beyond the text gives
// its size.
size_t CharacterOffset(std::string_view text, int character) {
  size_t offset = 0;
  for (; character > 0 && offset < text.size(); --character) {
    offset += Utf8CharLength(text[offset]);
  }
  // A sequence cut short at the end of the text can push the offset past it, and substr throws for
  // a start beyond the size.
  return std::min(offset, text.size());
}

// A word ends the way back from the cursor once something was found on it.
bool IsWordStop(const TextSpan& span, int found) {
  return found >= 1 && !span.is_separator() && !TextSpanIsAllWhitespace(span);
}

// An empty result needs no space, so nothing is put before the first piece.
bool NeedsSpace(std::string_view text) { return !text.empty() && text.back() != ' '; }

bool LastComposingSpanIsGesture(const InputContext& context) {
  const SpanView spans = ComposingSpans(context);
  return !spans.empty() && spans.back()->source() == TextSpan::GESTURE;
}

}  // namespace

std::string_view FirstCharacters(std::string_view text, int count) {
  return text.substr(0, CharacterOffset(text, count));
}

std::string_view TextFromCharacter(std::string_view text, int character) {
  return text.substr(CharacterOffset(text, character));
}

std::string JoinTexts(SpanView spans, std::string_view separator) {
  std::string result;
  for (size_t i = 0; i < spans.size(); ++i) {
    if (i > 0) result += separator;
    result += spans[i]->text();
  }
  return result;
}

// Returns the text from the cursor back to the beginning of the nearest word span, with any
// separators between. With "hello", " " and the cursor behind the space, the result is "hello ".
// With a selection it returns the selected text instead.
std::string GetTextPrecedingCursor(const InputContext& context) {
  if (HasSelection(context)) {
    const std::string selected = GetSelectedText(context);
    LOG(WARNING) << "GetNumCodepointsInNonemptySpanPrecedingCursor was called on a non-empty "
                 << "selection: " << Utf8LengthInChars(selected)
                 << ". Return selection preceding cursor";
    return selected;
  }
  const int cursor_span = context.end_of_selection_span_index();
  if (cursor_span < 0 || cursor_span >= context.spans_size()) return "";
  const TextSpan& span = context.spans(cursor_span);
  int count = context.end_of_selection_character_index();
  std::string result(FirstCharacters(span.text(), count));
  // With the cursor at character 0 count is 0, so even a word span does not stop here and the
  // search goes on to the spans before it.
  if (IsWordStop(span, count)) {
    VLOG(2) << "Return midword string preceding cursor: ~" << result
            << "~; num_codepoints_in_string = " << count;
    return result;
  }
  for (int i = cursor_span - 1; i >= 0; --i) {
    // Spans are visited backward, so each text goes in front of what was collected.
    result.insert(0, context.spans(i).text());
    count += TextSpanCharLength(context.spans(i));
    if (IsWordStop(context.spans(i), count)) {
      VLOG(2) << "Returning string: ~" << result << "~; num_codepoints_in_string = " << count;
      break;
    }
  }
  return result;
}

// Returns the span itself, not a copy, or null if there is no span with more than whitespace.
const TextSpan* GetLastWordSpanBeforeCursor(const InputContext& context) {
  const SpanView spans = GetTextSpanTextsBeforeCursor(context);
  const auto word = std::find_if(spans.rbegin(), spans.rend(), [](const TextSpan* span) {
    return !span->text().empty() && !TextSpanIsAllWhitespace(*span);
  });
  return word == spans.rend() ? nullptr : *word;
}

std::string GetSelectedText(const InputContext& context) {
  if (!HasSelection(context)) return "";
  const int start = context.start_of_selection_span_index();
  const int end = context.end_of_selection_span_index();
  std::string result;
  for (int i = std::max(start, 0); i <= std::min(end, context.spans_size() - 1); ++i) {
    std::string_view text = context.spans(i).text();
    // The end is cut before the start because both indices count from the beginning of the span.
    // For 2 to 4 in "abcdef" this gives "abcd" and then "cd"; cutting the start first would shift
    // the end.
    if (i == end) text = FirstCharacters(text, context.end_of_selection_character_index());
    if (i == start) text = TextFromCharacter(text, context.start_of_selection_character_index());
    result += text;
  }
  return result;
}

// Starts from the end of the selection, so selected text is not part of the result.
std::string GetTextAfterCursor(const InputContext& context) {
  const int end = context.end_of_selection_span_index();
  if (end < 0 || end >= context.spans_size()) return "";
  return absl::StrCat(
      Sv(TextFromCharacter(context.spans(end).text(), context.end_of_selection_character_index())),
      JoinTexts(SpansBetween(context, end + 1, context.spans_size())));
}

std::string GetComposingText(const InputContext& context) {
  return JoinTexts(ComposingSpans(context));
}

std::string JoinComposingTexts(const InputContext& context, std::string_view separator) {
  const SpanView spans = ComposingSpans(context);
  // A final gesture span without text makes the whole result empty, even if earlier composing
  // spans have text.
  if (LastComposingSpanIsGesture(context) && spans.back()->text().empty()) return "";
  return JoinTexts(spans, separator);
}

std::string GetComposingLiteral(const InputContext& context) {
  const SpanView spans = ComposingSpans(context);
  if (LastComposingSpanIsGesture(context) && spans.back()->transliteration().empty()) return "";
  std::string result;
  for (const TextSpan* span : spans) {
    // Separators contribute their text, the other spans their transliteration.
    result += span->is_separator() ? span->text() : span->transliteration();
  }
  return result;
}

std::string GetTextWithSentenceMarkers(const InputContext& context, int end) {
  std::string result;
  for (const TextSpan* span : SpansBetween(context, 0, end)) {
    // An empty span that starts a sentence is kept, since its marker must still be written.
    if (span->text().empty() && !span->is_separator() && !span->starts_sentence()) continue;
    if (NeedsSpace(result)) result += ' ';
    if (span->starts_sentence()) {
      result += lm::kSentenceStartText;
      if (span->has_text()) result += ' ';
    }
    result += span->text();
  }
  // The span at end lies outside the range, but the sentence it starts begins right there, so its
  // marker is added without its text.
  if (end >= 0 && end < context.spans_size() && context.spans(end).starts_sentence()) {
    if (NeedsSpace(result)) result += ' ';
    result += lm::kSentenceStartText;
  }
  return result;
}

std::string InputContextDebugString(const InputContext& context) {
  std::string result = StringPrintf(
      "InputContext: composing_span_index=(%d, %d], selection_character_index=(%d, %d], size=%d. ",
      context.start_of_composing_span_index(), context.end_of_composing_span_index(),
      context.start_of_selection_character_index(), context.end_of_selection_character_index(),
      context.spans_size());
  for (const TextSpan& span : context.spans()) {
    absl::StrAppend(&result, Sv(SpanSourceName(span.source())), ", ");
  }
  result += "InputContext text: |";
  // The bars show where spans meet, so an empty span appears as two bars in a row. The order
  // matches the source names listed before.
  for (const TextSpan& span : context.spans()) absl::StrAppend(&result, span.text(), "|");
  return result;
}

// The source value is the index into the table, so the order of the names must follow the enum
// numbers: 3 gives "SUGGESTION". Negative values and those from 17 up get the fallback text.
std::string_view SpanSourceName(int source) {
  static constexpr std::string_view kNames[] = {
      "UNKNOWN",
      "TAP",
      "GESTURE",
      "SUGGESTION",
      "PREDICTION",
      "AUTO_CORRECTION",
      "AUTO_GENERATED",
      "USER_EDIT",
      "REVERT",
      "DOUBLE_SPACE_TO_PERIOD",
      "PUNCTUATION_SUGGESTION",
      "DEPRECATED_EMOJI_SUGGESTION",
      "COMBINATION_RULE",
      "RECAPITALIZATION",
      "VOICE_IME",
      "PARTIAL_SELECTION",
      "AUTOSPACE_AFTER_PUNCTUATION",
  };
  const bool known = source >= 0 && source < static_cast<int>(std::size(kNames));
  return known ? kNames[source] : "(bad source)";
}

}  // namespace decoder
}  // namespace keyboard
