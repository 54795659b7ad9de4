#ifndef INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_FEATURE_EXTRACTOR_H_
#define INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_FEATURE_EXTRACTOR_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/base/touch-feature-sequence.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/spatial_model/input_statistics.pb.h"
#include "inputmethod/keyboard/spatial_model/neural_spatial_model.pb.h"

namespace keyboard {
namespace spatial_model {

// Brings features to mean 0 and deviation 1, as the samples had them that a network learnt from.
class InputStatistics {
 public:
  explicit InputStatistics(const InputStatisticsProto& proto);

  // 0 for statistics that can't be used.
  int32_t num_features() const { return static_cast<int32_t>(means_.size()); }
  void Normalize(std::vector<float>* features) const;

 private:
  std::vector<float> means_;
  std::vector<float> deviations_;
};

// The input of the network for one touch point, which may need several steps.
struct FeatureFrame {
  std::vector<float> features;
  int32_t segment;
  int32_t point;
};

// Describes touch points to a network: what kind of touch, when, the shape of the trace there, and
// where the point lies from each key that the network knows.
class TouchDataFeatureExtractor {
 public:
  // Null after an ERROR line when the options don't fit the symbols.
  static std::unique_ptr<TouchDataFeatureExtractor> Create(
      const ::fst::SymbolTable& input_symbols, const NeuralSpatialModelOptions& options);

  int32_t num_features() const { return num_features_; }
  void UpdateKeyboardLayout(const decoder::KeyboardLayout& layout);
  // False without a layout, and for one whose keys are all left out.
  bool has_keyboard() const { return keyboard_ != nullptr; }

  // The points from one of `segments` on, up to the last point of the last segment. A segment goes
  // on where it ended in the last call, or begins at its point 0. Empty without a keyboard.
  std::vector<FeatureFrame> ExtractFeatures(const std::vector<decoder::TouchData>& segments,
                                            int32_t first_segment, int32_t first_point);

 private:
  struct KeyPlace {
    int32_t code;
    int32_t feature;  // of its offset in x; that in y follows. -1 for a key without symbol
    float x, y, width, height;
  };

  TouchDataFeatureExtractor(const ::fst::SymbolTable& input_symbols,
                            const NeuralSpatialModelOptions& options);

  void UpdateSequence(const decoder::TouchData& segment, int32_t first_point);
  bool IsUsed(const decoder::TouchData& segment, int32_t last_used, int32_t point) const;
  std::vector<float> Describe(const decoder::TouchPoint& point, int32_t index,
                              int64_t last_time) const;
  void AddShape(int32_t index, std::vector<float>* features) const;
  void AddKeyOffsets(const decoder::TouchPoint& point, std::vector<float>* features) const;

  const std::unique_ptr<::fst::SymbolTable> input_symbols_;
  const int64_t space_symbol_;
  const FeatureExtractorOptions options_;
  const int32_t first_key_feature_;
  const int32_t num_features_;
  float key_width_ = 0;
  std::vector<KeyPlace> keys_;
  std::unique_ptr<decoder::Keyboard> keyboard_;
  std::unique_ptr<decoder::TouchFeatureSequence> sequence_;
};

}  // namespace spatial_model
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_FEATURE_EXTRACTOR_H_
