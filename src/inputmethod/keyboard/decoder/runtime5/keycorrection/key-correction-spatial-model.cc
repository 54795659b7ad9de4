/*
 * Scores how well a point fits the keys around it. The constructor turns each key of the layout
 * into a KeyGaussian and lists its neighbours, both under the key's index in the layout, so the
 * indices that FindKeyAt returns can be passed straight to GetNearestKeyIndexAndScores. After that
 * nothing changes, but the layout is still read by reference. Distances are compared as squares
 * throughout, which saves the roots.
 */
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-spatial-model.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-utils.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {
namespace {

// Touches scatter beyond the key that they are meant for.
constexpr float kSizeFactor = 1.5;
// Keys are neighbours when less than this part of a squared key size lies between them.
constexpr float kNeighbourFactor = 0.22;

float Square(float x) { return x * x; }

// The distance between two intervals, given by their centres and lengths.
float Gap(float a, float a_size, float b, float b_size) {
  // Overlapping or touching intervals give 0: centres 5 and 15 with lengths of 10 touch, while
  // centres 5 and 25 leave a gap of 10.
  return std::max(0.0f, std::abs(a - b) - (a_size + b_size) / 2);
}

float SquaredDistance(const Key& a, const Key& b) {
  return Square(Gap(a.x(), a.width(), b.x(), b.width())) +
         Square(Gap(a.y(), a.height(), b.y(), b.height()));
}

// A point is treated as an interval of length 0, so a point inside the key has distance 0.
float SquaredDistance(const Key& key, float x, float y) {
  return Square(Gap(key.x(), key.width(), x, 0)) + Square(Gap(key.y(), key.height(), y, 0));
}

}  // namespace

// 1 within the core, falling off as a normal distribution from its nearer end. With a variance of
// 3.3675, a point 4 units outside gets exp(-8 / 3.3675), about 0.093.
double KeyGaussian::Axis::Factor(float position) const {
  const float distance = std::max({core_begin - position, position - core_end, 0.0f});
  return std::exp(-0.5 * distance * distance / variance);
}

KeyGaussian::Axis KeyGaussian::MakeAxis(float center, float size, float most_common_size,
                                        double variance) {
  // Half of what the key exceeds the common size by goes to each side of the centre. A key of
  // common size or smaller has a core of a single point, which makes it a plain normal
  // distribution.
  const double core = std::max(0.0, (static_cast<double>(size) - most_common_size) / 2);
  return {static_cast<float>(center - core), static_cast<float>(center + core), variance};
}

KeyGaussian KeyGaussian::VariableKeysizeGaussianEstimator(const Key& key, float most_common_width,
                                                          float most_common_height,
                                                          float width_multiplier,
                                                          float height_multiplier) {
  CHECK(key.width() > 0);
  CHECK(key.height() > 0);
  CHECK(most_common_width > 0);
  CHECK(most_common_height > 0);
  // The variance grows with the size of the key only up to the common size; beyond that the flat
  // core takes over, so a very wide key does not become blurred at its edges.
  const double x_variance =
      (1.68 + 0.0075 * Square(std::min(key.width(), most_common_width))) * width_multiplier;
  const double y_variance =
      (1.33 + 0.0108 * Square(std::min(key.height(), most_common_height))) * height_multiplier;
  KeyGaussian gaussian;
  gaussian.x_ = MakeAxis(key.x(), key.width(), most_common_width, x_variance);
  gaussian.y_ = MakeAxis(key.y(), key.height(), most_common_height, y_variance);
  // Depends on the variances alone, so a key with a wide core is as high over the whole core as a
  // key of common size is at its centre.
  gaussian.normalizer_ = 1 / (2 * M_PI * std::sqrt(x_variance * y_variance));
  return gaussian;
}

KeyCorrectionSpatialModel::KeyCorrectionSpatialModel(const KeyboardLayout& layout,
                                                     float width_multiplier,
                                                     float height_multiplier)
    : keyboard_layout_(layout),
      reach_(Square(std::min(layout.key_width(), layout.key_height()))),
      neighbours_(layout.keys_size()) {
  // A copy, because the enlarged sizes must not reach the layout, which FindKeyAt and the
  // neighbour search use with the true sizes. Excluded and special keys get an entry as well, or
  // the indices would no longer match the layout.
  for (Key key : layout.keys()) {
    key.set_width(key.width() * kSizeFactor);
    key.set_height(key.height() * kSizeFactor);
    gaussians_.push_back(KeyGaussian::VariableKeysizeGaussianEstimator(
        key, layout.key_width() * kSizeFactor, layout.key_height() * kSizeFactor, width_multiplier,
        height_multiplier));
  }
  for (int i = 0; i < layout.keys_size(); ++i) {
    if (layout.keys(i).exclude_from_decoding()) continue;
    for (int k = 0; k < layout.keys_size(); ++k) {
      const Key& other = layout.keys(k);
      // Being a neighbour is not mutual: a special key can have neighbours but is not one itself.
      // For keys of 10 by 10 the limit is 22, a gap of about 4.7.
      if (k != i && !KeyCorrectionUtils::IsFunctionalKey(other) && !other.exclude_from_decoding() &&
          SquaredDistance(layout.keys(i), other) < kNeighbourFactor * reach_) {
        neighbours_[i].push_back(k);
      }
    }
  }
}

// Where keys overlap, the first one in the layout's order wins.
int KeyCorrectionSpatialModel::FindKeyAt(float x, float y) const {
  for (int i = 0; i < keyboard_layout_.keys_size(); ++i) {
    const Key& key = keyboard_layout_.keys(i);
    if (!key.exclude_from_decoding() && KeyCorrectionUtils::IsPointInsideKey(key, x, y)) return i;
  }
  return -1;
}

// The tapped key must be a valid index, not the -1 of FindKeyAt. It comes first in the result and
// is scored at any distance.
KeyCorrectionSpatialModel::KeyScores KeyCorrectionSpatialModel::GetNearestKeyIndexAndScores(
    float x, float y, int tapped_key) const {
  VLOG(2) << KeyCorrectionUtils::DebugString(keyboard_layout_);
  VLOG(2) << "Primary key: " << KeyCorrectionUtils::DebugString(keyboard_layout_.keys(tapped_key));
  KeyScores scores = {{tapped_key, gaussians_[tapped_key].Score(x, y)}};
  for (const int neighbour : neighbours_[tapped_key]) {
    // Being beside the tapped key is not enough, the point must be near as well. With keys of 10
    // by 10, a tap at the far left edge of "q" is 10 units from "w", and 100 < 100 fails.
    if (SquaredDistance(keyboard_layout_.keys(neighbour), x, y) < reach_) {
      scores.emplace_back(neighbour, gaussians_[neighbour].Score(x, y));
    }
  }
  return scores;
}

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard
