#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_MODEL_H_

#include <fst/symbol-table.h>

#include <array>
#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/base/touch-feature-sequence.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-labels.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Scores touches by geometry: how near they lie to a key, and for a gesture also where it comes
// from.
//
// A tap is a frame, and so is the way from one tap to the next; a gesture has a frame for each of
// its samples. Two separator frames stand for a space, three if spaces may slip into words. A frame
// is an array with the cost of every label, so that the search only looks up.
class BikeyModel : public SpatialModel {
 public:
  BikeyModel(const KeyboardLayout& layout, const BikeyModelParams& params,
             const ::fst::SymbolTable& key_symbols);

  // Behind a word that passes this test the space was meant. Any other space may have slipped into
  // a word, if that has a cost.
  void set_is_usual_word(std::function<bool(std::string_view)> test) {
    is_usual_word_ = std::move(test);
  }

  void Reset() override;
  int32_t NumLabels() const override { return static_cast<int32_t>(properties_.size()); }

  const uint8_t* LabelProperties() const override { return properties_.data(); }
  float StayCost(int32_t frame, int32_t label) const override;
  float AdvanceCost(int32_t frame, int32_t label) const override;
  bool DirectAdvanceForAllKeys() const override { return false; }
  const float* SpecialLabelCosts(int32_t frame) const override;
  const float* InitialSpecialLabelCosts(int32_t frame) const override;
  bool HasHoldCosts() const override { return false; }
  float HoldCost(int32_t frame) const override;
  int32_t InputTypeIndex(int32_t frame) const override { return IsGestureFrame(frame) ? 0 : 1; }
  float BeamAdjustment(int32_t frame) const override;
  void SetElapsedTime(int64_t milliseconds) override { elapsed_ms_ = milliseconds; }

  bool ComputeScores(const TouchPointRange& range, bool incremental) override;
  int32_t NumFrames() const override {
    return num_released_ + static_cast<int32_t>(frames_.size());
  }
  int32_t NumFramesBeforeGesture(bool after_letter) const override { return after_letter ? 2 : 0; }
  void SetKeyboardLayout(const KeyboardLayout& layout) override;
  float GetSpatialWeight() const override { return special_costs_.tap[kSpatialWeight]; }
  void SetSpatialWeight(float weight) override { special_costs_.tap[kSpatialWeight] = weight; }
  void ReleaseFramesUpTo(int32_t frame) override;
  std::string Name() const override { return "Bikey_0"; }
  int32_t PointOfFrame(int32_t frame) const override;
  int32_t FrameOfPoint(int32_t point) const override;

 private:
  using LabelCosts = std::vector<float>;
  static constexpr int kSpatialWeight = 2;  // its place among the costs of special labels

  // The costs of the special labels.
  struct SpecialCosts {
    std::array<float, speech_decoder::keyboard::kNumSpecialLabels> tap;
    std::array<float, speech_decoder::keyboard::kNumSpecialLabels> gesture;
  };

  struct Tap;
  struct KeyCosts;

  void FillSpecialCosts();
  void FillFixedFrames();
  void FillProperties();
  void FillGestureCosts();
  void FindCodes();

  bool IsGestureFrame(int32_t frame) const {
    return frame >= 0 && frame < static_cast<int32_t>(is_gesture_.size()) && is_gesture_[frame];
  }
  const float* FrameCosts(int32_t frame) const;
  const float* CostsOf(const SpecialCosts& costs, int32_t frame) const {
    return IsGestureFrame(frame) ? costs.gesture.data() : costs.tap.data();
  }

  bool AppendStrokes(const TouchPointRange& range);
  float MinSampleDistance() const;
  bool ExtendLastStroke(const TouchPointRange& range);
  void ScoreAllStrokes(const TouchPointRange& range);
  void ScorePoints(int first);
  void ScoreTaps(int first);
  void ScoreGesture(int first);

  void AddFrame(const LabelCosts& costs, bool is_gesture);
  LabelCosts* AddOwnedFrame(LabelCosts costs, bool is_gesture);
  void AddSeparator();
  void AddWordEnd();
  bool MayHaveSlipped(int space) const;
  void AddTap(int point, bool after_space);
  void AddWayToTap(int point);
  void AddGesturePoint(int point, bool at_end);

  Tap GetTap(int point) const;
  KeyCosts GetKeyCosts(int point) const;
  std::vector<float> GetPairCosts(int point, const KeyCosts& key_costs) const;

  BikeyModelParams params_;
  const std::unique_ptr<const ::fst::SymbolTable> key_symbols_;
  const int32_t silence_label_;                          // silence after no key
  std::function<bool(std::string_view)> is_usual_word_;  // may be empty
  SpecialCosts special_costs_;
  SpecialCosts initial_special_costs_;

  // What follows from the layout
  std::unique_ptr<Keyboard> keyboard_;  // null when no key can be decoded
  std::unique_ptr<BikeyLabels> labels_;
  std::vector<uint8_t> properties_;
  std::vector<int32_t> context_free_labels_;  // the label of the same key after no key
  absl::flat_hash_set<int32_t> known_codes_;
  absl::flat_hash_set<int32_t> near_space_codes_;
  // Frames that are always the same, and those that gesture frames start from.
  LabelCosts first_separator_;
  LabelCosts word_end_;  // a first separator that cannot be passed over
  LabelCosts second_separator_;
  LabelCosts after_space_;
  LabelCosts free_;
  LabelCosts gesture_ends_;
  LabelCosts gesture_middle_;

  // The current input
  std::vector<TouchData> strokes_;
  std::unique_ptr<TouchFeatureSequence> touches_;  // of the last stroke
  int first_point_ = 0;                            // where the last stroke starts in the input
  std::vector<LabelCosts> owned_frames_;
  std::vector<const float*> frames_;
  int32_t num_released_ = 0;
  std::vector<bool> is_gesture_;      // by frame
  std::vector<int32_t> point_marks_;  // the number of frames after each touch point
  int boundary_point_ = 0;            // the first point that is not committed yet
  int64_t elapsed_ms_ = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_BIKEY_BIKEY_MODEL_H_
