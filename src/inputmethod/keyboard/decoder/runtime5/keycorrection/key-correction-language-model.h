#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_LANGUAGE_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_LANGUAGE_MODEL_H_

#include <string>
#include <utility>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-utils.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {

// How likely each key comes next, by the last decode.
class KeyCorrectionLanguageModel {
 public:
  // The score of a key that is not predicted.
  static constexpr float kNoScore = -100;

  // A key that was tapped but not predicted gets `default_tapped_key_score`.
  KeyCorrectionLanguageModel(const KeyCorrectionUtils& utils, float default_tapped_key_score);

  void UpdatePredictions(const std::vector<std::pair<std::string, float>>& predictions);
  bool HasPredictions() const { return !key_predictions_cache_.empty(); }
  bool IsKeyInCache(const Key& key) const;
  float Score(const Key& key, bool tapped) const;

 private:
  const KeyCorrectionUtils utils_;
  const float default_tapped_key_score_;
  StringMap<float> key_predictions_cache_;
};

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_LANGUAGE_MODEL_H_
