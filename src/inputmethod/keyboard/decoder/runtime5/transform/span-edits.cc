/*
 * Edits the text, touches and spaces of spans on behalf of the transformers. Some functions change
 * one span, and others work at the cursor or at an index of the context. InsertSpaceBehind and
 * DropNeedlessSpaceBehindCursor belong together: the first marks its space with an empty original
 * span, and the second removes a space only if it has an original span. Both can change the number
 * of spans, so indexes behind that place have to be read again.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {
namespace {

// What stands before the cursor parts it from the next word by itself, or goes with that.
bool WantsNoSpaceBehindCursor(const InputContext& context) {
  const std::optional<int32_t> before = GetCodepointBeforeCursor(context, 0);
  if (!before.has_value() || IsWhitespaceCodepoint(*before)) return true;
  // An odd number of marks means that the last one is open: one in `say "`, but two in `"hi"`,
  // which wants its space.
  if (*before == '"') return !HasEvenNumberOfQuotations(context, '"');  // it opens a quotation
  return std::u32string_view(U"-/@([{<").find(*before) != std::u32string_view::npos;
}

}  // namespace

void DropAutocorrections(TextSpan* span) {
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    candidate.clear_is_autocorrection();
  }
}

void DropStrayTouches(TextSpan* span) {
  const TouchData& touch_data = span->touch_data();
  // The touches go as a whole: if five letters have four points, nothing here tells which letter
  // lacks one.
  if (touch_data.is_gesture() || touch_data.touch_points_size() != TextSpanCharLength(*span)) {
    span->clear_touch_data();
  }
}

void KeepTypedKeys(TextSpan* span) {
  if (!span->text().empty() || span->transliteration().empty()) return;
  // The copy keeps the argument apart from the span that is being changed.
  TextSpanSetText(span, std::string(span->transliteration()), /*strip_zero_width_spaces=*/false);
  DropAutocorrections(span);
}

void KeepTypedKeysAtCursor(InputContext* context) {
  if (HasSelection(*context) || !IsCursorAtEndOfTypedSpan(*context)) return;
  const int index = context->end_of_selection_span_index();
  KeepTypedKeys(context->mutable_spans(index));
  // The text may have grown from nothing to all the keys, so for "nihao" the cursor has to move to
  // 5.
  SetCursor(index, TextSpanCharLength(context->spans(index)), context);
}

bool IsPendingDictation(const TextSpan& span) {
  return span.source() == TextSpan::VOICE_IME && span.segment_id() == 0;
}

void InsertSpaceBehind(int index, const LanguageUtilsInterface& language_utils,
                       InputContext* context) {
  if (language_utils.UsesEmptyAutoSeparators()) return;
  // The call below may decide against a space, and only a grown count shows that index + 1 is a
  // new span and may be marked.
  const int size = context->spans_size();
  language_utils.InsertAutoSpaceBeforeComposing(index + 1, context);
  // It remembers that nothing stood there.
  if (context->spans_size() > size) context->mutable_spans(index + 1)->mutable_original_span();
}

void DropNeedlessSpaceBehindCursor(InputContext* context) {
  const int index = context->end_of_selection_span_index();
  if (!IsCursorAtEndOfSpan(*context, index) || index + 1 >= context->spans_size()) return;
  const TextSpan& next = context->spans(index + 1);
  if (!TextSpanIsAutomaticSpace(next) || !next.has_original_span()) return;
  if (!context->spans(index).transliteration().empty()) return;  // it waits to become text
  if (!WantsNoSpaceBehindCursor(*context)) return;
  // The cursor is in the span before the deleted one, so its indexes still hold.
  DeleteSpans(index + 1, index + 2, {/*keep_deleted=*/false, /*repair_cursor=*/false}, context);
}

}  // namespace decoder
}  // namespace keyboard
