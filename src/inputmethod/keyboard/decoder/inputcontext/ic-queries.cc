/*
 * Answers questions about an InputContext without changing it: where the cursor or selection lies,
 * what the composing range holds, what stands before a given span, which codepoints precede the
 * cursor. A position is a span index plus a character index within that span, and a cursor is a
 * selection whose two ends are equal. The composing range is half-open: its end index is one past
 * its last span. Range functions go through SpansBetween, which clamps its bounds. Returned span
 * pointers lead into the context itself, so they hold only while its spans stay unchanged.
 */
#include <unicode/uchar.h>

#include <algorithm>
#include <vector>

#include "absl/strings/match.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Caps how many codepoints NumCodepointsInLastCharacter reads back, and so the largest count it
// can return.
constexpr int kMaxCodepointsInCharacter = 8;
// FindRecentSpanLanguage looks at no more than this many spans before its index: for index 20,
// spans 19 down to 5.
constexpr int kLanguageSearchSpans = 15;

bool HasSpan(const InputContext& context, int index) {
  return index >= 0 && index < context.spans_size();
}

// The end of one span and the start of the next are different positions here, so a cursor between
// two spans belongs only to the one whose index is stored.
bool HasCursorIn(const InputContext& context, int index) {
  return HasSpan(context, index) && !HasSelection(context) &&
         context.end_of_selection_span_index() == index;
}

// Gives 0 where there is no span, so a test for a position strictly inside the span fails there.
int SpanLength(const InputContext& context, int index) {
  return HasSpan(context, index) ? TextSpanCharLength(context.spans(index)) : 0;
}

const TextSpan* LastComposingSpan(const InputContext& context) {
  const int last = LastComposingSpanIndex(context);
  return HasSpan(context, last) ? &context.spans(last) : nullptr;
}

// Those before the start of the selection, nearest first.
std::vector<int32_t> CodepointsBackFromCursor(const InputContext& context, int max_count) {
  // With spans "ab" and "cd" and the start at character 1 of the second, the result is c, b, a.
  // Fewer than max_count come back if the context begins earlier.
  std::vector<int32_t> result;
  int end = context.start_of_selection_character_index();
  const int first = std::min(context.start_of_selection_span_index(), context.spans_size() - 1);
  for (int i = first; i >= 0; --i) {
    const std::vector<int32_t> codepoints = TextSpanCodepoints(context.spans(i));
    const int size = static_cast<int>(codepoints.size());
    // Only the span with the selection start is cut at its character index; earlier spans are read
    // whole. The min keeps an index beyond the text from reading past the codepoints.
    for (int k = i == first ? std::min(end, size) : size; k > 0; --k) {
      result.push_back(codepoints[k - 1]);
      // The size is tested after a codepoint is added, so max_count must be at least 1 for the
      // limit to work.
      if (static_cast<int>(result.size()) == max_count) return result;
    }
  }
  return result;
}

// Whether a joiner between them makes the two one character. Emoji join signs, too, and many
// scripts use joiners in words, also at the end of one.
bool AreJoined(int32_t before, int32_t after) {
  return IsStandaloneEmoji(before) || IsEmojiModifier(before) || u_isalpha(after);
}

}  // namespace

// Selection and cursor

bool HasSelection(const InputContext& context) {
  // Compares positions, not text: from the end of span 0 to the start of span 1 counts as a
  // selection though no character lies between.
  return context.start_of_selection_span_index() != context.end_of_selection_span_index() ||
         context.start_of_selection_character_index() != context.end_of_selection_character_index();
}

// An empty context fails, because the end index must be below a size of 0. The checks run in
// order, so the length is compared only once the end span is known to exist.
bool IsValidFor(const InputContext& context) {
  const int start = context.start_of_selection_span_index();
  const int end = context.end_of_selection_span_index();
  return start >= 0 && start <= end && end < context.spans_size() &&
         context.end_of_selection_character_index() <= SpanLength(context, end);
}

// Both edges are excluded: in a span of length 3 only 1 and 2 are inside.
bool IsSelectionStartInsideSpan(const InputContext& context) {
  const int character = context.start_of_selection_character_index();
  return IsValidFor(context) && character > 0 &&
         character < SpanLength(context, context.start_of_selection_span_index());
}

bool IsSelectionEndInsideSpan(const InputContext& context) {
  const int character = context.end_of_selection_character_index();
  return IsValidFor(context) && character > 0 &&
         character < SpanLength(context, context.end_of_selection_span_index());
}

// An empty span with the cursor at 0 passes, since 0 is also its length.
bool IsCursorAtEndOfSpan(const InputContext& context, int index) {
  return HasCursorIn(context, index) &&
         context.end_of_selection_character_index() == SpanLength(context, index);
}

bool IsCursorInsideSpan(const InputContext& context, int index) {
  const int character = context.end_of_selection_character_index();
  return HasCursorIn(context, index) && character >= 1 && character < SpanLength(context, index);
}

// Empty spans are excluded because their position 0 is their end as well, which
// IsCursorAtEndOfSpan already reports.
bool IsCursorAtStartOfNonEmptySpan(const InputContext& context, int index) {
  return HasCursorIn(context, index) && context.end_of_selection_character_index() == 0 &&
         !context.spans(index).text().empty();
}

// Works from the start of the selection and, unlike IsCursorAtEndOfSpan, does not require the
// selection to be empty.
bool IsCursorAtEndOfTypedSpan(const InputContext& context) {
  const int index = context.start_of_selection_span_index();
  return HasSpan(context, index) &&
         TextSpanHasCharLength(context.spans(index), context.start_of_selection_character_index());
}

// Both ends must sit behind the last character of the last span, so a selection reaching the end
// does not qualify. A context with no spans has its cursor at the end by definition.
bool IsCursorAtEndOfContext(const InputContext& context) {
  if (context.spans().empty()) return true;
  const int last = context.spans_size() - 1;
  const int length = SpanLength(context, last);
  return context.start_of_selection_span_index() == last &&
         context.end_of_selection_span_index() == last &&
         context.start_of_selection_character_index() == length &&
         context.end_of_selection_character_index() == length;
}

bool IsEmptyCursorSpanAlone(const InputContext& context) {
  return context.spans_size() == 1 && context.spans(0).text().empty() &&
         context.spans(0).source() == TextSpan::AUTO_GENERATED;
}

// Needs some composing text, so an empty composing range or one of only empty spans gives false. A
// single USER_EDIT span in the range is enough to rule it out.
bool IsTypingAtEndOfContext(const InputContext& context) {
  const SpanView spans = ComposingSpans(context);
  return std::any_of(spans.begin(), spans.end(),
                     [](const TextSpan* span) { return !span->text().empty(); }) &&
         std::none_of(spans.begin(), spans.end(),
                      [](const TextSpan* span) { return span->source() == TextSpan::USER_EDIT; }) &&
         IsCursorAtEndOfContext(context);
}

// Spans

bool IsEmptyComposingSpan(const InputContext& context, int index) {
  return HasSpan(context, index) && context.spans(index).text().empty() &&
         !context.spans(index).is_separator() && context.start_of_composing_span_index() == index &&
         context.end_of_composing_span_index() == index + 1;
}

// Looks at the neighbors, not at the span at index. An index equal to spans_size is allowed and
// stands for a place behind the last span, where only the left neighbor counts.
bool IsNextToNonSeparator(const InputContext& context, int index) {
  if (index < 0 || index > context.spans_size()) return false;
  return (index > 0 && !context.spans(index - 1).is_separator()) ||
         (index + 1 < context.spans_size() && !context.spans(index + 1).is_separator());
}

// A start of at least 1 means that some span must precede the partial selection.
bool IsComposingPartialSelection(const InputContext& context) {
  const int start = context.start_of_composing_span_index();
  return start >= 1 && context.end_of_composing_span_index() == start + 1 &&
         HasSpan(context, start) && !context.spans(start).text().empty() &&
         context.spans(start).source() == TextSpan::PARTIAL_SELECTION;
}

bool IsLastComposingSpanGestureWithOriginal(const InputContext& context) {
  const TextSpan* last = LastComposingSpan(context);
  return last != nullptr && TextSpanIsGestureWithOriginal(*last);
}

// Tells whether quotations are balanced up to the end of the composing range; text after it is not
// counted. Three marks give false and none gives true. With a selection nothing is counted and the
// answer is true.
bool HasEvenNumberOfQuotations(const InputContext& context, int32_t quotation_mark) {
  if (HasSelection(context)) return true;
  std::string mark;
  AppendUtf8(quotation_mark, &mark);
  int count = 0;
  for (const TextSpan* span : SpansBetween(context, 0, context.end_of_composing_span_index())) {
    const std::string& text = span->text();
    // Going on one byte after a match is enough even for a mark of several bytes, since in UTF-8 a
    // match cannot begin in the middle of a character.
    for (size_t at = text.find(mark); at != text.npos; at = text.find(mark, at + 1)) ++count;
  }
  VLOG(3) << "number_of_quotations_of_type_tapped_code: " << count;
  return count % 2 == 0;
}

// The end is exclusive, so an end of 3 gives 2. An end of 0 gives -1, which HasSpan rejects.
int LastComposingSpanIndex(const InputContext& context) {
  return context.end_of_composing_span_index() - 1;
}

// Searches from the end of the composing range, so the last span with candidates wins. An end
// beyond the list is refused first, because the loop reads spans without checking each index.
std::optional<int> LastComposingSpanWithCandidates(const InputContext& context) {
  if (context.end_of_composing_span_index() > context.spans_size()) return std::nullopt;
  const int start = std::max(context.start_of_composing_span_index(), 0);
  for (int i = LastComposingSpanIndex(context); i >= start; --i) {
    if (!context.spans(i).candidates().empty()) return i;
  }
  return std::nullopt;
}

// Returns the nearest span before index that has text and is no separator, or -1. If the span at
// index starts a sentence, nothing before it is considered. An index past the list is cut to its
// size, so the search then begins at the last span.
int FindPreviousCommittedSpan(const InputContext& context, int index) {
  if (HasSpan(context, index) && context.spans(index).starts_sentence()) return -1;
  for (int i = std::min(index, context.spans_size()) - 1; i >= 0; --i) {
    const TextSpan& span = context.spans(i);
    if (!span.is_separator() && !span.text().empty()) return i;
  }
  return -1;
}

int FindRecentSpanLanguage(const InputContext& context, int index) {
  for (int i = index - 1; i >= std::max(index - kLanguageSearchSpans, 0); --i) {
    if (!HasSpan(context, i)) continue;
    const TextSpan& span = context.spans(i);
    // The locale is tested before the sentence start, so the first span of a sentence can still
    // supply its language. A result of 0 means that none was found.
    if (span.locale_id() > 0) return span.locale_id();
    if (span.starts_sentence()) return 0;
  }
  return 0;
}

// Counts from 0 at either end: in a list of 4, index 1 from the end is span 2.
const TextSpan* GetSpanFromEnd(const InputContext& context, int index, bool from_end) {
  if (from_end) index = context.spans_size() - 1 - index;
  return HasSpan(context, index) ? &context.spans(index) : nullptr;
}

const TextSpan* GetDeletedSpanBefore(const InputContext& context, int index) {
  if (!HasSpan(context, index - 1)) return nullptr;
  const TextSpan& span = context.spans(index - 1);
  return span.is_separator() && span.has_deleted_span() ? &span.deleted_span() : nullptr;
}

bool IsSpaceUnwantedBefore(const InputContext& context, int index) {
  if (!HasSpan(context, index - 1)) return false;
  const TextSpan& span = context.spans(index - 1);
  // Where no deleted span is set, protobuf returns a default message with empty text, and the next
  // check answers false.
  const TextSpan& deleted = span.deleted_span();
  // What has a lower id stood in the place of the span itself.
  if (deleted.text().empty() || deleted.segment_id() < span.segment_id()) return false;
  // Pending dictated text has no id yet, and what was deleted stood there before it.
  if (span.segment_id() == 0) return false;
  // With id 5 on the span and 6 on what was deleted, a deleted " " or a deleted word gives true,
  // but another separator such as "," gives false.
  return deleted.text() == " " || !deleted.is_separator();
}

// Expects the title, the period and the space as three separate spans: "Dr", "." and " " make
// index 3 true, in upper or lower case. Index must not exceed spans_size, as only the first of the
// three is checked to exist.
bool IsBehindTitle(const InputContext& context, int index) {
  constexpr std::string_view kTitles[] = {"Dr", "Mr", "Mrs", "Ms", "Prof", "St"};
  if (!HasSpan(context, index - 3) || context.spans(index - 1).text() != " " ||
      context.spans(index - 2).text() != ".") {
    return false;
  }
  const std::string& word = context.spans(index - 3).text();
  return std::any_of(std::begin(kTitles), std::end(kTitles), [&word](std::string_view title) {
    return absl::EqualsIgnoreCase(word, Sv(title));
  });
}

// Characters

int NumCodepointsInSpans(const InputContext& context, int start, int end) {
  int count = 0;
  for (const TextSpan* span : SpansBetween(context, start, end)) count += TextSpanCharLength(*span);
  return count;
}

// Adds the whole spans before the selection start to the index inside its span: lengths 5 and 1,
// then character 2 of the third span, give 8.
int NumCodepointsBeforeCursor(const InputContext& context) {
  return NumCodepointsInSpans(context, 0, context.start_of_selection_span_index()) +
         context.start_of_selection_character_index();
}

int NumCodepointsInLastCharacter(const InputContext& context) {
  if (IsCursorAtEndOfTypedSpan(context)) return 1;
  const std::vector<int32_t> back = CodepointsBackFromCursor(context, kMaxCodepointsInCharacter);
  const int size = static_cast<int>(back.size());
  if (size < 2) return size;
  int count = 1;
  // back runs from the cursor toward the start of the text, and count is how many of its entries
  // belong to the character so far. Each step keeps count at or below size.
  while (count < size) {
    // A mark or tag cannot stand alone, so the codepoint before it is taken too: "e" with a
    // combining acute gives 2.
    if (IsCombiningOrVariationMark(back[count - 1]) || IsTagCharacter(back[count - 1])) {
      ++count;
    } else if (count < size - 1 && IsZeroWidthJoiner(back[count]) &&
               AreJoined(back[count + 1], back[count - 1])) {
      // Takes the joiner and the codepoint beyond it. Woman, joiner, laptop is read back as
      // laptop, joiner, woman, and count goes from 1 to 3. The test against size - 1 keeps
      // back[count + 1] in range.
      count += 2;
    } else {
      break;
    }
  }
  // Two regional indicators form one flag. The loop leaves count at 1 for them, and this makes it
  // 2.
  const bool flag =
      count < size && IsRegionalIndicator(back[count - 1]) && IsRegionalIndicator(back[count]);
  return flag ? count + 1 : count;
}

std::optional<int32_t> GetCodepointBeforeCursor(const InputContext& context, int n) {
  if (HasSelection(context) || n < 0) return std::nullopt;
  const SpanView spans = GetTextSpanTextsBeforeCursor(context);
  int seen = 0;
  for (auto span = spans.rbegin(); span != spans.rend(); ++span) {
    const std::vector<int32_t> codepoints = TextSpanCodepoints(**span);
    seen += static_cast<int>(codepoints.size());
    if (seen > n) {
      // Counts n from the end of the last span in the view, 0 being its last codepoint. With spans
      // of 3 and 2 codepoints and n = 3, seen reaches 5 in the first span and the index is 5 - 3 -
      // 1 = 1.
      const int index = seen - n - 1;
      VLOG(2) << "operating span text: " << (*span)->text();
      VLOG(2) << "operating span end of selection character index: " << index;
      return codepoints[index];
    }
  }
  VLOG(2) << "Could not find a nonempty TextSpan before the cursor";
  return std::nullopt;
}

// Views

SpanView SpansBetween(const InputContext& context, int start, int end) {
  start = std::max(start, 0);
  end = std::min(end, context.spans_size());
  if (start >= end) return {};
  return SpanView(context.spans().data() + start, end - start);
}

// The span with the cursor is included whole, so the view can hold text behind the cursor as well.
SpanView GetTextSpanTextsBeforeCursor(const InputContext& context) {
  if (HasSelection(context)) {
    LOG(WARNING) << "Unexpected usage: if there is a selection of text, "
                 << "GetTextSpanTextsBeforeCursor will return part of the selection";
  }
  return SpansBetween(context, 0, context.end_of_selection_span_index() + 1);
}

SpanView GetSelectedSpans(const InputContext& context) {
  return SpansBetween(context, context.start_of_selection_span_index(),
                      context.end_of_selection_span_index());
}

// A bare cursor yields nothing: at 0 it fails the end test of a nonempty span, and elsewhere it
// fails the start test.
std::vector<const TextSpan*> GetFullySelectedSpans(const InputContext& context) {
  const int start = context.start_of_selection_span_index();
  const int end = context.end_of_selection_span_index();
  std::vector<const TextSpan*> result;
  for (int i = std::max(start, 0); i <= std::min(end, context.spans_size() - 1); ++i) {
    if (context.spans(i).text().empty()) continue;
    // Both tests apply if the selection lies within one span, which then counts only when covered
    // from 0 to its full length.
    if (i == start && context.start_of_selection_character_index() != 0) continue;
    if (i == end && context.end_of_selection_character_index() != SpanLength(context, i)) continue;
    result.push_back(&context.spans(i));
  }
  return result;
}

SpanView ComposingSpans(const InputContext& context) {
  return SpansBetween(context, context.start_of_composing_span_index(),
                      context.end_of_composing_span_index());
}

SpanView TextsBeforeComposing(const InputContext& context) {
  return SpansBetween(context, 0, context.start_of_composing_span_index());
}

SpanView TextsFollowingComposing(const InputContext& context) {
  return SpansBetween(context, context.end_of_composing_span_index(), context.spans_size());
}

}  // namespace decoder
}  // namespace keyboard
