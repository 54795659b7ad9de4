#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/key-correction-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-utils.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;
class PelltraxLoggerInterface;

namespace keycorrection {
class KeyCorrectionLanguageModel;
class KeyCorrectionSpatialModel;
class KeyCorrectionVisualizer;
}  // namespace keycorrection

// Moves a tap to the key beside the one it hit, when the predictions speak for that key and the tap
// was not clear. Off until the host switches it on.
//
// The session owns it. Any thread may call.
class KeyCorrectionManager {
 public:
  // Both must outlive the manager. The logger may be null.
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
  struct Tap {
    float x = 0;
    float y = 0;
    int64_t time = 0;  // in milliseconds, of which only the lower 32 bits count
    bool measure_from_earlier_tap = false;
  };
  struct TapResult {
    std::optional<Key> corrected_key;
    bool hit_special_key = false;  // by accident
  };
  struct Statistics;

  TapResult ProcessTap(const Tap& tap, int key_index) REQUIRES(mutex_);
  TapResult JudgeTap(const Tap& tap, int key_index, int64_t time_delta) REQUIRES(mutex_);
  int64_t TimeSinceLastTap(const Tap& tap) REQUIRES(mutex_);
  bool ShouldKeyCorrect(const Tap& tap, const Key& key, int64_t time_delta) REQUIRES(mutex_);
  std::optional<Key> FindBestKey(const Tap& tap, int key_index, int64_t time_delta)
      REQUIRES(mutex_);
  float TimeFactor(int64_t time_delta) const REQUIRES(mutex_);
  int FindKeyIndexByCode(int32_t code) const REQUIRES(mutex_);
  void Record(std::string_view histogram, int value);

  PelltraxLoggerInterface* const pelltrax_logger_;
  const keycorrection::KeyCorrectionUtils utils_;

  mutable Mutex mutex_;
  KeyCorrectionParams params_ ABSL_GUARDED_BY(mutex_);  // with every field set
  std::unique_ptr<Statistics> statistics_ ABSL_GUARDED_BY(mutex_);

  // The models point to the layout and to each other; null without a valid layout.
  KeyboardLayout layout_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<keycorrection::KeyCorrectionSpatialModel> spatial_model_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<keycorrection::KeyCorrectionLanguageModel> language_model_
      ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<keycorrection::KeyCorrectionVisualizer> visualizer_ ABSL_GUARDED_BY(mutex_);

  std::optional<int64_t> last_tap_time_ ABSL_GUARDED_BY(mutex_);
  int64_t previous_tap_time_ ABSL_GUARDED_BY(mutex_) = 0;
  float last_tap_x_ ABSL_GUARDED_BY(mutex_) = 0;
  float last_tap_y_ ABSL_GUARDED_BY(mutex_) = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_MANAGER_H_
