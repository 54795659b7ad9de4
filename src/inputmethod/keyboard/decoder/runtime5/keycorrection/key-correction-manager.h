#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/key-correction-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;
class PelltraxLoggerInterface;

namespace keycorrection {
class KeyCorrectionModels;
}

// Moves a tap to the key beside the one it hit, when the predictions speak for that key and the tap
// was not clear. Off until the host switches it on.
//
// The session owns it. Any thread may call.
class KeyCorrectionManager {
 public:
  // Both must outlive the manager.
  KeyCorrectionManager(const LanguageUtilsInterface* language_utils,
                       PelltraxLoggerInterface* pelltrax_logger);
  ~KeyCorrectionManager();

  // A layout without sizes ends all correction until the next one.
  void SetKeyboardLayout(const KeyboardLayout& layout);
  // What concerns the shape of keys counts from the next layout on.
  void SetKeyCorrectionParams(const KeyCorrectionParams& params);

  // The texts of the keys that may come next, with their probabilities.
  void UpdateKeyPredictions(const std::vector<std::pair<std::string, float>>& predictions);
  void ClearKeyPredictions();

  // Takes the touch data of one key press and moves its point to another key, or removes it when it
  // hit a special key by accident. True when it was moved.
  bool CorrectKeyPress(TouchData* touch_data);
  void PerformKeyCorrection(const KeyCorrectionRequest& request, KeyCorrectionResponse* response);

  bool IsKeyAtPointInPredictionsCache(int x, int y) const;
  // Empty unless the parameters ask for it.
  KeyCorrectionVisualInfo GetKeyCorrectionVisualInfo() const;

 private:
  mutable Mutex mutex_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_
