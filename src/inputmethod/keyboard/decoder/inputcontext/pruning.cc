#include "inputmethod/keyboard/decoder/inputcontext/pruning.h"

#include <algorithm>

#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"

namespace keyboard {
namespace decoder {
namespace {

struct Size {
  int length = 0;
  int depth = 0;
};

Size SizeWithHistory(const TextSpan& span) {
  Size size = {TextSpanCharLength(span), 1};
  const auto add = [&](const TextSpan& nested) {
    const Size nested_size = SizeWithHistory(nested);
    size.length += nested_size.length;
    size.depth = std::max(size.depth, nested_size.depth + 1);
  };
  if (span.has_deleted_span()) add(span.deleted_span());
  if (span.has_original_span()) add(span.original_span());
  return size;
}

}  // namespace

bool NeedsPruning(int max_length, int max_depth, const InputContext& context) {
  int length = 0;
  for (const TextSpan& span : context.spans()) {
    const Size size = SizeWithHistory(span);
    length += size.length;
    if (size.depth >= max_depth || length >= max_length) return true;
  }
  return length >= max_length;
}

void PruneStoredContext(int length, int depth, InputContext* context) {
  int first = std::min(context->start_of_selection_span_index(), context->spans_size() - 1);
  int kept = 0;
  for (; first > 0; --first) {
    kept += TextSpanCharLength(context->spans(first));
    if (kept >= length) break;
  }
  // The client gives up its whole composing text for what the store knows of it. What stands before
  // it decides whether a space comes between, and each update of a dictation asks anew.
  first = std::min(first, context->start_of_composing_span_index() - 1);
  // A backspace behind an empty separator alone would find nothing to delete.
  while (first > 0 && context->spans(first).text().empty()) --first;
  if (first > 0) {
    DeleteSpansOptions options;
    options.repair_cursor = false;
    DeleteSpans(0, first, options, context);
    context->mutable_spans(0)->set_at_cut_edge(true);
  }
  for (TextSpan& span : *context->mutable_spans()) TruncateSpanHistory(&span, depth);
}

}  // namespace decoder
}  // namespace keyboard
