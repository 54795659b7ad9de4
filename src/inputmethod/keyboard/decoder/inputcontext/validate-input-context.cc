/*
 * Checks that the indices of an input context fit its spans and one another, and turns a failure
 * into text. ValidateInputContext returns the first rule that is broken, and its order matters,
 * since the later checks read spans that the earlier ones have proved to exist.
 * InputContextErrorText takes that result with the same context and lists the numbers that were
 * compared.
 */
#include <string>

#include "base/stringprintf.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"

namespace keyboard {
namespace decoder {
namespace {

std::string ErrorName(int error) {
  // Looked up by the numeric value of the error, so an entry's place has to agree with the enum.
  static constexpr const char* kNames[] = {
      "kNone",
      "kNoSpans",
      "kRevertibleSpanGENumSpans",
      "kComposingSpanStartGTNumSpans",
      "kComposingSpanEndLEStart",
      "kSelectionSpanStartGENumSpans",
      "kSelectionSpanStartLTComposingSpanStart",
      "kSelectionSpanStartGEComposingSpanEnd",
      "kSelectionSpanEndLTStart",
      "kSelectionSpanEndGEComposingSpanEnd",
      "kSelectionCharStartLTZero",
      "kSelectionCharStartGTNumCodepoints",
      "kSelectionCharEndLTZero",
      "kSelectionCharEndGTNumCodepoints",
      "kFailedSerialization",
  };
  // There are 15 names, so 0 to 14 are looked up, and 15 or -1 gives the number in the text
  // instead.
  const bool known = error >= 0 && error < static_cast<int>(std::size(kNames));
  return known ? kNames[error] : StringPrintf("UNKNOWN_ERROR_CODE(%d)", error);
}

}  // namespace

InputContextError ValidateInputContext(const InputContext& context) {
  using Error = InputContextError;
  const int spans = context.spans_size();
  const int composing_start = context.start_of_composing_span_index();
  const int composing_end = context.end_of_composing_span_index();
  const int start = context.start_of_selection_span_index();
  const int start_character = context.start_of_selection_character_index();
  const int end = context.end_of_selection_span_index();
  const int end_character = context.end_of_selection_character_index();

  if (spans == 0) return Error::kNoSpans;
  if (context.revertible_span_index() >= spans) return Error::kRevertibleSpanGENumSpans;
  // A start equal to the number of spans passes here but fails the next check, as the end can't
  // lie beyond it.
  if (composing_start < 0 || composing_start > spans || composing_end > spans) {
    return Error::kComposingSpanStartGTNumSpans;
  }
  // The end is exclusive: 2 and 3 cover span 2 alone, and 2 and 2 are refused as empty.
  if (composing_end <= composing_start) return Error::kComposingSpanEndLEStart;
  if (start >= spans) return Error::kSelectionSpanStartGENumSpans;
  if (start < composing_start) return Error::kSelectionSpanStartLTComposingSpanStart;
  if (start >= composing_end) return Error::kSelectionSpanStartGEComposingSpanEnd;
  if (end < start) return Error::kSelectionSpanEndLTStart;
  if (end >= composing_end) return Error::kSelectionSpanEndGEComposingSpanEnd;
  if (start_character < 0) return Error::kSelectionCharStartLTZero;
  // By now `start` is at least 0 and below the number of spans, so the access is in range. The
  // character index may equal the length, which is the place after the last character: 0 to 5 for
  // a length of 5.
  if (start_character > TextSpanCharLength(context.spans(start))) {
    return Error::kSelectionCharStartGTNumCodepoints;
  }
  if (end_character < 0) return Error::kSelectionCharEndLTZero;
  if (end_character > TextSpanCharLength(context.spans(end))) {
    return Error::kSelectionCharEndGTNumCodepoints;
  }
  return Error::kNone;
}

std::string InputContextErrorText(InputContextError error, const InputContext& context) {
  if (error == InputContextError::kNone) return "";
  std::string text = StringPrintf(
      "%s: num_spans: %d, revertible_span_index: %d\ncomposing: (%d, %d], "
      "selection_start: [%d, %d] selection_end: [%d, %d]\n",
      ErrorName(static_cast<int>(error)).c_str(), context.spans_size(),
      context.revertible_span_index(), context.start_of_composing_span_index(),
      context.end_of_composing_span_index(), context.start_of_selection_span_index(),
      context.start_of_selection_character_index(), context.end_of_selection_span_index(),
      context.end_of_selection_character_index());
  for (const TextSpan& span : context.spans()) StringAppendF(&text, "[%d]", span.source());
  return text;
}

}  // namespace decoder
}  // namespace keyboard
