#ifndef SPEECH_TIV_UTILS_ARM_NEON_BYTE_KERNELS_H_
#define SPEECH_TIV_UTILS_ARM_NEON_BYTE_KERNELS_H_

#include <cstdint>

#include "speech/tiv/utils/quantization_utils.h"

namespace tiv {

// The sums behind products of 8-bit matrices, modulo 2^32, eight bytes and more at a time. Signed
// bytes must not hold -128.

uint32_t NeonUint8Dot(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset,
                      int32_t n);
uint32_t NeonInt8Dot(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset,
                     int32_t n);
void NeonUint8AddScaled(const uint8_t* x, int32_t offset, uint32_t factor, int32_t n,
                        uint32_t* sums);
void NeonInt8AddScaled(const uint8_t* x, int32_t offset, uint32_t factor, int32_t n,
                       uint32_t* sums);

// Rounds by adding a half, so that 0.49999997 becomes 1; what is left after groups of eight is
// rounded like everywhere.
void NeonQuantizeVector(const float* values, int32_t n, int32_t type,
                        const QuantizationRange& range, uint8_t* out);

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_ARM_NEON_BYTE_KERNELS_H_
