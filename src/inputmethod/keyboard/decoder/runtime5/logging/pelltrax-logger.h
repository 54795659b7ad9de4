/*
 * Declares the logger that takes reports about spans, spaces, language changes and histogram
 * values and passes them on as metrics. The setters store a keyboard layout and two experiment
 * flags, and the logging methods read them whenever they build a record. Apart from these settings
 * it keeps no state between calls, so a caller has to pass in the context or the last segment id
 * each time.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_PELLTRAX_LOGGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_PELLTRAX_LOGGER_H_

#include <atomic>
#include <cstdint>
#include <string_view>

#include "inputmethod/keyboard/decoder/base/key-neighbourhood.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"

namespace wireless_android_brev_dunmerk {
class TalvexKeyboard;
}

namespace keyboard {
namespace decoder {

class LanguageUtilsDelegator;

// Makes events of what happens to the text and leaves them with the metrics manager. They hold
// lengths, counts, numbers and languages, never text.
class PelltraxLogger : public PelltraxLoggerInterface {
 public:
  // `language_utils` must outlive the logger.
  explicit PelltraxLogger(const LanguageUtilsDelegator* language_utils);

  void RecordIntegerHistogram(std::string_view name, int32_t value) override;
  void RecordLongHistogram(std::string_view name, int64_t value) override;
  void SetKeyboardLayout(const KeyboardLayout& layout) override;
  void SetExperimentParams(const DecoderExperimentParams& params) override;
  // `deleted_span` is null if nothing stood in the place of the word before.
  void LogNewSpan(const TextSpan& span, const DecoderResponseMetadata& response_metadata,
                  const TextSpan* deleted_span) override;
  void LogSessionContext(const InputContext& context) override;
  void LogRevertedSpan(const TextSpan& span) override;
  void LogDeletedSpan(const TextSpan& span) override;
  void LogSpaceCommitted(const TextSpan& span) override;
  void LogSpaceDeleted(const TextSpan& span) override;
  void LogLanguageSwitching(int32_t previous_segment_id, const InputContext& context) override;
  void LogGlobeKey(bool special, bool last_tap_inside_key, int32_t delta) override;

 private:
  void LogTypedCommit(int event_code, const TextSpan& span, bool unblacklisted,
                      const DecoderResponseMetadata& response_metadata,
                      const TextSpan* deleted_span);
  void LogSuggestionCommit(int event_code, const TextSpan& span,
                           const DecoderResponseMetadata& response_metadata,
                           const TextSpan* deleted_span);
  void LogAutocorrectionCommit(const TextSpan& span, const TextSpan* deleted_span);
  void LogUserEdit(const TextSpan& span, bool unblacklisted);
  // Takes the record by value, as it may remove a field before sending it on.
  void SendCommit(int event_code, wireless_android_brev_dunmerk::TalvexKeyboard record);
  void LogLanguageSwitch(const TextSpan& span, int previous_locale_id);

  const LanguageUtilsDelegator* const language_utils_;
  KeyNeighbourhood keys_;
  // Both flags are off until SetExperimentParams is called. Each one is atomic by itself, but the
  // two are not updated as a pair, so a reader on another thread may see one new and one old
  // value.
  std::atomic<bool> logs_suggestion_position_{false};
  std::atomic<bool> logs_user_edits_{false};
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LOGGING_PELLTRAX_LOGGER_H_
