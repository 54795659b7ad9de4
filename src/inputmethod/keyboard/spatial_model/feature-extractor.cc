/*
 * Turns touch points into rows of numbers for a network and scales such rows by stored statistics.
 * `Create` checks the options, `UpdateKeyboardLayout` must then supply the keys, and
 * `ExtractFeatures` walks the strokes from a given point and emits one or more equal frames for
 * each point it uses. A row holds the kind of touch in places 0 to 3, the time in 4, four shape
 * values if they are switched on, then an x and a y offset for each input symbol. The shape of the
 * current stroke stays in `sequence_` between calls, so that a stroke can go on.
 */
#include "inputmethod/keyboard/spatial_model/feature-extractor.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "base/logging.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace spatial_model {
namespace {

using decoder::TouchData;
using decoder::TouchPoint;

constexpr int32_t kSpace = ' ';
constexpr int32_t kTimeFeature = 4;  // after one for each kind of touch
// Without shape features the key offsets begin here instead, so a row has no gap.
constexpr int32_t kShapeFeature = 5;
constexpr int32_t kNumShapeFeatures = 4;
constexpr float kNowhere = -1e20f;
// More steps for a point than any network takes; a damaged file may say anything.
constexpr int32_t kMaxReplication = 100;

// Long strokes have very many samples: times are far apart, and their difference needs 64 bits.
int64_t TimeBefore(const std::vector<TouchData>& segments, int32_t segment, int32_t point) {
  // The sample just before may be one that `IsUsed` passed over. At point 0 it is the last sample
  // of the nearest earlier stroke that has any; the first point of all gets its own time, which
  // makes its time feature 0.
  if (point > 0) return segments[segment].touch_points(point - 1).time();
  for (; segment > 0; --segment) {
    const auto& points = segments[segment - 1].touch_points();
    if (!points.empty()) return points.rbegin()->time();
  }
  return segments[0].touch_points().empty() ? 0 : segments[0].touch_points(0).time();
}

}  // namespace

// Statistics

InputStatistics::InputStatistics(const InputStatisticsProto& proto) {
  const float n = proto.num_samples();
  // Both vectors stay empty here, so `num_features()` is 0 and a caller can refuse the statistics.
  if (n < 1 || proto.feature_sums_size() != proto.feature_square_sums_size()) return;
  for (int i = 0; i < proto.feature_sums_size(); ++i) {
    // Sums of 6 and 39 over 3 samples give mean 2, variance 13 - 4 = 9 and deviation 3, to which
    // epsilon is added. Epsilon is what keeps the divisor of a constant feature off 0.
    const float mean = proto.feature_sums(i) / n;
    // Rounding can make the variance of a constant feature negative.
    const float variance = std::max(proto.feature_square_sums(i) / n - mean * mean, 0.0f);
    means_.push_back(mean);
    deviations_.push_back(std::sqrt(variance) + proto.epsilon());
  }
}

// The row must not be longer than the statistics; `NeuralSpatialModel::Create` compares the two
// lengths before any row comes here.
void InputStatistics::Normalize(std::vector<float>* features) const {
  for (size_t i = 0; i < features->size(); ++i) {
    (*features)[i] = ((*features)[i] - means_[i]) / deviations_[i];
  }
}

// Features

std::unique_ptr<TouchDataFeatureExtractor> TouchDataFeatureExtractor::Create(
    const ::fst::SymbolTable& input_symbols, const NeuralSpatialModelOptions& options) {
  const FeatureExtractorOptions& features = options.feature_extractor_options();
  const int64_t space = input_symbols.Find(options.space_symbol());
  if (space < 0) {
    LOG(ERROR) << "Space symbol: " << options.space_symbol() << " not found in input symbol table.";
  } else if (features.tap_feature_replication() < 1) {
    // With 0 copies a point would be used and yet leave no frame.
    LOG(ERROR) << "Tap feature replication must be greater than or equal to 1.";
  } else if (features.gesture_feature_replication() < 1) {
    LOG(ERROR) << "Gesture feature replication must be greater than or equal to 1.";
  } else if (std::max(features.tap_feature_replication(), features.gesture_feature_replication()) >
             kMaxReplication) {
    LOG(ERROR) << "Feature replication is too large.";
  } else {
    return std::unique_ptr<TouchDataFeatureExtractor>(
        new TouchDataFeatureExtractor(input_symbols, options));
  }
  return nullptr;
}

// The members are set in the order of their declaration: `first_key_feature_` reads `options_`,
// and `num_features_` reads `first_key_feature_`. With 27 symbols and shape features the keys
// begin at 5 + 4 = 9 and a row has 9 + 54 = 63 places.
TouchDataFeatureExtractor::TouchDataFeatureExtractor(const ::fst::SymbolTable& input_symbols,
                                                     const NeuralSpatialModelOptions& options)
    : input_symbols_(input_symbols.Copy()),
      space_symbol_(input_symbols.Find(options.space_symbol())),
      options_(options.feature_extractor_options()),
      first_key_feature_(kShapeFeature +
                         (options_.use_touch_sequence_features() ? kNumShapeFeatures : 0)),
      num_features_(first_key_feature_ + 2 * static_cast<int32_t>(input_symbols.NumSymbols())) {}

void TouchDataFeatureExtractor::UpdateKeyboardLayout(const decoder::KeyboardLayout& layout) {
  VLOG(1) << "Updating TouchDataFeatureExtractor with a keyboard layout that contains "
          << layout.keys_size() << " keys.";
  key_width_ = layout.key_width();
  keys_.clear();
  for (const decoder::Key& key : layout.keys()) {
    std::string text;
    if (key.code() > 0) AppendUtf8(key.code(), &text);
    // The space has a name of its own in the symbol table; other keys are looked up by their
    // character.
    const int64_t symbol = key.code() == kSpace ? space_symbol_ : input_symbols_->Find(text);
    // A label at or above the number of symbols would point past the end of a row, and width and
    // height are divisors later.
    const bool is_known = symbol >= 0 &&
                          symbol < static_cast<int64_t>(input_symbols_->NumSymbols()) &&
                          key.width() > 0 && key.height() > 0;
    // A key without a symbol is kept too, because `AddKeyOffsets` can still take the place of a
    // tap from it.
    keys_.push_back({key.code(),
                     is_known ? first_key_feature_ + 2 * static_cast<int32_t>(symbol) : -1, key.x(),
                     key.y(), key.width(), key.height()});
  }
  keyboard_ = decoder::Keyboard::Create(layout);
  // The old shape was computed on the old keyboard. `UpdateSequence` then takes the stroke from
  // its start again, even in the middle of it.
  sequence_ = nullptr;
}

// Point i of the sequence must be point i of the segment, since `AddShape` looks it up by that
// index. So the sequence either begins with the whole segment or takes in just the points from
// `first_point` on.
void TouchDataFeatureExtractor::UpdateSequence(const TouchData& segment, int32_t first_point) {
  if (!options_.use_touch_sequence_features()) return;
  if (first_point == 0 || sequence_ == nullptr) {
    sequence_ = std::make_unique<decoder::TouchFeatureSequence>(segment, 0, 0.0f);
  } else {
    sequence_->AddPoints(segment, first_point, 0);
  }
  sequence_->Compute(*keyboard_, options_.touch_sequence_params());
}

std::vector<FeatureFrame> TouchDataFeatureExtractor::ExtractFeatures(
    const std::vector<TouchData>& segments, int32_t first_segment, int32_t first_point) {
  std::vector<FeatureFrame> frames;
  if (keyboard_ == nullptr || segments.empty()) return frames;
  int64_t last_time = TimeBefore(segments, first_segment, first_point);
  for (int32_t s = first_segment; s < static_cast<int32_t>(segments.size()); ++s, first_point = 0) {
    const TouchData& segment = segments[s];
    if (segment.touch_points().empty()) continue;
    UpdateSequence(segment, first_point);
    // The first point looked at in each stroke is used whatever its distance, also when a call
    // goes on within a stroke.
    int32_t last_used = -1;
    for (int32_t p = first_point; p < segment.touch_points_size(); ++p) {
      const TouchPoint& point = segment.touch_points(p);
      if (!IsUsed(segment, last_used, p)) continue;
      int32_t copies = segment.is_gesture() ? options_.gesture_feature_replication()
                                            : options_.tap_feature_replication();
      if (point.tapped_code() == kSpace) copies = 1;
      // With two copies for a tap, "a s" gives frames for points 0, 0, 1, 2, 2: the space gets
      // one.
      frames.insert(frames.end(), copies, {Describe(point, p, last_time), s, p});
      last_used = p;
      // Passed-over samples don't move `last_time`, so the next frame counts the whole time since
      // the last used one.
      last_time = point.time();
    }
  }
  return frames;
}

// Samples of a gesture that lie close together add nothing, but its end does.
bool TouchDataFeatureExtractor::IsUsed(const TouchData& segment, int32_t last_used,
                                       int32_t point) const {
  // Distance is measured from the last used sample, not the last one seen. With keys 100 wide and
  // a minimum of 0.6, samples 25 apart are used at 0 and then at 75, the first to reach 60.
  if (last_used < 0 || !segment.is_gesture()) return true;
  const TouchPoint& here = segment.touch_points(point);
  const TouchPoint& last = segment.touch_points(last_used);
  return std::hypot(here.x() - last.x(), here.y() - last.y()) >=
             key_width_ * options_.min_sample_distance() ||
         here.action() == decoder::ACTION_UP;
}

std::vector<float> TouchDataFeatureExtractor::Describe(const TouchPoint& point, int32_t index,
                                                       int64_t last_time) const {
  std::vector<float> features(num_features_);
  // An action above 3 is counted as 3, so exactly one of the four places is 1.
  features[std::clamp<int32_t>(point.action(), 0, 3)] = 1;
  float time = 0;
  // Another stroke may carry earlier times, so a negative difference counts as 0. A difference of
  // 20 at a scale of 0.001 gives 0.02, and the maximum caps long pauses.
  if (options_.use_time_feature()) {
    time =
        static_cast<float>(std::max<int64_t>(point.time() - last_time, 0)) * options_.time_scale();
  }
  features[kTimeFeature] = std::min(time, options_.max_time_feature());
  if (options_.use_touch_sequence_features()) AddShape(index, &features);
  AddKeyOffsets(point, &features);
  return features;
}

void TouchDataFeatureExtractor::AddShape(int32_t index, std::vector<float>* features) const {
  // The four shape values stay 0 for such a point.
  if (index >= sequence_->size()) {
    LOG(WARNING) << "More touch points in TouchData than added to TouchSequence. touchpoint_index: "
                 << index << " touch_sequence size: " << sequence_->size();
    return;
  }
  const decoder::TouchFeaturePoint& point = sequence_->points()[index];
  float* const shape = features->data() + kShapeFeature;
  shape[0] = point.is_corner;
  shape[1] = point.is_pause;
  // A single NaN in the input would spread through the network's sums.
  shape[2] = std::isnan(point.direction) ? 0 : point.direction;
  shape[3] = std::isnan(point.curvature) ? 0 : point.curvature;
}

void TouchDataFeatureExtractor::AddKeyOffsets(const TouchPoint& point,
                                              std::vector<float>* features) const {
  float x = point.x(), y = point.y();
  // The lookup covers keys without a symbol as well. If no key has the code, the coordinates stay
  // as they came.
  if (!point.has_x() || !point.has_y() || x < 0 || y < 0) {  // a tap that counts by its code
    const auto key = std::find_if(keys_.begin(), keys_.end(), [&point](const KeyPlace& place) {
      return place.code == point.tapped_code();
    });
    if (key != keys_.end()) {
      x = key->x;
      y = key->y;
    }
  }
  // Written as a negation so that NaN is turned away too; all offsets then stay 0.
  if (!(x > kNowhere && y > kNowhere)) return;
  // Offsets count in widths and heights of the key itself: half a width right of a key and one
  // height below it gives 0.5 and 1. If two keys share a symbol, the later one stands.
  for (const KeyPlace& key : keys_) {
    if (key.feature < 0) continue;
    (*features)[key.feature] = (x - key.x) / key.width;
    (*features)[key.feature + 1] = (y - key.y) / key.height;
  }
}

}  // namespace spatial_model
}  // namespace keyboard
