#include "inputmethod/keyboard/decoder/inputcontext/input-context-store.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "base/stringprintf.h"
#include "inputmethod/keyboard/decoder/inputcontext/client-diff.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/masked-copy.h"
#include "inputmethod/keyboard/decoder/inputcontext/pruning.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {
namespace {

// They change no more than the candidates, so that a client that missed them lacks nothing.
bool OnlySuggests(DecoderOperation operation) {
  return operation == FetchSuggestions || operation == GetMoreSuggestions ||
         operation == Operation35;
}

SuggestionMode ComputeSuggestionMode(const InputContext& context,
                                     const LanguageUtilsInterface& language_utils) {
  const int last = LastComposingSpanIndex(context);
  if (last < 0 || last >= context.spans_size()) return context.suggestion_mode();
  const TextSpan& span = context.spans(last);
  if (!JoinComposingTexts(context).empty() || span.source() == TextSpan::GESTURE) {
    return SUGGESTION_MODE_COMPLETION;
  }
  if (!context.spans(0).has_original_span() &&
      std::all_of(context.spans().begin(), context.spans().end(),
                  [](const TextSpan& span) { return span.text().empty(); })) {
    return SUGGESTION_MODE_EMPTY_FIELD;
  }
  const bool continues_sentence =
      last > 0 && !span.starts_sentence() && !language_utils.EndsSentence(context.spans(last - 1));
  return HasSelection(context) || continues_sentence ? SUGGESTION_MODE_NEXT_WORD
                                                     : SUGGESTION_MODE_SENTENCE_START;
}

}  // namespace

std::string DecoderOperationName(int operation) {
  const bool unnamed = operation == Operation22 || operation == Operation24 ||
                       operation == Operation25 || operation == Operation26;
  if (operation < 0 || operation > LoadEmojiShortcutMap || unnamed) {
    return StringPrintf("UNKNOWN_DECODER_OPERATIONS(%d)", operation);
  }
  return DecoderOperation_Name(static_cast<DecoderOperation>(operation));
}

InputContextStore::InputContextStore(const LanguageUtilsInterface* language_utils)
    : language_utils_(language_utils),
      current_(std::make_shared<InputContext>()),
      before_last_change_(current_) {}

std::shared_ptr<const InputContext> InputContextStore::GetInputContextForOperation(
    DecoderOperation operation, const DecoderRequestMetadata& request_metadata) {
  MutexLock lock(&mutex_);
  if (IsStale(request_metadata)) {
    LOG(INFO) << "Ignoring stale client request for " << DecoderOperationName(operation);
    return nullptr;
  }
  const ShiftMode shift_mode = request_metadata.shift_mode();
  if (!current_->has_shift_mode() || current_->shift_mode() != shift_mode) {
    current_ = std::make_shared<InputContext>(*current_);
    current_->set_shift_mode(shift_mode);
  }
  const int seen = request_metadata.input_context_sequence_number();
  if (change_count_ <= seen) return current_;
  if (!OnlySuggests(last_operation_)) {
    LOG(INFO) << StringPrintf(
        "Using roll back input context for operation: [%s] rolled back operation: [%s] reason: "
        "client [%d] vs decoder [%d]",
        DecoderOperationName(operation).c_str(), DecoderOperationName(last_operation_).c_str(),
        seen, change_count_);
  }
  auto earlier = std::make_shared<InputContext>(*before_last_change_);
  earlier->set_shift_mode(shift_mode);
  // The strip may show candidates of either text.
  earlier->set_last_candidate_id(
      std::max(earlier->last_candidate_id(), current_->last_candidate_id()));
  return earlier;
}

void InputContextStore::UpdateInputContext(DecoderOperation operation,
                                           std::shared_ptr<const InputContext> before,
                                           std::shared_ptr<InputContext> after,
                                           const DecoderRequestMetadata& request_metadata,
                                           const UpdateOptions& options, ClientDiff* diff) {
  MutexLock lock(&mutex_);
  if (IsStale(request_metadata)) {
    LOG(INFO) << "Ignoring stale client request for " << DecoderOperationName(operation);
    diff->set_sequence_number(change_count_);
    return;
  }
  Accept(operation, std::move(before), std::move(after), request_metadata);
  *diff = BuildClientDiff(*before_last_change_, *current_);
  if (options.send_suggestions) {
    *diff->mutable_suggestion_diff() =
        BuildSuggestionDiff(*before_last_change_, *current_, operation);
  }
  diff->set_sequence_number(change_count_);
  PruneIfNeeded();
  if (options.filter != nullptr) options.filter->Filter(*current_, diff);
}

void InputContextStore::UpdateForRecapitalization(std::shared_ptr<const InputContext> before,
                                                  std::shared_ptr<InputContext> after,
                                                  const DecoderRequestMetadata& request_metadata,
                                                  RecapitalizeSelectionResponse* response) {
  MutexLock lock(&mutex_);
  if (IsStale(request_metadata)) {
    LOG(INFO) << "Ignoring stale client recapitalize request";
    response->set_sequence_number(change_count_);
    return;
  }
  Accept(RecapitalizeSelection, std::move(before), std::move(after), request_metadata);
  response->set_old_selected_text(GetSelectedText(*before_last_change_));
  response->set_new_selected_text(GetSelectedText(*current_));
  response->set_sequence_number(change_count_);
  PruneIfNeeded();
}

int InputContextStore::ResetInputContext(InputContext context,
                                         const DecoderRequestMetadata& request_metadata) {
  MutexLock lock(&mutex_);
  RecordHistory(*current_);
  context.set_last_candidate_id(
      std::max(context.last_candidate_id(), current_->last_candidate_id()));
  context.set_suggestion_mode(ComputeSuggestionMode(context, *language_utils_));
  current_ = std::make_shared<InputContext>(std::move(context));
  before_last_change_ = current_;
  last_operation_ = CreateOrResetDecoder;
  last_timestamp_ = request_metadata.input_context_timestamp();
  return ++change_count_;
}

void InputContextStore::SetAbortedInputContext(InputContext context) {
  MutexLock lock(&mutex_);
  aborted_ = std::move(context);
}

InputContext InputContextStore::GetAbortedInputContext() const {
  ReaderMutexLock lock(&mutex_);
  return aborted_;
}

GetInputContextResponse InputContextStore::MakeGetInputContextResponse(
    const GetInputContextRequest& request) {
  MutexLock lock(&mutex_);
  GetInputContextResponse response;
  *response.mutable_input_context() = *current_;
  if (request.take_saved_snapshot() && keep_snapshot_) {
    response.mutable_saved_snapshot()->Swap(&before_last_cut_);
  }
  return response;
}

void InputContextStore::GetDebugInputContext(GetDebugInputContextResponse* response) const {
  ReaderMutexLock lock(&mutex_);
  *response->add_input_contexts() = MakeMaskedInputContextCopy(*current_);
  for (const InputContext& context : history_) {
    *response->add_input_contexts() = MakeMaskedInputContextCopy(context);
  }
}

SuggestionMode InputContextStore::GetSuggestionMode() const {
  ReaderMutexLock lock(&mutex_);
  return current_->suggestion_mode();
}

bool InputContextStore::IsCursorPastSpanStart() const {
  ReaderMutexLock lock(&mutex_);
  return current_->start_of_selection_character_index() != 0;
}

void InputContextStore::SetParams(const KeyboardRuntimeParams& params) {
  MutexLock lock(&mutex_);
  keep_snapshot_ = params.keep_input_context_snapshot();
  limits_ = {params.prune_trigger_length(), params.prune_trigger_depth(),
             params.prune_kept_length(), params.prune_kept_depth()};
  history_size_ = params.input_context_history_size();
}

bool InputContextStore::IsStale(const DecoderRequestMetadata& request_metadata) const {
  return request_metadata.input_context_timestamp() < last_timestamp_;
}

void InputContextStore::Accept(DecoderOperation operation,
                               std::shared_ptr<const InputContext> before,
                               std::shared_ptr<InputContext> after,
                               const DecoderRequestMetadata& request_metadata) {
  before_last_change_ = std::move(before);
  current_ = std::move(after);
  current_->set_suggestion_mode(ComputeSuggestionMode(*current_, *language_utils_));
  ++change_count_;
  last_operation_ = operation;
  last_timestamp_ = request_metadata.input_context_timestamp();
}

void InputContextStore::PruneIfNeeded() {
  if (!NeedsPruning(limits_.trigger_length, limits_.trigger_depth, *current_)) return;
  if (keep_snapshot_) before_last_cut_ = *current_;
  RecordHistory(*current_);
  PruneStoredContext(limits_.kept_length, limits_.kept_depth, current_.get());
}

void InputContextStore::RecordHistory(const InputContext& context) {
  const size_t size = std::max(history_size_, 0);
  while (!history_.empty() && history_.size() >= size) history_.pop_back();
  if (size > 0) history_.push_front(context);
}

}  // namespace decoder
}  // namespace keyboard
