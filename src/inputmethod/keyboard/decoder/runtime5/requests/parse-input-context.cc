#include <string>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/inputcontext/client-diff.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"

namespace keyboard {
namespace decoder {
namespace {

// A context from the client may be anything.
void DropInvalidContext(ParseInputContextRequest* request) {
  if (request->input_context().spans().empty()) return;
  const InputContextError error = ValidateInputContext(request->input_context());
  if (error == InputContextError::kNone) return;
  LOG(ERROR) << InputContextErrorText(error, request->input_context());
  request->clear_input_context();
}

// Whether the word that was being typed is still there: its field was only entered anew.
bool IsWordStillThere(const InputContext& parsed, InputContextStoreInterface* store) {
  const std::string word = GetComposingText(parsed);
  const auto is_last_word = [&word](const InputContext& last) {
    return IsCursorAtEndOfContext(last) && GetComposingText(last) == word;
  };
  return !word.empty() && (is_last_word(store->GetAbortedInputContext()) ||
                           is_last_word(store->MakeGetInputContextResponse({}).input_context()));
}

bool HasText(const ParseInputContextRequest& request) {
  return !request.text_before_selection().empty() || !request.selected_text().empty() ||
         !request.text_after_selection().empty();
}

}  // namespace

ParseInputContextResponse AndroidDecoderWrapper::ParseInputContext(
    const ParseInputContextRequest& original_request) {
  NoteIfPrivate();
  ParseInputContextRequest request = original_request;
  InputContext stored =
      std::move(*parts_.context_store->MakeGetInputContextResponse({}).mutable_input_context());
  if (parts_.usage_logger != nullptr) parts_.usage_logger->LogSessionContext(stored);
  if (request.use_stored_context()) *request.mutable_input_context() = std::move(stored);
  DropInvalidContext(&request);

  const InputContext& previous = request.input_context();
  InputContext previous_as_parsed;
  if (parser_->ParseFromPreviousContext(previous, &previous_as_parsed)) {
    LearnFromInputContextChange(previous, &previous_as_parsed);
  }

  InputContext parsed = parser_->Parse(parts_.decoding_context->caps_mode(), request);
  UpdateDynamicKeys(&parsed);
  parsed.set_composing_hidden(parts_.decoding_context->hide_composing());

  LearnFromParsedText(request, &parsed);
  // The same text may still hold what was typed in private.
  const bool is_other_text = !request.use_stored_context() || !HasText(request);
  if (is_other_text && parts_.decoding_context->user_history_learning()) has_private_text_ = false;

  ParseInputContextResponse response;
  ComposingText composing = GetComposingTextAroundCursor(parsed);
  response.set_composing_text_before_cursor(std::move(composing.before_cursor));
  response.set_composing_text_after_cursor(std::move(composing.after_cursor));
  response.set_shift_mode(parsed.shift_mode());
  response.set_status(ParseInputContextResponse::PARSE_RESULT_ENUM4_0);
  response.set_input_context_sequence_number(
      parts_.context_store->ResetInputContext(std::move(parsed), request.request_metadata()));
  return response;
}

void AndroidDecoderWrapper::LearnFromParsedText(const ParseInputContextRequest& request,
                                                InputContext* parsed) {
  const InputContext aborted = parts_.context_store->GetAbortedInputContext();
  bool may_go_on = false;
  if (HasText(request) && request.has_input_context()) {
    const InputContext* last = &request.input_context();
    if (IsEmptyCursorSpanAlone(*last) &&
        !experiment_params_.Get()->use_request_context_for_learning()) {
      last = &aborted;
    }
    if (IsComposingOnlyEdit(*last, *parsed)) LearnFromInputContextChange(*last, parsed);
  } else if (IsWordStillThere(*parsed, parts_.context_store.get())) {
    may_go_on = true;
  } else {
    // The text was sent off, or its field left: it was not taken back.
    ForgetUnfinishedWord();
  }
  if (!may_go_on) CommitUserHistoryIfFresh();
  parts_.context_store->SetAbortedInputContext({});  // only the next text is compared with it
}

}  // namespace decoder
}  // namespace keyboard
