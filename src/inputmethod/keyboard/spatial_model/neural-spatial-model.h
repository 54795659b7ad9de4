#ifndef INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_H_
#define INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_H_

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/spatial_model/feature-extractor.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/key_pair_labels.h"
#include "speech/tiv/inference_engine.h"

namespace keyboard {
namespace spatial_model {

// Has a network read the touches: for each touch point it says how likely each character is, a
// space, or nothing new ("blank").
//
// A touch point gives one frame or more. Between two strokes stands a frame that allows a space.
// Only the frames of the last call are kept; they keep their numbers.
class NeuralSpatialModel : public decoder::fst::SpatialModel {
 public:
  // What the host's parameters put in place of the model's own options.
  struct Overrides {
    bool has_skip_silence_cost = false;
    float skip_silence_cost = 0;
    float spatial_score_scale = 0;  // above 0
  };

  // Null after an ERROR line for a model whose parts don't fit together. `serializer` must outlive
  // the model.
  static std::unique_ptr<NeuralSpatialModel> Create(const NeuralSpatialModelSerializer* serializer,
                                                    const Overrides& overrides);

  void Reset() override;
  int32_t NumLabels() const override { return labels_.TableSize(); }
  const uint8_t* LabelProperties() const override { return properties_.data(); }
  float StayCost(int32_t frame, int32_t label) const override { return Cost(frame, label, true); }
  float AdvanceCost(int32_t frame, int32_t label) const override {
    return Cost(frame, label, false);
  }
  bool DirectAdvanceForAllKeys() const override { return true; }
  const float* SpecialLabelCosts(int32_t frame) const override;
  const float* InitialSpecialLabelCosts(int32_t frame) const override {
    return SpecialLabelCosts(frame);
  }
  bool HasHoldCosts() const override { return true; }
  float HoldCost(int32_t frame) const override;
  int32_t InputTypeIndex(int32_t frame) const override { return IsGestureFrame(frame) ? 0 : 1; }

  bool ComputeScores(const decoder::TouchPointRange& range, bool incremental) override;
  int32_t NumFrames() const override { return first_frame_ + static_cast<int32_t>(frames_.size()); }
  int32_t NumFramesBeforeGesture(bool /*after_letter*/) const override { return 1; }
  void SetKeyboardLayout(const decoder::KeyboardLayout& layout) override;
  float GetSpatialWeight() const override { return options_.tap_special_cost_3(); }
  void SetSpatialWeight(float weight) override;
  std::string Name() const override { return "NSM_" + options_.name_suffix(); }

 private:
  static constexpr int32_t kNoSegment = -1;
  using SpecialCosts = std::array<float, speech_decoder::keyboard::kNumSpecialLabels>;

  // What the network says of a touch point: a number for each of its output symbols, above all that
  // is less likely.
  struct Frame {
    std::vector<float> values;
    int32_t segment;  // kNoSegment between two strokes
    int32_t point;
    bool is_gesture;
  };

  NeuralSpatialModel(const NeuralSpatialModelSerializer* serializer, const Overrides& overrides,
                     std::unique_ptr<TouchDataFeatureExtractor> extractor,
                     std::unique_ptr<tiv::InferenceEngine> engine);

  void FindOutputsOfKeys();
  void MakeSeparator(const Overrides& overrides);
  void FillSpecialCosts();

  void AddFrames(int32_t first_segment, int32_t first_point);
  bool NeedsSeparator(const FeatureFrame& next) const;
  void FinishFrame(size_t index);
  void KeepTappedCode(size_t index);
  void PromoteRunnerUp(std::vector<float>* values) const;
  void FinishGestureFrame(const decoder::TouchPoint& point, std::vector<float>* values) const;
  void FinishTapFrame(std::vector<float>* values) const;

  const Frame* Find(int32_t frame) const;
  bool IsGestureFrame(int32_t frame) const;
  float Cost(int32_t frame, int32_t label, bool is_entry) const;
  float LiteralCost(const Frame& frame, int32_t label, bool is_entry) const;
  bool IsTypedKey(const Frame& frame, int32_t label) const;
  bool BeginsPoint(const Frame& frame) const;
  const decoder::TouchPoint& PointOf(const Frame& frame) const;
  bool IsOffKeyboard(const decoder::TouchPoint& point) const;

  const NeuralSpatialModelSerializer& serializer_;
  const std::unique_ptr<TouchDataFeatureExtractor> extractor_;
  const std::unique_ptr<tiv::InferenceEngine> engine_;
  const InputStatistics statistics_;
  const speech_decoder::keyboard::KeyPairLabels labels_;
  NeuralSpatialModelOptions options_;
  const int32_t blank_;  // outputs
  const int32_t space_;
  std::vector<int32_t> outputs_;  // of each key, -1 for none
  std::vector<int32_t> characters_;
  std::vector<uint8_t> properties_;
  std::vector<float> separator_;
  SpecialCosts tap_costs_, gesture_costs_;

  decoder::KeyboardLayout layout_;
  std::vector<decoder::TouchData> segments_;
  std::vector<Frame> frames_;
  int32_t first_frame_ = 0;
};

}  // namespace spatial_model
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_H_
