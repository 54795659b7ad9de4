#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"

#include <string>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {

void DropAutocorrections(TextSpan* span) {
  for (DecodedCandidate& candidate : *span->mutable_candidates()) {
    candidate.clear_is_autocorrection();
  }
}

void DropStrayTouches(TextSpan* span) {
  const TouchData& touch_data = span->touch_data();
  if (touch_data.is_gesture() || touch_data.touch_points_size() != TextSpanCharLength(*span)) {
    span->clear_touch_data();
  }
}

void KeepTypedKeys(TextSpan* span) {
  if (!span->text().empty() || span->transliteration().empty()) return;
  TextSpanSetText(span, std::string(span->transliteration()), /*strip_zero_width_spaces=*/false);
  DropAutocorrections(span);
}

void KeepTypedKeysAtCursor(InputContext* context) {
  if (HasSelection(*context) || !IsCursorAtEndOfTypedSpan(*context)) return;
  const int index = context->end_of_selection_span_index();
  KeepTypedKeys(context->mutable_spans(index));
  SetCursor(index, TextSpanCharLength(context->spans(index)), context);
}

bool IsPendingDictation(const TextSpan& span) {
  return span.source() == TextSpan::VOICE_IME && span.segment_id() == 0;
}

}  // namespace decoder
}  // namespace keyboard
