/*
 * Takes back a run of spans, from the context's revertible index up to the span at the cursor, by
 * swapping each with the original stored inside it. Transform first checks that it may act, then
 * removes an empty span and a space behind the word, reverts the spans and clears the index. Last
 * it puts the cursor and the composing region in order for the restored text.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/revert-transformer.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/span-edits.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"

namespace keyboard {
namespace decoder {
namespace {

// The last span that the cursor stands behind, not before `first`. An empty span that was opened
// for the next word goes.
int TakeLastSpanBeforeCursor(int first, InputContext* context) {
  int last = context->start_of_selection_span_index();
  if (last > first && context->spans(last).text().empty()) {
    DeleteSpan(last, /*keep_deleted=*/false, context);
    --last;
  }
  // Character 0 means that the cursor stands before this span, so the one in front is meant: 4
  // becomes 3, but with `first` at 4 it stays 4.
  return context->start_of_selection_character_index() == 0 ? std::max(last - 1, first) : last;
}

// Puts back what the span was before its last change, with the change as its own original.
void RevertSpan(int index, bool offer_typed_word, InputContext* context) {
  TextSpan* span = context->mutable_spans(index);
  // Spans within the run that have no original stay as they are.
  if (!span->has_original_span()) return;
  const bool is_correction = span->source() == TextSpan::AUTO_CORRECTION;
  if (is_correction && index > 0 &&
      context->spans(index - 1).source() == TextSpan::PARTIAL_SELECTION) {
    RecordSyllableModeUsage(SyllableModeUsage::kReverted);
  }
  // This must be a copy, since the original lives inside the span that is overwritten below.
  TextSpan reverted = span->original_span();
  reverted.set_source(TextSpan::REVERT);
  reverted.clear_touch_data();
  reverted.clear_candidates();
  if (offer_typed_word && is_correction) reverted.set_text(span->text());
  if (span->at_cut_edge()) reverted.set_at_cut_edge(true);
  *reverted.mutable_original_span() = *span;
  reverted.mutable_original_span()->set_segment_id(NextSavedSpanId(context));
  *span = std::move(reverted);
}

}  // namespace

RevertTransformer::RevertTransformer(const DecodingContext* decoding_context)
    : decoding_context_(CHECK_NOTNULL(decoding_context)) {}

bool RevertTransformer::Transform(InputContext* context) const {
  const int first = context->revertible_span_index();
  // These tests and the next one come before the first change, so an answer of false leaves the
  // context untouched.
  if (first < 0 || !IsValidFor(*context) || HasSelection(*context) ||
      first > context->start_of_selection_span_index()) {
    return false;
  }
  if (!context->spans(first).has_original_span()) {
    LOG(ERROR) << "No original span for revertible span";
    return false;
  }
  int last = TakeLastSpanBeforeCursor(first, context);
  // A space that is itself the first span of the run is not removed but reverted.
  if (last != first && TextSpanIsSingleSpaceKey(context->spans(last))) {
    DeleteSpan(last, /*keep_deleted=*/false, context);
    --last;
  }
  // Suggestions are for the last span alone.
  const bool offer_typed_word = decoding_context_->revert_offers_typed_word();
  for (int i = last; i >= first; --i) RevertSpan(i, offer_typed_word && i == last, context);
  // Without this the next backspace could try to revert the same spans again.
  context->set_revertible_span_index(-1);
  if (context->spans(last).is_separator()) {
    InsertCursorSpan(last + 1, context);
  } else {
    // The length is measured after the revert, because the restored text may be longer or shorter
    // than the one it replaces.
    ComposeSpan(last, TextSpanCharLength(context->spans(last)), context);
  }
  DropNeedlessSpaceBehindCursor(context);
  return true;
}

}  // namespace decoder
}  // namespace keyboard
