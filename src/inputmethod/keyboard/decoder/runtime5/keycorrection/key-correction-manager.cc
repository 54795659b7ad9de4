#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-manager.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-language-model.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-spatial-model.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-visualizer.h"

namespace keyboard {
namespace decoder {

using keycorrection::KeyCorrectionLanguageModel;
using keycorrection::KeyCorrectionSpatialModel;
using keycorrection::KeyCorrectionUtils;
using keycorrection::KeyCorrectionVisualizer;

namespace {

// The key that switches languages. It is never corrected to another one, but a tap that comes too
// soon after one elsewhere was not meant for it.
constexpr int32_t kSpecialKeyCode = -10011;
constexpr int kSpecialKeyWindow = 500;  // milliseconds

constexpr float kDefaultTappedKeyScore = 2.0611537e-9f;  // e^-20
constexpr int64_t kTimeBeforeFirstTap = 10000;           // milliseconds
constexpr int64_t kTapsBetweenStatistics = 5000;

// What the histograms count.
enum Exception { kNoPredictions = 1, kNotEnabled = 2 };
enum Operation { kNothing = 1, kCorrected = 2, kSpecialKey = 3 };

KeyCorrectionParams WithDefaults(const KeyCorrectionParams& given) {
  KeyCorrectionParams params;
  params.set_language_model_weight(1);
  params.set_speed_limit(0);
  params.set_instant_tap_time_factor(2);
  params.set_correction_ignore_fraction(0.8);
  params.set_enable_key_correction(false);
  params.set_enable_tapped_key_check_in_prediction_cache(true);
  params.set_key_gaussian_width_multiplier(1);
  params.set_key_gaussian_height_multiplier(1);
  params.set_min_key_score(0);
  params.set_enable_visualizer(false);
  params.MergeFrom(given);
  return params;
}

bool HasSizes(const KeyboardLayout& layout) {
  return layout.key_width() > 0 && layout.key_height() > 0 && layout.width() > 0 &&
         layout.height() > 0 &&
         std::all_of(layout.keys().begin(), layout.keys().end(),
                     [](const Key& key) { return key.width() > 0 && key.height() > 0; });
}

}  // namespace

// What became of the taps, for the verbose log.
struct KeyCorrectionManager::Statistics {
  int64_t taps = 0;
  int64_t spatial_model_null = 0;
  int64_t no_original_key = 0;
  int64_t key_correction_not_enabled = 0;
  int64_t no_key_predictions = 0;
  int64_t key_in_predictions_cache = 0;
  int64_t slow_taps_in_key_fraction = 0;
  int64_t taps_on_prev_keys = 0;
  int64_t taps_on_functional_keys = 0;
  int64_t tries_to_key_correct = 0;
  int64_t keys_corrected = 0;

  void Log() const {
    VLOG(1) << "\nProcessed touch_points so far = " << taps
            << "\nnum_spatial_model_null = " << spatial_model_null
            << "\nnum_no_original_key = " << no_original_key
            << "\nnum_key_correction_not_enabled = " << key_correction_not_enabled
            << "\nnum_no_key_predictions = " << no_key_predictions
            << "\nnum_key_in_predictions_cache = " << key_in_predictions_cache
            << "\nnum_slow_taps_in_key_fraction = " << slow_taps_in_key_fraction
            << "\nnum_taps_on_prev_keys = " << taps_on_prev_keys
            << "\nnum_taps_on_functional_keys = " << taps_on_functional_keys
            << "\nnum_tries_to_key_correct = " << tries_to_key_correct
            << "\nNum Keys Corrected = " << keys_corrected << "\n\n\n";
  }
};

KeyCorrectionManager::KeyCorrectionManager(const LanguageUtilsInterface* language_utils,
                                           PelltraxLoggerInterface* pelltrax_logger)
    : pelltrax_logger_(pelltrax_logger),
      utils_(language_utils),
      params_(WithDefaults(KeyCorrectionParams())),
      statistics_(std::make_unique<Statistics>()) {}

KeyCorrectionManager::~KeyCorrectionManager() = default;

void KeyCorrectionManager::SetKeyboardLayout(const KeyboardLayout& layout) {
  MutexLock lock(&mutex_);
  visualizer_.reset();
  language_model_.reset();
  spatial_model_.reset();
  if (!HasSizes(layout)) return;
  VLOG(1) << "reset soft keyboard view";
  layout_ = layout;
  spatial_model_ = std::make_unique<KeyCorrectionSpatialModel>(
      layout_, params_.key_gaussian_width_multiplier(), params_.key_gaussian_height_multiplier());
  language_model_ = std::make_unique<KeyCorrectionLanguageModel>(utils_, kDefaultTappedKeyScore);
  if (params_.enable_visualizer()) {
    visualizer_ = KeyCorrectionVisualizer::Make(layout_, *spatial_model_, *language_model_,
                                                params_.min_key_score());
  }
}

void KeyCorrectionManager::SetKeyCorrectionParams(const KeyCorrectionParams& params) {
  MutexLock lock(&mutex_);
  params_ = WithDefaults(params);
  VLOG(1) << std::boolalpha << "KeyCorrectionParams: "
          << "enable_key_correction: " << params_.enable_key_correction()
          << "; language_model_weight: " << params_.language_model_weight()
          << "; speed limit: " << params_.speed_limit()
          << "; correction_ignore_fraction: " << params_.correction_ignore_fraction()
          << "; key_gaussian_width_multiplier: " << params.has_key_gaussian_width_multiplier()
          << "; key_gaussian_height_multiplier: " << params.has_key_gaussian_height_multiplier()
          << "; enable_tapped_key_check_in_prediction_cache: "
          << params.has_enable_tapped_key_check_in_prediction_cache();
}

void KeyCorrectionManager::UpdateKeyPredictions(
    const std::vector<std::pair<std::string, float>>& predictions) {
  MutexLock lock(&mutex_);
  if (language_model_ == nullptr) return;
  if (!params_.enable_key_correction()) return language_model_->UpdatePredictions({});
  language_model_->UpdatePredictions(predictions);
  if (params_.enable_visualizer() && visualizer_ != nullptr) visualizer_->UpdateKeyBorders();
}

void KeyCorrectionManager::ClearKeyPredictions() {
  MutexLock lock(&mutex_);
  if (language_model_ != nullptr) language_model_->UpdatePredictions({});
}

bool KeyCorrectionManager::CorrectKeyPress(TouchData* touch_data) {
  MutexLock lock(&mutex_);
  if (touch_data->touch_points_size() != 1) {
    LOG(WARNING) << "touch_points_size is not 1: " << touch_data->touch_points_size();
    return false;
  }
  TouchPoint* const point = touch_data->mutable_touch_points(0);
  const int key_index = FindKeyIndexByCode(point->tapped_code());
  const TapResult result = ProcessTap({point->x(), point->y(), point->time()}, key_index);
  if (result.hit_special_key) touch_data->clear_touch_points();
  if (!result.corrected_key) return false;
  utils_.ReplaceTappedKey(*result.corrected_key, point);
  point->set_key_corrected(true);
  return true;
}

void KeyCorrectionManager::PerformKeyCorrection(const KeyCorrectionRequest& request,
                                                KeyCorrectionResponse* response) {
  MutexLock lock(&mutex_);
  const TapResult result = ProcessTap(
      {request.x(), request.y(), request.event_time(), request.measure_from_earlier_stamp()}, -1);
  response->set_did_key_correct(result.corrected_key.has_value());
  response->set_fast_tap_from_outside(result.hit_special_key);
  Operation operation = kNothing;
  if (result.hit_special_key) {
    operation = kSpecialKey;
  } else if (result.corrected_key) {
    operation = kCorrected;
    const Key& key = *result.corrected_key;
    if (key.has_code()) response->set_key_code(key.code());
    if (key.has_label()) response->set_key_text(key.label());
  }
  Record("KeyCorrection.operations", operation);
}

bool KeyCorrectionManager::IsKeyAtPointInPredictionsCache(int x, int y) const {
  MutexLock lock(&mutex_);
  const int key = spatial_model_ == nullptr ? -1 : spatial_model_->FindKeyAt(x, y);
  return key >= 0 && language_model_->IsKeyInCache(layout_.keys(key));
}

KeyCorrectionVisualInfo KeyCorrectionManager::GetKeyCorrectionVisualInfo() const {
  MutexLock lock(&mutex_);
  if (!params_.enable_visualizer() || visualizer_ == nullptr) return KeyCorrectionVisualInfo();
  return visualizer_->visual_info();
}

void KeyCorrectionManager::Record(std::string_view histogram, int value) {
  if (pelltrax_logger_ != nullptr) pelltrax_logger_->RecordIntegerHistogram(histogram, value);
}

int KeyCorrectionManager::FindKeyIndexByCode(int32_t code) const {
  const auto& keys = layout_.keys();
  const auto key =
      std::find_if(keys.begin(), keys.end(), [code](const Key& k) { return k.code() == code; });
  if (key != keys.end()) return key - keys.begin();
  VLOG(2) << "Fail to find the key index for: " << code;
  return -1;
}

KeyCorrectionManager::TapResult KeyCorrectionManager::ProcessTap(const Tap& tap, int key_index) {
  if (statistics_->taps++ % kTapsBetweenStatistics == 0) statistics_->Log();
  if (!last_tap_time_) last_tap_time_ = previous_tap_time_ = tap.time - kTimeBeforeFirstTap;
  const TapResult result = JudgeTap(tap, key_index, TimeSinceLastTap(tap));
  if (!tap.measure_from_earlier_tap) previous_tap_time_ = *last_tap_time_;
  last_tap_time_ = tap.time;
  last_tap_x_ = tap.x;
  last_tap_y_ = tap.y;
  return result;
}

// Hosts count in 32 bits, which run over after some weeks.
int64_t KeyCorrectionManager::TimeSinceLastTap(const Tap& tap) {
  const int64_t last = tap.measure_from_earlier_tap ? previous_tap_time_ : *last_tap_time_;
  const int64_t delta =
      static_cast<int32_t>(static_cast<uint32_t>(tap.time) - static_cast<uint32_t>(last));
  return std::abs(delta);
}

KeyCorrectionManager::TapResult KeyCorrectionManager::JudgeTap(const Tap& tap, int key_index,
                                                               int64_t time_delta) {
  if (spatial_model_ == nullptr) {
    VLOG(3) << "Cannot key correct: spatial_model is null";
    ++statistics_->spatial_model_null;
    return {};
  }
  if (key_index < 0) key_index = spatial_model_->FindKeyAt(tap.x, tap.y);
  if (key_index < 0) {
    VLOG(3) << "could not find original key";
    ++statistics_->no_original_key;
    return {};
  }
  const Key& key = layout_.keys(key_index);
  if (key.code() == kSpecialKeyCode) {
    const bool last_inside = KeyCorrectionUtils::IsPointInsideKey(key, last_tap_x_, last_tap_y_);
    const bool hit_special_key = time_delta < kSpecialKeyWindow && !last_inside;
    if (pelltrax_logger_ != nullptr) {
      pelltrax_logger_->LogGlobeKey(hit_special_key, last_inside,
                                    std::min<int64_t>(time_delta, INT32_MAX));
    }
    return {std::nullopt, hit_special_key};
  }
  if (!ShouldKeyCorrect(tap, key, time_delta)) return {};
  ++statistics_->tries_to_key_correct;
  TapResult result = {FindBestKey(tap, key_index, time_delta)};
  VLOG(2) << "did_key_correct = " << result.corrected_key.has_value();
  if (result.corrected_key) {
    VLOG(2) << "key correct " << key.code() << " -> " << result.corrected_key->code();
  }
  return result;
}

bool KeyCorrectionManager::ShouldKeyCorrect(const Tap& tap, const Key& key, int64_t time_delta) {
  if (!params_.enable_key_correction()) {
    VLOG(3) << "key correction is off.";
    Record("KeyCorrection.exceptions", kNotEnabled);
    ++statistics_->key_correction_not_enabled;
    return false;
  }
  if (!language_model_->HasPredictions()) {
    VLOG(2) << "no key predictions";
    Record("KeyCorrection.exceptions", kNoPredictions);
    ++statistics_->no_key_predictions;
    return false;
  }
  if (params_.enable_tapped_key_check_in_prediction_cache() && language_model_->IsKeyInCache(key)) {
    VLOG(3) << "original key is in predictions cache";
    ++statistics_->key_in_predictions_cache;
    return false;
  }
  if (time_delta > params_.speed_limit() &&
      KeyCorrectionUtils::IsPointInsideKey(key, tap.x, tap.y,
                                           params_.correction_ignore_fraction())) {
    VLOG(2) << "time_delta is " << time_delta;
    ++statistics_->slow_taps_in_key_fraction;
    return false;
  }
  if (!tap.measure_from_earlier_tap &&
      KeyCorrectionUtils::IsPointInsideKey(key, last_tap_x_, last_tap_y_)) {
    VLOG(2) << "tap is same as last key: " << last_tap_x_ << ", " << last_tap_y_;
    ++statistics_->taps_on_prev_keys;
    return false;
  }
  if (KeyCorrectionUtils::IsFunctionalKey(key)) {
    VLOG(2) << "tap was on a functional key";
    ++statistics_->taps_on_functional_keys;
    return false;
  }
  return true;
}

std::optional<Key> KeyCorrectionManager::FindBestKey(const Tap& tap, int key_index,
                                                     int64_t time_delta) {
  const float weight = TimeFactor(time_delta) * params_.language_model_weight();
  float best_score = -1;
  int best = key_index;
  for (const auto& [index, spatial_score] : spatial_model_->GetNearestKeyIndexAndScores(
           std::trunc(tap.x), std::trunc(tap.y), key_index)) {
    const Key& key = layout_.keys(index);
    VLOG(2) << "Checking nearest key: " << KeyCorrectionUtils::DebugString(key)
            << ", with key score " << spatial_score;
    const bool tapped = index == key_index;
    const float lm_score = language_model_->Score(key, tapped);
    if (!tapped &&
        (lm_score == KeyCorrectionLanguageModel::kNoScore || lm_score < params_.min_key_score())) {
      continue;
    }
    const float score = lm_score * (spatial_score * weight);
    VLOG(2) << "(spatial, language, cumulative) scores : (" << spatial_score << ", " << lm_score
            << ", " << score << ")";
    if (score > best_score) {
      VLOG(2) << "Found best key! cumulative score = " << score
              << " for found key: " << KeyCorrectionUtils::DebugString(key);
      best_score = score;
      best = index;
    }
  }
  if (best == key_index) return std::nullopt;
  ++statistics_->keys_corrected;
  return layout_.keys(best);
}

// The faster the taps, the more the predictions count.
float KeyCorrectionManager::TimeFactor(int64_t time_delta) const {
  const int64_t speed_limit = params_.speed_limit();
  if (speed_limit <= 0 || speed_limit < time_delta) return 1;
  return 1 + (1 - static_cast<float>(time_delta) / speed_limit) *
                 (params_.instant_tap_time_factor() - 1);
}

}  // namespace decoder
}  // namespace keyboard
