#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_

#include <map>
#include <memory>
#include <string>
#include <string_view>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-callback-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/locale-adapter.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/state-store.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/stats-logger.h"

namespace keyboard {
namespace decoder {

class InputContext;
class LanguageUtilsInterface;
class OstrelLoggerInterface;

namespace adaptation {

// Lets a few parameters of each language's decoder follow what the user makes of its corrections
// and completions. Thread-safe. Its calls reach the decoder through the callbacks, so nobody may
// call it while holding the decoder's lock.
class AdaptationLearnerInterface {
 public:
  virtual ~AdaptationLearnerInterface() = default;

  virtual void UpdateSettings(const AdaptationSettings& settings) = 0;
  // Starts to adapt the decoder with this id (its place in the session, from 1), from what was
  // stored for `locale`. `base` are the decoder's own parameters. Returns whether a state was read.
  virtual bool Load(std::string_view locale, int locale_id, const DecoderAdaptationParams& base,
                    std::unique_ptr<AdaptationCallbackInterface> callback) = 0;
  virtual bool FlushToDisk() = 0;
  // Looks at the spans that an operation changed, and notes in `after` what it learnt from them.
  virtual void Learn(const InputContext& before, InputContext* after) = 0;
  // 5 when any decoder is being adapted, else 0.
  virtual int GetLearningState() = 0;
  virtual AdaptationDebugState GetDebugState() = 0;
};

// Keeps what was learnt for each locale in a file. Nothing is learnt before there are settings.
class AdaptationLearner : public AdaptationLearnerInterface {
 public:
  // The pointers must outlive the learner; the log may be null.
  AdaptationLearner(std::string state_directory, const LanguageUtilsInterface* language_utils,
                    OstrelLoggerInterface* log);

  void UpdateSettings(const AdaptationSettings& settings) override;
  bool Load(std::string_view locale, int locale_id, const DecoderAdaptationParams& base,
            std::unique_ptr<AdaptationCallbackInterface> callback) override;
  bool FlushToDisk() override;
  void Learn(const InputContext& before, InputContext* after) override;
  int GetLearningState() override;
  AdaptationDebugState GetDebugState() override;

 private:
  bool IsLearning() const REQUIRES(mutex_);

  const LanguageUtilsInterface* const language_utils_;
  const StatsLogger logger_;
  const StateStore store_;

  Mutex flush_mutex_ ABSL_ACQUIRED_BEFORE(mutex_);  // held while files are written
  Mutex mutex_;
  AdaptationSettings settings_ ABSL_GUARDED_BY(mutex_);
  std::map<int, std::unique_ptr<LocaleAdapter>> adapters_ ABSL_GUARDED_BY(mutex_);  // by locale id
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_
