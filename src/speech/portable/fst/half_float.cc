/*
 * Converts between 32-bit and 16-bit floats by moving their sign, exponent and mantissa bits. Both
 * directions treat subnormal halves apart, because these have no implicit leading bit.
 */
#include "speech/portable/fst/half_float.h"

#include <cstring>

namespace speech {
namespace {

constexpr int kMantissaShift = 13;  // the mantissas have 23 and 10 bits
// The exponent biases are 127 and 15.
constexpr int kBiasDifference = 112;

}  // namespace

uint16_t FloatToHalf(float value) {
  uint32_t bits;
  std::memcpy(&bits, &value, sizeof bits);
  const uint32_t sign = bits >> 31 << 15;
  const int exponent = bits >> 23 & 0xFF;
  const uint32_t mantissa = bits >> kMantissaShift & 0x3FF;

  // Zeros and subnormal floats, far below the smallest half, become zero with their sign.
  if (exponent == 0) return sign;
  if (exponent <= kBiasDifference) {
    // For 2^-24 the exponent is 103 and the shift 10, so 0x400 becomes 1. Shifting by 32 or more
    // would be undefined.
    const int shift = kBiasDifference + 1 - exponent;
    return sign | (shift < 32 ? (mantissa | 0x400) >> shift : 0);
  }
  if (exponent == 255) return sign | 0x7C00 | mantissa;
  if (exponent > kBiasDifference + 30) return sign | 0x7C00;
  return sign | (exponent - kBiasDifference) << 10 | mantissa;
}

float HalfToFloat(uint16_t half) {
  const uint32_t sign = static_cast<uint32_t>(half >> 15) << 31;
  uint32_t exponent = half >> 10 & 0x1F;
  uint32_t mantissa = static_cast<uint32_t>(half & 0x3FF) << kMantissaShift;

  if (exponent == 31) {
    exponent = 255;
  } else if (exponent != 0) {
    exponent += kBiasDifference;
  } else if (mantissa != 0) {
    // Shifts until the implicit bit appears: half 0x0001 takes ten steps, which leaves exponent
    // 103, that is 2^-24.
    for (exponent = kBiasDifference + 1; (mantissa & 1 << 23) == 0; --exponent) mantissa <<= 1;
    mantissa &= ~(1 << 23);
  }
  const uint32_t bits = sign | exponent << 23 | mantissa;
  float value;
  std::memcpy(&value, &bits, sizeof value);
  return value;
}

}  // namespace speech
