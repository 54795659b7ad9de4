#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_LOCALE_ADAPTER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_LOCALE_ADAPTER_H_

#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-callback-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-module.h"

namespace keyboard {
namespace decoder {
namespace adaptation {

// Adapts the decoder of one language. The learner owns it and keeps it under its lock.
class LocaleAdapter {
 public:
  struct Language {
    std::string locale;
    int locale_id;
    DecoderAdaptationParams base_params;  // the decoder's own
    bool is_file_unread = false;          // though it is there: it is not to be written over
  };

  // `state` is what was stored.
  LocaleAdapter(Language language, AdaptationState state, const StatsLogger* logger,
                std::unique_ptr<AdaptationCallbackInterface> callback);

  // Makes the modules anew; what they have learnt stays.
  void ApplySettings(const AdaptationSettings& settings);

  // Whether a module learns, not just sets values.
  bool IsLearning() const { return is_learning_; }
  void Learn(const SpanEvaluation& evaluation, AdaptationInfo* info);
  // To be called after a pass over all spans.
  void FinishLearning();

  const std::string& locale() const { return language_.locale; }
  bool is_file_unread() const { return language_.is_file_unread; }
  // What has been learnt, unless that is saved already.
  std::optional<AdaptationState> GetUnsavedState();
  // Nothing while nobody knows what the file will hold.
  void SetSavedState(std::optional<AdaptationState> state) { saved_state_ = std::move(state); }

  AdaptationDebugStatePerLocale GetDebugState() const;

 private:
  void SaveModules();
  // Gives the parameters to the decoder. False when nothing has changed.
  bool PushParams();

  const Language language_;
  const StatsLogger* const logger_;
  const std::unique_ptr<AdaptationCallbackInterface> callback_;
  std::vector<std::unique_ptr<AdaptationModule>> modules_;
  bool is_learning_ = false;
  AdaptationState state_;  // as of the last SaveModules
  std::optional<AdaptationState> saved_state_;
  DecoderAdaptationParams pushed_params_;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_LOCALE_ADAPTER_H_
