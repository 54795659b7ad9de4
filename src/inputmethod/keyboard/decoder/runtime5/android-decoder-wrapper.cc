/*
 * Carries an edit of the text through a session: takes a snapshot from the store, gives the
 * request a copy to change, and afterwards reports the difference and hands both texts back.
 * TakeContext has to come first, as it also notes whether learning is switched off; FinishEdit
 * comes last, logs the edit and completes the reply. The learning methods compare the same two
 * texts, but hold back while `has_private_text_` is up. The client of the training cache may be
 * replaced by another thread at any time, so it is reached through its mutex and used through a
 * hold of one's own.
 */
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"

#include <google/protobuf/arena.h>

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/text-span.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-parser.h"
#include "inputmethod/keyboard/decoder/inputcontext/input-context-store-interface.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/user-history-learner.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/email-diff-filter.h"
#include "inputmethod/keyboard/decoder/runtime5/requests/session-decoder-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/autospace-punctuation-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/commit-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/delete-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/key-press-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/revert-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/selection-recapitalization-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/suggestion-transformer.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/voice-transformer.h"

namespace keyboard {
namespace decoder {
namespace {

// A text has thousands of small parts: on an arena they come and go together.
std::shared_ptr<InputContext> CopyOnArena(const InputContext& context) {
  google::protobuf::ArenaOptions options;
  options.start_block_size = options.max_block_size = 32 << 10;  // a few blocks hold all of it
  auto arena = std::make_shared<google::protobuf::Arena>(options);
  auto* const copy = google::protobuf::Arena::CreateMessage<InputContext>(arena.get());
  *copy = context;
  // The pointer shares ownership of the arena but points to the message in it. The message is
  // never deleted by itself: when the last holder goes, the arena goes and takes it along.
  return {std::move(arena), copy};
}

}  // namespace

// Defaulted here and not in the header, which only declares the types of the parts: a unique_ptr
// needs the whole type to delete its object.
AndroidDecoderWrapper::Parts::Parts() = default;
AndroidDecoderWrapper::Parts::Parts(Parts&&) = default;
// Members are destroyed from the last to the first, so a part goes before the earlier ones it may
// point to. Reordering them in the struct changes that.
AndroidDecoderWrapper::Parts::~Parts() = default;

// Goes through the other constructor, so that the rules are derived from the message even when it
// is empty.
AndroidDecoderWrapper::Layout::Layout() : Layout(KeyboardLayout()) {}
AndroidDecoderWrapper::Layout::Layout(const KeyboardLayout& layout)
    : message(layout), dynamic_key_rules(layout) {}

// `parts_` is declared first and so is filled first: the other two take their pointer from it,
// since the argument has been moved from by then. They are also destroyed before it.
AndroidDecoderWrapper::AndroidDecoderWrapper(Parts parts)
    : parts_(std::move(parts)),
      parser_(std::make_unique<InputContextParser>(parts_.language_utils.get())),
      email_filter_(std::make_unique<EmailDiffFilter>(parts_.language_utils.get())) {}

AndroidDecoderWrapper::~AndroidDecoderWrapper() = default;

// The decoder itself is the service. It stays owned by the session, so the caller must not delete
// it.
bad_word::BadWordServiceInterface* AndroidDecoderWrapper::bad_word_service() const {
  return parts_.decoder.get();
}

// A stale request gives false and leaves `error` alone, so StartEdit replies with sequence number
// 0 and no error. Invalid text gives true with `error` set, and StartEdit then stops the edit for
// that reason.
bool AndroidDecoderWrapper::TakeContext(Edit* edit, int* error) {
  NoteIfPrivate();
  edit->before =
      parts_.context_store->GetInputContextForOperation(edit->operation, edit->request_metadata);
  if (edit->before == nullptr) return false;
  *error = CheckContext(*edit->before);
  // The copy takes the changes while `before` stays as it was, because learners, logs and the
  // store compare the two.
  edit->after = CopyOnArena(*edit->before);
  return true;
}

// StartEdit reads 0 as no error, so kNone has to keep that value.
int AndroidDecoderWrapper::CheckContext(const InputContext& context) {
  const InputContextError error = ValidateInputContext(context);
  if (error != InputContextError::kNone) LOG(ERROR) << InputContextErrorText(error, context);
  return static_cast<int>(error);
}

void AndroidDecoderWrapper::SettleEdit(InputContext* context) const {
  // Spans count from 0, so -1 names none of them.
  context->set_revertible_span_index(-1);
  context->clear_revertible_shift_mode();
  UpdateShiftState(*parts_.language_utils, *parts_.decoding_context, context);
  UpdateDynamicKeys(context);
}

void AndroidDecoderWrapper::UpdateDynamicKeys(InputContext* context) const {
  // One hold serves both arguments: the message and the rules stay alive and belong to the same
  // layout, even if another thread sets a new one meanwhile.
  const std::shared_ptr<const Layout> layout = layout_.Get();
  MaybeUpdateKeyboardDynamicKeys(layout->message, layout->dynamic_key_rules, context);
}

SessionDecoderUtils AndroidDecoderWrapper::MakeDecoderUtils() const {
  return {parts_.decoder.get(), parts_.blacklist.get(), parts_.vocabulary_store.get()};
}

void AndroidDecoderWrapper::FinishEdit(const Edit& edit, bool send_suggestions,
                                       DecoderResponseMetadata* response_metadata,
                                       ClientDiff* client_diff) {
  const DecoderRequestMetadata& request = edit.request_metadata;
  // Copied by presence and not by value: a 0 that the host has set comes back as a set 0, while an
  // unset field stays unset.
  if (request.has_echoed_value_1()) response_metadata->set_echoed_value_1(request.echoed_value_1());
  if (request.has_echoed_value_2()) response_metadata->set_echoed_value_2(request.echoed_value_2());
  // The logger sees the metadata with the echoed values, but before the span source is filled in
  // below.
  LogNewSpans(edit, *response_metadata);
  if (edit.operation != ProcessVoiceTranscription ||
      FlagGuardEnabled(FlagGuards::GUARD_DICTATION_IN_TRAINING_CACHE)) {
    LogToTrainingCache(edit);
  }
  // The start may lie just past the last span when nothing is being composed: with 2 spans and a
  // start of 2, the source is UNKNOWN.
  const int composing_start = edit.after->start_of_composing_span_index();
  const TextSpan::Source source = composing_start < edit.after->spans_size()
                                      ? edit.after->spans(composing_start).source()
                                      : TextSpan::UNKNOWN;
  parts_.context_store->UpdateInputContext(edit.operation, edit.before, edit.after, request,
                                           {send_suggestions, GetSuggestionDiffFilter()},
                                           client_diff);
  response_metadata->set_span_source(source);
  // Has to follow the store's update, which fills the diff. A diff without a suggestion part reads
  // as an empty one, so the key predictions go in that case too.
  if (client_diff->suggestion_diff().candidates_size() == 0) {
    parts_.key_correction->ClearKeyPredictions();
  }
}

// Segment ids grow with the counter, so the old counter divides old from new: if it went from 5 to
// 7, segments 6 and 7 belong to this edit. An unchanged counter means that there is nothing to
// report.
void AndroidDecoderWrapper::LogNewSpans(const Edit& edit,
                                        const DecoderResponseMetadata& response_metadata) {
  PelltraxLoggerInterface* const logger = parts_.usage_logger.get();
  const int previous = edit.before->segment_counter();
  if (logger == nullptr || edit.after->segment_counter() == previous) return;
  for (int i = 0; i < edit.after->spans_size(); ++i) {
    const TextSpan& span = edit.after->spans(i);
    if (span.segment_id() > previous) {
      logger->LogNewSpan(span, response_metadata, GetDeletedSpanBefore(*edit.after, i));
    }
    // Looks at the id of the original, not of the span that replaced it: an original from before
    // this edit is not reported.
    if (span.source() == TextSpan::REVERT && span.original_span().segment_id() > previous) {
      logger->LogRevertedSpan(span);
    }
    // Deleted spans form a chain, each holding the one deleted before it. If the span holds A and
    // A holds B, A is looked at first, then B; old ones and separators are passed over without
    // ending the walk.
    for (const TextSpan* at = &span; at->has_deleted_span(); at = &at->deleted_span()) {
      const TextSpan& deleted = at->deleted_span();
      if (deleted.segment_id() > previous && !deleted.is_separator())
        logger->LogDeletedSpan(deleted);
    }
  }
  logger->LogLanguageSwitching(previous, *edit.after);
}

// Takes a hold under the lock but calls the client outside it, so other threads need not wait for
// the call, and the client lives on even if it is replaced during it.
void AndroidDecoderWrapper::LogToTrainingCache(const Edit& edit) {
  std::shared_ptr<Halvoren> halvoren;
  {
    MutexLock lock(&halvoren_mutex_);
    halvoren = halvoren_;
  }
  if (halvoren == nullptr) return;
  if (halvoren->LogInputContextDiff(*edit.before, *edit.after, edit.operation)) return;
  MutexLock lock(&halvoren_mutex_);
  // Another thread may have set a new client during the call; that one has to stay.
  if (halvoren_ == halvoren) halvoren_.reset();  // ours is the last hold: it goes after the lock
}

SuggestionDiffFilterInterface* AndroidDecoderWrapper::GetSuggestionDiffFilter() const {
  const bool for_email = parts_.decoding_context->suggestion_filter() ==
                         KeyboardRuntimeParams::SUGGESTION_FILTER_EMAIL;
  return for_email ? email_filter_.get() : nullptr;
}

// Only raises the flag. Switching learning on again doesn't lower it, as the private text may
// still be the `before` of the next edit.
void AndroidDecoderWrapper::NoteIfPrivate() {
  if (!parts_.decoding_context->user_history_learning()) has_private_text_ = true;
}

bool AndroidDecoderWrapper::IsLearningAllowed() const {
  if (has_private_text_ || !parts_.decoding_context->user_history_learning()) return false;
  if (parts_.language_utils->UsesWordSeparators()) return true;
  // Both flags are read from one snapshot, so they can't come from different settings.
  const auto params = experiment_params_.Get();
  return params->enable_segmentation() && params->learn_with_segmentation();
}

// The two learners have different conditions: adaptation also learns in languages without word
// separators when segmentation is off. It doesn't ask for the user's setting here, so
// NoteIfPrivate must have run in the same request. The history learner goes first because Learn
// may change `after`.
void AndroidDecoderWrapper::LearnFromInputContextChange(const InputContext& before,
                                                        InputContext* after) {
  if (IsLearningAllowed()) parts_.user_history_learner->LearnFromContextChange(before, *after);
  if (!has_private_text_) parts_.adaptation_learner->Learn(before, after);
}

void AndroidDecoderWrapper::CommitUserHistory(const InputContext& context, bool release_blacklisted,
                                              DecoderResponseMetadata* response_metadata) {
  const int start = context.start_of_composing_span_index();
  if (!IsLearningAllowed() || start >= context.spans_size()) return;
  const TextSpan& span = context.spans(start);
  const bool gesture_done =
      span.source() == TextSpan::GESTURE && !TextSpanIsGestureInProgress(span);
  // A word still being keyed, say "hi", ends here. An empty composing span or a finished gesture
  // goes on.
  if (!gesture_done && !span.text().empty()) return;
  for (std::string& text :
       parts_.user_history_learner->ApplyPending(parts_.decoder.get(), release_blacklisted)) {
    response_metadata->add_unblacklisted_texts(std::move(text));
  }
}

void AndroidDecoderWrapper::ForgetUnfinishedWord() {
  // The braces make a list of copies, so `last` stays valid although the reply it was read from is
  // a temporary.
  for (const InputContext& last :
       {parts_.context_store->MakeGetInputContextResponse({}).input_context(),
        parts_.context_store->GetAbortedInputContext()}) {
    if (IsTypingAtEndOfContext(last)) parts_.user_history_learner->ClearPending(last);
  }
}

void AndroidDecoderWrapper::CommitUserHistoryIfFresh() {
  if (!parts_.decoder->HasFreshResults()) return;
  // The returned texts are dropped, as there is no reply here to carry them.
  parts_.user_history_learner->ApplyPending(parts_.decoder.get(), /*release_blacklisted=*/true);
}

void AndroidDecoderWrapper::SetHalvorenClient(std::unique_ptr<Halvoren> halvoren) {
  // Declared before the lock, so the old client, which the swap puts here, is destroyed after the
  // mutex is released. A null argument turns the training cache off.
  std::shared_ptr<Halvoren> next = std::move(halvoren);
  MutexLock lock(&halvoren_mutex_);
  halvoren_.swap(next);
}

void AndroidDecoderWrapper::SetHalvorenClientFactory(const HalvorenClientFactory& factory) {
  MutexLock lock(&halvoren_mutex_);
  // Checked and filled under one lock, so two threads can't both create a client. If the factory
  // gives null, the next one is asked again.
  if (halvoren_ == nullptr) halvoren_ = factory();
}

}  // namespace decoder
}  // namespace keyboard
