/*
 * Answers questions about a TextSpan from its text, source and touch data, and edits spans in
 * place. The predicates are independent of one another and change nothing. The functions for
 * candidates keep the literal candidate apart from the list of the others, and the one for history
 * cuts the tree of earlier spans that a span carries inside it. The last function joins the spans
 * of a context into code points and finds the cursor among them.
 */
#include "inputmethod/keyboard/decoder/base/text-span.h"

#include <algorithm>
#include <deque>
#include <string>
#include <utility>

#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {

std::vector<int32_t> TextSpanCodepoints(const TextSpan& span) {
  return CodepointsFromUtf8(span.text());
}

int TextSpanCharLength(const TextSpan& span) { return Utf8LengthInChars(span.text()); }

void TextSpanSetText(TextSpan* span, std::string_view text, bool strip_zero_width_spaces) {
  span->set_text(strip_zero_width_spaces ? RemoveZeroWidthSpaces(text) : std::string(text));
  // Looks at the stored text, so a zero width space that was stripped cannot hide an emoji behind
  // it.
  if (TextStartsWithEmoji(span->text())) {
    span->set_is_separator(true);
    span->set_is_emoji(true);
  }
}

bool TextSpanIsAllWhitespace(const TextSpan& span) {
  const std::string& text = span.text();
  // Span gives the length of the leading whitespace, which must reach the end. Empty text would
  // pass with 0 == 0 and is ruled out first.
  return !text.empty() && WhitespaceProperty().Span(text) == text.size();
}

// Touch points without text are enough to make a span count as not empty.
bool TextSpanIsEmpty(const TextSpan& span) {
  return span.text().empty() && span.touch_data().touch_points().empty();
}

bool TextSpanIsAutomaticSpace(const TextSpan& span) {
  return TextSpanIsAllWhitespace(span) && (span.source() == TextSpan::AUTO_GENERATED ||
                                           span.source() == TextSpan::AUTOSPACE_AFTER_PUNCTUATION);
}

// Goes by the touch data alone; the text may be anything.
bool TextSpanIsSingleSpaceKey(const TextSpan& span) {
  const TouchData& touch_data = span.touch_data();
  return !touch_data.is_gesture() && touch_data.touch_points_size() == 1 &&
         touch_data.touch_points(0).tapped_code() == ' ';
}

bool TextSpanIsWholeWord(const TextSpan& span) {
  return span.source() == TextSpan::GESTURE || span.source() == TextSpan::SUGGESTION ||
         span.source() == TextSpan::PREDICTION || span.source() == TextSpan::VOICE_IME;
}

bool TextSpanIsGestureInProgress(const TextSpan& span) {
  const TouchData& touch_data = span.touch_data();
  // The check for touch points must come before rbegin, which has nothing to point at in an empty
  // list.
  return touch_data.is_gesture() && !touch_data.touch_points().empty() &&
         touch_data.touch_points().rbegin()->action() != ACTION_UP;
}

// The length is that of the text, in characters and not bytes. The transliteration only has to be
// there.
bool TextSpanHasCharLength(const TextSpan& span, int n) {
  return !span.transliteration().empty() && span.source() != TextSpan::PARTIAL_SELECTION &&
         TextSpanCharLength(span) == n;
}

bool TextSpanIsGestureWithOriginal(const TextSpan& span) {
  return span.source() == TextSpan::GESTURE && span.has_original_span();
}

bool TextSpanContainsPeriod(const TextSpan& span) {
  const std::string& text = span.text();
  // The size rules out a lone ".", while "e.g" passes.
  return !span.is_separator() && text.size() >= 2 && text.find('.') != text.npos;
}

bool TextSpanHasNoSpaceScriptChar(const TextSpan& span) {
  const std::vector<int32_t> codepoints = TextSpanCodepoints(span);
  return std::any_of(codepoints.begin(), codepoints.end(), IsNoSpaceScriptChar);
}

// Goes back through the corrections to what was typed: "the", corrected from "teh", gives "teh".
// The result refers into the span and must not outlive it or a change to it.
const std::string& TextSpanLiteral(const TextSpan& span) {
  const TextSpan* typed = &span;
  while (typed->source() == TextSpan::AUTO_CORRECTION && typed->has_original_span()) {
    typed = &typed->original_span();
  }
  return typed->has_transliteration() ? typed->transliteration() : typed->text();
}

void TextSpanCopyTextToCandidate(TextSpan* span) {
  DecodedCandidate* literal = span->mutable_literal_candidate();
  literal->set_text(span->text());
  literal->set_kind(DecodedCandidate::KIND_TYPED_TEXT);
  // Swaps the plain literal for the typed candidate from the list if there is one with this text;
  // if its text differs, the literal is cleared again.
  ReconcileSpanCandidate(span);
}

// Moves the typed candidate out of the list into the literal. With literal "teh" and candidates
// "the" and a typed "teh", the list keeps "the", which is marked as the autocorrection. Without a
// typed candidate nothing changes.
void ReconcileSpanCandidate(TextSpan* span) {
  if (!span->has_literal_candidate()) return;
  auto* candidates = span->mutable_candidates();
  const auto literal =
      std::find_if(candidates->begin(), candidates->end(), [](const DecodedCandidate& candidate) {
        return candidate.kind() == DecodedCandidate::KIND_TYPED_TEXT;
      });
  if (literal == candidates->end()) return;
  if (literal->text() != span->literal_candidate().text()) {
    span->clear_literal_candidate();
    return;
  }
  *span->mutable_literal_candidate() = std::move(*literal);
  // Comes after the move, since erasing invalidates the iterator.
  candidates->erase(literal);
  if (!candidates->empty()) candidates->Mutable(0)->set_is_autocorrection(true);
}

void ClearSpanCandidate(TextSpan* span) { span->clear_literal_candidate(); }

// Walks the tree level by level and cuts it at the given depth. Depth 0 removes the span's own
// deleted and original spans; depth 1 keeps those but removes theirs.
void TruncateSpanHistory(TextSpan* span, int depth) {
  if (span == nullptr) return;
  std::deque<std::pair<TextSpan*, int>> queue = {{span, 0}};
  for (; !queue.empty(); queue.pop_front()) {
    const auto [current, level] = queue.front();
    if (level >= depth) {
      current->clear_deleted_span();
      current->clear_original_span();
      continue;
    }
    // Asked first, because mutable_deleted_span would create an empty span where there was none.
    if (current->has_deleted_span()) queue.emplace_back(current->mutable_deleted_span(), level + 1);
    if (current->has_original_span()) {
      queue.emplace_back(current->mutable_original_span(), level + 1);
    }
  }
}

// Takes the spans from first up to but not including end, clamped to those that exist. The cursor
// counts from the first span taken: with "ab" and "cde" and the selection at character 2 of the
// second, it is 2 + 2 = 4. It stays -1 when the selection starts in none of these spans.
std::vector<int32_t> ContextCodepointsWithCursor(const InputContext& context, int first, int end,
                                                 int* cursor) {
  *cursor = -1;
  std::vector<int32_t> codepoints;
  for (int i = std::max(first, 0); i < std::min(end, context.spans_size()); ++i) {
    if (i == context.start_of_selection_span_index()) {
      *cursor = static_cast<int>(codepoints.size()) + context.start_of_selection_character_index();
    }
    const std::vector<int32_t> span = TextSpanCodepoints(context.spans(i));
    codepoints.insert(codepoints.end(), span.begin(), span.end());
  }
  return codepoints;
}

}  // namespace decoder
}  // namespace keyboard
