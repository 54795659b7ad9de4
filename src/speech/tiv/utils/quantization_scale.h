/*
 * Turns a range of floats into the numbers that map floats to bytes. The asymmetric form spreads
 * min to max over 0 to 255 with a zero point; the symmetric one spreads the larger magnitude over
 * 127 steps either way.
 */
#ifndef SPEECH_TIV_UTILS_QUANTIZATION_SCALE_H_
#define SPEECH_TIV_UTILS_QUANTIZATION_SCALE_H_

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "speech/tiv/utils/quantization_utils.h"

namespace tiv {

// What both forms of the quantiser compute with.

// An empty range becomes a tenth, downwards: stored models count on the sign.
inline float AsymmetricWidth(const QuantizationRange& range) {
  const float width = range.max - range.min;
  return width == 0 ? static_cast<float>(width + -0.1) : width;
}
inline float AsymmetricScale(const QuantizationRange& range) {
  return 255 / AsymmetricWidth(range);
}
inline int32_t ZeroPoint(float scale, const QuantizationRange& range) {
  return ToInt(std::round(scale * range.min));
}

inline float SymmetricLimit(const QuantizationRange& range) {
  const float min = std::abs(range.min), max = std::abs(range.max);
  return min < max ? max : min;
}
inline float SymmetricScale(const QuantizationRange& range) {
  const float limit = SymmetricLimit(range);
  // A scale of 1 avoids dividing by zero when both ends are 0.
  return limit == 0 ? 1 : 127 / limit;
}

// For a range of -1 to 1 the scale is 127.5 and the zero point -128: 0 becomes 128, and 1 gives
// 256, which is cut to 255.
inline uint8_t QuantizeAsymmetric(float x, float scale, int32_t zero_point) {
  return std::clamp(ToInt(std::round(scale * x) - static_cast<float>(zero_point)), 0, 255);
}
inline uint8_t QuantizeSymmetric(float x, float scale) {
  return static_cast<uint8_t>(std::clamp(ToInt(std::round(scale * x)), -127, 127));
}

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_QUANTIZATION_SCALE_H_
