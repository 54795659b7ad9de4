/*
 * Turns what happened to spans of text into numbered events, some with a record attached, and
 * hands them to the metrics manager. New spans are sorted by their source into typed, suggested,
 * corrected or edited words; a short-lived CommitRecords fills the record, using the current
 * keyboard layout and experiment flags. Reverts, deletions, spaces, language changes and the globe
 * key take their own paths, and all of them end in the same send function. Layout and flags should
 * be set before the events that depend on them, because each event uses the values in force when
 * it is logged.
 */
#include "inputmethod/keyboard/decoder/runtime5/logging/pelltrax-logger.h"

#include <algorithm>
#include <optional>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/inputcontext/ic-utils.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/logging/commit-records.h"

namespace keyboard {
namespace decoder {
namespace {

using metrics::MetricsManager;
using wireless_android_brev_dunmerk::AutoLanguageSwitchMetadata;
using wireless_android_brev_dunmerk::AutoLanguageSwitchVocabSignalMetadata;
using wireless_android_brev_dunmerk::GlobeKeyMetadata;
using wireless_android_brev_dunmerk::KeyCorrectionMetadata;
using wireless_android_brev_dunmerk::SpaceMetadata;
using wireless_android_brev_dunmerk::TalvexKeyboard;

// The host knows the events by these numbers.
enum EventCode {
  // Gestures, reverts and dictated words are sent under this code too; only the span's source
  // tells them apart from taps here.
  kWordTyped = 3,
  kSuggestionPicked = 4,
  kPunctuationReverted = 5,
  kGestureReverted = 6,
  kAutocorrectionReverted = 7,
  kWordCorrected = 11,
  kDoubleSpacePeriod = 17,
  kPredictionPicked = 22,
  kPunctuationPicked = 23,
  kDoubleSpacePeriodReverted = 24,
  kWordDeleted = 25,
  kWordEdited = 26,
  kCorrectionPending = 32,
  kSpaceCommitted = 103,
  kSpaceDeleted = 104,
  kLanguageSwitched = 106,
  kWordSegmented = 109,
  kGlobeKey = 115,
  kVocabularySignal = 184,
  kLanguagePrediction = 186,
};

// What became of an emoji that was offered.
enum EmojiUsage { kNotUsed = 0, kPicked = 1, kOtherPicked = 2, kTypedOn = 3 };

// Without a record the event carries its code alone, and the record field stays unset rather than
// empty. The record is moved into the event, so callers give it up.
void Send(int event_code, std::optional<TalvexKeyboard> record = std::nullopt) {
  metrics::PelltraxLogEvent event;
  event.set_event_code(event_code);
  if (record.has_value()) *event.mutable_record() = *std::move(record);
  MetricsManager::GetInstance()->AddLogEvent(std::move(event));
}

// `typed` is the span whose candidates were on offer, `span` the one that resulted. For a
// suggestion, the echoed value serves as an index into those candidates. With 3 candidates, an
// echoed 3 is out of range and gives kOtherPicked.
EmojiUsage EmojiUsageOf(const TextSpan& span, const TextSpan& typed,
                        const DecoderResponseMetadata& response_metadata) {
  if (span.source() == TextSpan::TAP) return kTypedOn;
  if (span.source() != TextSpan::SUGGESTION) return kNotUsed;
  // The client says which one it was, and may say anything.
  const int index = response_metadata.echoed_value_1();
  if (!response_metadata.has_echoed_value_1() || index < 0 || index >= typed.candidates_size()) {
    return kOtherPicked;
  }
  const DecodedCandidate& picked = typed.candidates(index);
  const bool is_emoji = picked.kind() == DecodedCandidate::KIND_EMOJI;
  // The index alone is not enough: the candidate at that place must also have the text that was
  // entered, otherwise a wrong index could count an emoji as picked.
  return is_emoji && picked.text() == span.text() ? kPicked : kOtherPicked;
}

// Records a value only if at least one emoji was among the candidates, so kNotUsed means that one
// was offered and passed over, not that there was none.
void RecordEmojiUsage(const TextSpan& span, const DecoderResponseMetadata& response_metadata) {
  if (span.text().empty()) return;
  // A replaced word keeps its candidates in the original span; a word that replaced nothing has
  // them itself.
  const TextSpan& typed = span.has_original_span() ? span.original_span() : span;
  const auto& candidates = typed.candidates();
  if (std::none_of(candidates.begin(), candidates.end(), [](const DecodedCandidate& candidate) {
        return candidate.kind() == DecodedCandidate::KIND_EMOJI;
      })) {
    return;
  }
  MetricsManager::GetInstance()->RecordIntegerHistogramByName(
      "EmojiSuggestion.usage", EmojiUsageOf(span, typed, response_metadata));
}

// A word is left as typed although there was a correction for it.
void LogPendingCorrection(const InputContext& context) {
  const std::optional<int> index = LastComposingSpanWithCandidates(context);
  if (!index.has_value()) return;
  const TextSpan& span = context.spans(*index);
  const auto& candidates = span.candidates();
  // A correction equal to the text as it stands would change nothing, so it does not count as
  // pending.
  if (std::any_of(candidates.begin(), candidates.end(), [&](const DecodedCandidate& candidate) {
        return candidate.is_autocorrection() && candidate.text() != span.text();
      })) {
    Send(kCorrectionPending);
  }
}

void LogSpace(EventCode event_code, const TextSpan& span) {
  TalvexKeyboard record;
  record.mutable_space_metadata()->set_kind(span.source() == TextSpan::TAP ? SpaceMetadata::TAP
                                            : span.source() == TextSpan::AUTOSPACE_AFTER_PUNCTUATION
                                                ? SpaceMetadata::AFTER_PUNCTUATION
                                                : SpaceMetadata::OTHER);
  Send(event_code, std::move(record));
}

// Whether the languages that know the words are those that they were typed in.
void LogVocabularySignal(const TextSpan& previous, const TextSpan& span) {
  // Locale ids start at 1 here; a lower one means that the language is not known, and then there
  // is nothing to compare.
  if (previous.current_locale_id() < 1 || span.current_locale_id() < 1) return;
  TalvexKeyboard record;
  auto* const signal = record.mutable_auto_language_switch_vocab_signal_metadata();
  signal->set_current_language_differs(previous.current_locale_id() != span.current_locale_id());
  if (previous.vocabulary_locale_ids().empty() || span.vocabulary_locale_ids().empty()) {
    signal->set_signal(AutoLanguageSwitchVocabSignalMetadata::NO_VOCABULARY);
  } else {
    // Only the first vocabulary language of each word is compared. If the previous word has
    // current locale 1 and vocabulary 1, and this one has 2 and 2, the signal is SAME_LANGUAGE and
    // both "differs" fields are true.
    const int vocabulary = span.vocabulary_locale_ids(0);
    signal->set_signal(span.current_locale_id() == vocabulary
                           ? AutoLanguageSwitchVocabSignalMetadata::SAME_LANGUAGE
                           : AutoLanguageSwitchVocabSignalMetadata::OTHER_LANGUAGE);
    signal->set_vocabulary_language_differs(previous.vocabulary_locale_ids(0) != vocabulary);
  }
  Send(kVocabularySignal, std::move(record));
}

// Whether the first suggestion was in a language that knows the word.
void LogLanguagePrediction(const TextSpan& span) {
  // Both lists must have an entry before their first elements are read below. No event is sent if
  // either language is missing.
  if (span.offered_candidates().empty() || span.vocabulary_locale_ids().empty()) return;
  const int predicted = span.offered_candidates(0).locale_id();
  const int vocabulary = span.vocabulary_locale_ids(0);
  if (predicted < 1 || vocabulary < 1) return;
  TalvexKeyboard record;
  record.mutable_auto_language_switch_bad_language_prediction_metadata()->set_differs(predicted !=
                                                                                      vocabulary);
  Send(kLanguagePrediction, std::move(record));
}

}  // namespace

// A null pointer ends the process here, at construction, so the methods below use the pointer
// without checking it.
PelltraxLogger::PelltraxLogger(const LanguageUtilsDelegator* language_utils)
    : language_utils_(CHECK_NOTNULL(language_utils)) {}

void PelltraxLogger::RecordIntegerHistogram(std::string_view name, int32_t value) {
  MetricsManager::GetInstance()->RecordIntegerHistogramByName(name, value);
}

void PelltraxLogger::RecordLongHistogram(std::string_view name, int64_t value) {
  MetricsManager::GetInstance()->RecordLongHistogramByName(name, value);
}

// The CommitRecords objects made below get a pointer to this member, so words logged from now on
// are measured against the new layout.
void PelltraxLogger::SetKeyboardLayout(const KeyboardLayout& layout) { keys_.SetLayout(layout); }

void PelltraxLogger::SetExperimentParams(const DecoderExperimentParams& params) {
  logs_suggestion_position_ = params.log_suggestion_metadata();
  logs_user_edits_ = params.log_replaced_span();
}

// The source of the span picks the event code and the way its record is filled. Sources without a
// case are dropped silently, so a new one needs a case here to be logged.
void PelltraxLogger::LogNewSpan(const TextSpan& span,
                                const DecoderResponseMetadata& response_metadata,
                                const TextSpan* deleted_span) {
  // Passed on only for tapped and edited words; the other typed sources give false.
  const bool unblacklisted = !response_metadata.unblacklisted_texts().empty();
  switch (span.source()) {
    case TextSpan::TAP:
      return LogTypedCommit(kWordTyped, span, unblacklisted, response_metadata, deleted_span);
    case TextSpan::GESTURE:
    case TextSpan::REVERT:
    case TextSpan::VOICE_IME:
      return LogTypedCommit(kWordTyped, span, false, response_metadata, deleted_span);
    case TextSpan::SEGMENTATION:
      return LogTypedCommit(kWordSegmented, span, false, response_metadata, deleted_span);
    case TextSpan::SUGGESTION:
      return LogSuggestionCommit(kSuggestionPicked, span, response_metadata, deleted_span);
    case TextSpan::PREDICTION:
      return LogSuggestionCommit(kPredictionPicked, span, response_metadata, deleted_span);
    case TextSpan::PUNCTUATION_SUGGESTION:
      return LogSuggestionCommit(kPunctuationPicked, span, response_metadata, deleted_span);
    case TextSpan::AUTO_CORRECTION:
      return LogAutocorrectionCommit(span, deleted_span);
    case TextSpan::USER_EDIT:
      return LogUserEdit(span, unblacklisted);
    case TextSpan::DOUBLE_SPACE_TO_PERIOD:
      return Send(kDoubleSpacePeriod);
    default:
      return;
  }
}

void PelltraxLogger::LogTypedCommit(int event_code, const TextSpan& span, bool unblacklisted,
                                    const DecoderResponseMetadata& response_metadata,
                                    const TextSpan* deleted_span) {
  if (span.text().empty()) return;
  TalvexKeyboard record;
  // The helper lives only for this statement. It borrows the language utils and the keys, and
  // takes the flag's value at this moment, so a later change of the parameters affects the next
  // word, not this one.
  CommitRecords(language_utils_, &keys_, logs_user_edits_)
      .FillTypedCommitRecord(span, unblacklisted, deleted_span, &record);
  SendCommit(event_code, std::move(record));
  RecordEmojiUsage(span, response_metadata);
}

void PelltraxLogger::LogSuggestionCommit(int event_code, const TextSpan& span,
                                         const DecoderResponseMetadata& response_metadata,
                                         const TextSpan* deleted_span) {
  if (span.text().empty()) return;
  TalvexKeyboard record;
  // Values that the client did not send come out as the field defaults here. The emoji histogram
  // below gets the whole metadata instead, as it has to know whether the first value was sent at
  // all.
  const CommitRecords::EchoedValues echoed = {response_metadata.echoed_value_1(),
                                              response_metadata.echoed_value_2()};
  CommitRecords(language_utils_, &keys_, logs_user_edits_)
      .FillSuggestionCommitRecord(span, echoed, deleted_span, &record);
  SendCommit(event_code, std::move(record));
  RecordEmojiUsage(span, response_metadata);
}

void PelltraxLogger::LogAutocorrectionCommit(const TextSpan& span, const TextSpan* deleted_span) {
  // The record describes a correction against the word that was corrected, so a span without its
  // original is left out.
  if (span.text().empty() || !span.has_original_span()) return;
  TalvexKeyboard record;
  CommitRecords(language_utils_, &keys_, logs_user_edits_)
      .FillAutocorrectionRecord(span, deleted_span, &record);
  SendCommit(kWordCorrected, std::move(record));
}

void PelltraxLogger::SendCommit(int event_code, TalvexKeyboard record) {
  // The record is filled in full first and the position is taken out just before sending, so the
  // code that fills records need not know about this flag.
  if (!logs_suggestion_position_) record.clear_suggestion_position();
  Send(event_code, std::move(record));
}

void PelltraxLogger::LogUserEdit(const TextSpan& span, bool unblacklisted) {
  // Unlike a correction without its original, which is skipped quietly, this leaves an error in
  // the log. The message holds no text of the span.
  if (!span.has_original_span()) {
    LOG(ERROR) << "USER_EDIT span#originalSpan is missing";
    return;
  }
  TalvexKeyboard record;
  CommitRecords(language_utils_, &keys_, logs_user_edits_)
      .FillUserEditRecord(span, unblacklisted, &record);
  Send(kWordEdited, std::move(record));
}

void PelltraxLogger::LogSessionContext(const InputContext& context) {
  // Indexes from the context are clamped to the spans that exist. With 5 spans, a start of -1 and
  // an end of 9 become 0 and 5; if the start is not below the end, the loop does not run.
  const int end = std::min(context.end_of_composing_span_index(), context.spans_size());
  for (int i = std::max(0, context.start_of_composing_span_index()); i < end; ++i) {
    const TextSpan& span = context.spans(i);
    if (span.segment_id() != 0 || span.text().empty() || span.is_separator()) continue;
    // No response belongs to these spans, so empty metadata is passed: no word counts as
    // unblacklisted, and a suggestion that had emoji among its candidates is recorded as
    // kOtherPicked.
    LogNewSpan(span, DecoderResponseMetadata(), GetDeletedSpanBefore(context, i));
  }
  // Runs once for the whole context, after the words, and also when the loop logged none.
  LogPendingCorrection(context);
}

void PelltraxLogger::LogRevertedSpan(const TextSpan& span) {
  TalvexKeyboard record;
  // The original span tells what was undone, so its source decides, not that of the span that came
  // back. An undone correction is sent without a record; the other three cases fill the backspace
  // metadata.
  switch (span.original_span().source()) {
    case TextSpan::AUTO_CORRECTION:
      return Send(kAutocorrectionReverted);
    case TextSpan::GESTURE:
      CommitRecords(language_utils_, &keys_, logs_user_edits_)
          .FillBackspaceMetadata(span, record.mutable_backspace_metadata());
      return Send(kGestureReverted, std::move(record));
    case TextSpan::DOUBLE_SPACE_TO_PERIOD:
      record.mutable_backspace_metadata()->set_double_space_period_reverted(true);
      return Send(kDoubleSpacePeriodReverted, std::move(record));
    case TextSpan::PUNCTUATION_SUGGESTION:
      record.mutable_backspace_metadata()->set_punctuation_suggestion_reverted(true);
      return Send(kPunctuationReverted, std::move(record));
    default:
      return;
  }
}

void PelltraxLogger::LogDeletedSpan(const TextSpan& span) {
  TalvexKeyboard record;
  CommitRecords::FillVoiceMetadata(span, &record);
  CommitRecords(language_utils_, &keys_, logs_user_edits_)
      .FillBackspaceMetadata(span, record.mutable_backspace_metadata());
  Send(kWordDeleted, std::move(record));
}

void PelltraxLogger::LogSpaceCommitted(const TextSpan& span) {
  if (!span.text().empty()) LogSpace(kSpaceCommitted, span);
}

// Unlike a committed space, a deleted one is logged even if its span has no text.
void PelltraxLogger::LogSpaceDeleted(const TextSpan& span) { LogSpace(kSpaceDeleted, span); }

void PelltraxLogger::LogLanguageSwitching(int32_t previous_segment_id,
                                          const InputContext& context) {
  // With fewer than two languages there can be no switch, so the spans are not even looked at.
  if (language_utils_->NumLanguages() < 2) return;
  for (int i = 0; i < context.spans_size(); ++i) {
    const TextSpan& span = context.spans(i);
    // Segment ids tell which spans are new. With a previous id of 4, spans 3 and 4 are passed over
    // and 5 is examined, which keeps words from being logged again on the next call.
    if (span.segment_id() <= previous_segment_id) continue;
    const int previous = FindPreviousCommittedSpan(context, i);
    if (previous >= 0) {
      LogLanguageSwitch(span, context.spans(previous).locale_id());
      LogVocabularySignal(context.spans(previous), span);
    }
    // Stands outside the check above because it needs no previous word, so it also covers the
    // first word of a text.
    LogLanguagePrediction(span);
  }
}

void PelltraxLogger::LogLanguageSwitch(const TextSpan& span, int previous_locale_id) {
  int locale_id = span.locale_id();
  if (locale_id == 0 || previous_locale_id < 1) return;
  const bool is_edited = span.has_original_span() &&
                         (span.source() == TextSpan::TAP || span.source() == TextSpan::USER_EDIT ||
                          span.source() == TextSpan::REVERT);
  const TextSpan& typed = is_edited ? span.original_span() : span;
  AutoLanguageSwitchMetadata::Kind kind = AutoLanguageSwitchMetadata::NEW_WORD;
  if (is_edited) {
    // An edit that left the language as it was, or whose first language is unknown, is no switch.
    if (typed.locale_id() < 1 || typed.locale_id() == locale_id) return;
    kind = AutoLanguageSwitchMetadata::EDITED_WORD;
    // The edit returned the word to the language of the word before. Previous 1, typed 2, now 1:
    // the event reports 1 to 2 as EDITED_WORD_BACK, naming the language that was left again. With
    // `locale_id` kept at 1, both codes would be equal and the event would be dropped below.
    if (previous_locale_id == locale_id) {
      kind = AutoLanguageSwitchMetadata::EDITED_WORD_BACK;
      locale_id = typed.locale_id();
    }
  } else if (previous_locale_id == locale_id) {
    return;
  }
  // Two decoders may speak the same language.
  const std::string from = language_utils_->GetLanguageCodeForIndex(previous_locale_id);
  const std::string to = language_utils_->GetLanguageCodeForIndex(locale_id);
  if (from == to) return;
  TalvexKeyboard record;
  AutoLanguageSwitchMetadata* const change = record.mutable_auto_language_switch_metadata();
  change->set_kind(kind);
  change->set_previous_language(from);
  change->set_language(to);
  // Read from the original span for an edited word, because the edited span's own source is then
  // TAP, USER_EDIT or REVERT and would hide a gesture.
  change->set_is_gesture(typed.source() == TextSpan::GESTURE);
  Send(kLanguageSwitched, std::move(record));
}

void PelltraxLogger::LogGlobeKey(bool special, bool last_tap_inside_key, int32_t delta) {
  TalvexKeyboard record;
  GlobeKeyMetadata* const globe_key = record.mutable_globe_key_metadata();
  globe_key->set_last_tap_inside_key(last_tap_inside_key);
  globe_key->set_delta(delta);
  KeyCorrectionMetadata* const correction = globe_key->mutable_key_correction_metadata();
  correction->set_enum_5(wireless_android_brev_dunmerk::UP_TO_4_1);
  // Left unset for an ordinary key, so the presence of this field also depends on `special`, while
  // the flag below is set either way.
  if (special) correction->set_enum_6(wireless_android_brev_dunmerk::UP_TO_4_0);
  correction->set_special(special);
  Send(kGlobeKey, std::move(record));
}

}  // namespace decoder
}  // namespace keyboard
