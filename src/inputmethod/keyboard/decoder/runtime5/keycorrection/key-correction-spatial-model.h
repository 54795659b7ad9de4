#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_SPATIAL_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_SPATIAL_MODEL_H_

#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {

// Where people hit who mean a key: a normal distribution around its centre, or around the middle
// part of a key that is larger than most.
class KeyGaussian {
 public:
  // All sizes must be above 0. The multipliers stretch the variances.
  static KeyGaussian VariableKeysizeGaussianEstimator(const Key& key, float most_common_width,
                                                      float most_common_height,
                                                      float width_multiplier,
                                                      float height_multiplier);

  // The density is the product of these, so that a grid of points needs few exponentials.
  double XFactor(float x) const { return x_.Factor(x); }
  double YFactor(float y) const { return y_.Factor(y); }
  float Score(float x, float y) const { return normalizer_ * XFactor(x) * YFactor(y); }
  double normalizer() const { return normalizer_; }

 private:
  struct Axis {
    float core_begin, core_end;  // without any loss
    double variance;

    double Factor(float position) const;
  };
  static Axis MakeAxis(float center, float size, float most_common_size, double variance);

  Axis x_;
  Axis y_;
  double normalizer_;
};

// Which keys a tap may have been meant for, and how well it fits each of them. Immutable.
class KeyCorrectionSpatialModel {
 public:
  // All sizes in the layout must be above 0. The layout must outlive the model.
  KeyCorrectionSpatialModel(const KeyboardLayout& layout, float width_multiplier,
                            float height_multiplier);

  // -1 when the point lies in no key that may be corrected.
  int FindKeyAt(float x, float y) const;

  // The tapped key, then those of its neighbours that the point is close to.
  using KeyScores = std::vector<std::pair<int, float>>;
  KeyScores GetNearestKeyIndexAndScores(float x, float y, int tapped_key) const;

  const std::vector<int>& neighbours(int key) const { return neighbours_[key]; }
  const KeyGaussian& gaussian(int key) const { return gaussians_[key]; }

 private:
  const KeyboardLayout& keyboard_layout_;
  const float reach_;  // squared
  std::vector<KeyGaussian> gaussians_;
  std::vector<std::vector<int>> neighbours_;
};

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_SPATIAL_MODEL_H_
