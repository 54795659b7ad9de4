#ifndef SPEECH_PORTABLE_FST_HALF_FLOAT_H_
#define SPEECH_PORTABLE_FST_HALF_FLOAT_H_

#include <cstdint>

namespace speech {

// IEEE 754 binary16 values, as which compact FSTs store weights.

constexpr float kMinHalfSubnormal = 0x1p-24f;
constexpr float kMinHalfNormal = 0x1p-14f;
constexpr float kMaxHalf = 65504.0f;

// Truncates toward zero. Magnitudes from 65536 up become infinite.
uint16_t FloatToHalf(float value);
float HalfToFloat(uint16_t half);

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_HALF_FLOAT_H_
