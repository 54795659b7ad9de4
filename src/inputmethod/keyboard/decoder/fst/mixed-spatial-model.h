/*
 * Lets two spatial models pass for one by forwarding calls to whichever is selected. Frame numbers
 * and costs belong to the selected model alone, so SelectSecondModel has to come before
 * ComputeScores, and frames scored before a switch are not carried over. The layout and the
 * spatial weight do not follow the selection: each goes to one fixed model.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MIXED_SPATIAL_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MIXED_SPATIAL_MODEL_H_

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/spatial_model/spatial-model.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Two spatial models: one for taps, one for gestures. The one at hand answers everything about
// frames; it is reset when the other takes over.
class MixedSpatialModel : public SpatialModel {
 public:
  // Neither model may be null, as both are used without a test. current_ has to read first_, not
  // the parameter, which is empty after the move; this works because first_ is declared before it.
  MixedSpatialModel(std::unique_ptr<SpatialModel> first, std::unique_ptr<SpatialModel> second)
      : first_(std::move(first)), second_(std::move(second)), current_(first_.get()) {}

  void SelectSecondModel(bool is_gesture) override {
    SpatialModel* const chosen = is_gesture ? second_.get() : first_.get();
    // Selecting the same model again must not reset it, or the frames that an incremental
    // ComputeScores builds on would be lost.
    if (chosen == current_) return;
    current_->Reset();
    current_ = chosen;
  }
  // Clears both models but leaves the selection as it is.
  void Reset() override {
    first_->Reset();
    second_->Reset();
  }
  bool IsMixed() const override { return true; }
  std::string Name() const override { return "Mixed_" + first_->Name() + "_" + second_->Name(); }

  // The first model got its layout when it was made.
  void SetKeyboardLayout(const KeyboardLayout& layout) override {
    second_->SetKeyboardLayout(layout);
  }
  // Reading and setting both go to the first model, even while the second is selected.
  float GetSpatialWeight() const override { return first_->GetSpatialWeight(); }
  void SetSpatialWeight(float weight) override { first_->SetSpatialWeight(weight); }

  int32_t NumLabels() const override { return current_->NumLabels(); }
  const uint8_t* LabelProperties() const override { return current_->LabelProperties(); }
  float StayCost(int32_t frame, int32_t label) const override {
    return current_->StayCost(frame, label);
  }
  float AdvanceCost(int32_t frame, int32_t label) const override {
    return current_->AdvanceCost(frame, label);
  }
  bool DirectAdvanceForAllKeys() const override { return current_->DirectAdvanceForAllKeys(); }
  const float* SpecialLabelCosts(int32_t frame) const override {
    return current_->SpecialLabelCosts(frame);
  }
  const float* InitialSpecialLabelCosts(int32_t frame) const override {
    return current_->InitialSpecialLabelCosts(frame);
  }
  bool HasHoldCosts() const override { return current_->HasHoldCosts(); }
  float HoldCost(int32_t frame) const override { return current_->HoldCost(frame); }
  int32_t InputTypeIndex(int32_t frame) const override { return current_->InputTypeIndex(frame); }
  float BeamAdjustment(int32_t frame) const override { return current_->BeamAdjustment(frame); }
  void SetElapsedTime(int64_t milliseconds) override { current_->SetElapsedTime(milliseconds); }

  bool ComputeScores(const TouchPointRange& range, bool incremental) override {
    return current_->ComputeScores(range, incremental);
  }
  int32_t NumFrames() const override { return current_->NumFrames(); }
  int32_t NumFramesBeforeGesture(bool after_letter) const override {
    return current_->NumFramesBeforeGesture(after_letter);
  }
  void ReleaseFramesUpTo(int32_t frame) override { current_->ReleaseFramesUpTo(frame); }
  int32_t PointOfFrame(int32_t frame) const override { return current_->PointOfFrame(frame); }
  int32_t FrameOfPoint(int32_t point) const override { return current_->FrameOfPoint(point); }

 private:
  const std::unique_ptr<SpatialModel> first_;
  const std::unique_ptr<SpatialModel> second_;
  // Not owned: points to first_ or second_, which are const and so keep their models for the life
  // of this object.
  SpatialModel* current_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MIXED_SPATIAL_MODEL_H_
