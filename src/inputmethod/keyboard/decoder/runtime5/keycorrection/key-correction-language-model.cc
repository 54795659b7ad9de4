#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-language-model.h"

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {

KeyCorrectionLanguageModel::KeyCorrectionLanguageModel(const KeyCorrectionUtils& utils,
                                                       float default_tapped_key_score)
    : utils_(utils), default_tapped_key_score_(default_tapped_key_score) {}

void KeyCorrectionLanguageModel::UpdatePredictions(
    const std::vector<std::pair<std::string, float>>& predictions) {
  key_predictions_cache_.clear();
  for (const auto& [text, probability] : predictions) {
    key_predictions_cache_[utils_.ToLowerCase(text)] = probability;
  }
}

bool KeyCorrectionLanguageModel::IsKeyInCache(const Key& key) const {
  return key_predictions_cache_.contains(utils_.KeyString(key));
}

float KeyCorrectionLanguageModel::Score(const Key& key, bool tapped) const {
  const float score = tapped ? default_tapped_key_score_ : kNoScore;
  if (!HasPredictions()) return score;
  const std::string text = utils_.KeyString(key);
  if (text.empty()) {
    VLOG(2) << "no key string found for key with codepoint: " << key.code();
    return score;
  }
  const auto prediction = key_predictions_cache_.find(text);
  if (prediction != key_predictions_cache_.end()) return prediction->second;
  VLOG(2) << "no key_string " << text << " in key_predictions_cache_";
  return score;
}

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard
