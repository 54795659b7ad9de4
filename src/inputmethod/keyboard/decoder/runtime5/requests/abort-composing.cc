/*
 * Ends composing: the parser builds a new context from the text of the current one, and the store
 * is reset to it. The context as it was before is then kept in the store as the aborted one. User
 * history is committed ahead of the reset.
 */
#include <utility>

#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"

namespace keyboard {
namespace decoder {

AbortComposingResponse AndroidDecoderWrapper::AbortComposing(const AbortComposingRequest& request) {
  AbortComposingResponse response;
  Edit edit(DecoderOperation::AbortComposing, request.request_metadata());
  int error = 0;
  // Without a context to take, the answer is sequence number 0 and no error code.
  if (!TakeContext(&edit, &error)) {
    response.mutable_client_diff()->set_sequence_number(0);
    return response;
  }
  if (error != 0) {
    response.set_error_code(error);
    return response;
  }
  // Hosts may say it twice: the text of the first time is still to be compared with the next one.
  const bool is_repeated = IsEmptyCursorSpanAlone(*edit.before);
  if (!is_repeated && !IsTypingAtEndOfContext(*edit.before)) CommitUserHistoryIfFresh();

  ParseInputContextRequest parse;
  // Both ends count as cut, since the field may hold more text than the session does.
  parse.set_text_before_cut(true);
  parse.set_text_after_cut(true);
  *parse.mutable_input_context() = std::move(*edit.after);
  // `edit.after` has been moved from by now, so the steps below read `edit.before`.
  const int sequence_number = parts_.context_store->ResetInputContext(
      parser_->Parse(parts_.decoding_context->caps_mode(), parse), edit.request_metadata);
  if (parts_.usage_logger != nullptr) parts_.usage_logger->LogSessionContext(*edit.before);
  // The next text is compared with it, for learning.
  if (!is_repeated) {
    // For private text an empty context takes the place of the real one, so none of that text is
    // there to learn from.
    parts_.context_store->SetAbortedInputContext(has_private_text_ ? InputContext() : *edit.before);
  }
  response.mutable_client_diff()->set_sequence_number(sequence_number);
  return response;
}

}  // namespace decoder
}  // namespace keyboard
