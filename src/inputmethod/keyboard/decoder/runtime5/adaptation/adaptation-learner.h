#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_

#include <memory>
#include <string_view>

#include "inputmethod/keyboard/decoder/runtime5/adaptation/adaptation-callback-interface.h"

namespace keyboard {
namespace decoder {

class AdaptationDebugState;
class AdaptationSettings;
class DecoderAdaptationParams;
class InputContext;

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
  virtual bool Load(std::string_view locale, int decoder_id, const DecoderAdaptationParams& base,
                    std::unique_ptr<AdaptationCallbackInterface> callback) = 0;
  virtual bool FlushToDisk() = 0;
  // Looks at the spans that an operation changed, and notes in `after` what it learnt from them.
  virtual void Learn(const InputContext& before, InputContext* after) = 0;
  // 5 when any decoder is being adapted, else 0.
  virtual int GetLearningState() = 0;
  virtual AdaptationDebugState GetDebugState() = 0;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_LEARNER_H_
