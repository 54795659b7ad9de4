/*
 * Computes dot products, scaled sums and quantized values of 8-bit vectors with NEON, eight
 * elements at a time, and finishes the remainder with scalar code. The intrinsics come through
 * SIMDe, whose native names are switched on by the macro. Sums end up as unsigned 32-bit numbers,
 * where overflow wraps alike in lanes and in scalar steps. Dot products leave the offsets out of
 * the loop and add their share at the end.
 */
#include "speech/tiv/utils/arm/neon_byte_kernels.h"

#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/arm/neon.h>

#include "speech/tiv/utils/quantization_scale.h"

namespace tiv {
namespace {

// Clears the low three bits: 13 becomes 8, and 7 becomes 0, which leaves it all to the scalar
// loop.
int32_t InEights(int32_t n) { return n & ~7; }

uint32_t AddLanes(uint32x4_t lanes) {
  return vgetq_lane_u32(lanes, 0) + vgetq_lane_u32(lanes, 1) + vgetq_lane_u32(lanes, 2) +
         vgetq_lane_u32(lanes, 3);
}
uint32_t AddLanes(int32x4_t lanes) { return AddLanes(vreinterpretq_u32_s32(lanes)); }

// The sum of (x + x_offset)(y + y_offset) from sums without the offsets.
uint32_t WithOffsets(uint32_t products, uint32_t xs, uint32_t x_offset, uint32_t ys,
                     uint32_t y_offset, uint32_t n) {
  // With x = 2, y = 3 and both offsets -1: 6 - 2 - 3 + 1 = 2, which is 1 * 2. Negative offsets
  // arrive as large unsigned numbers and wrap back to the right sum.
  return products + xs * y_offset + ys * x_offset + n * x_offset * y_offset;
}

// Two halves of eight numbers of 32 bits.
struct Eight {
  uint32x4_t low, high;
};

void AddScaled(const Eight& x, int32_t offset, uint32_t factor, uint32_t* sums) {
  const uint32x4_t offsets = vdupq_n_u32(offset);
  const uint32x4_t factors = vdupq_n_u32(factor);
  vst1q_u32(sums, vmlaq_u32(vld1q_u32(sums), vaddq_u32(x.low, offsets), factors));
  vst1q_u32(sums + 4, vmlaq_u32(vld1q_u32(sums + 4), vaddq_u32(x.high, offsets), factors));
}

int32x4_t RoundByHalves(float32x4_t x) {
  const uint32x4_t is_negative = vcltq_f32(x, vdupq_n_f32(0));
  // The conversion cuts toward zero, so the half takes the sign of x: 2.5 becomes 3 and -2.5
  // becomes -3.
  return vcvtq_s32_f32(vaddq_f32(x, vbslq_f32(is_negative, vdupq_n_f32(-0.5f), vdupq_n_f32(0.5f))));
}

int32x4_t Clamp(int32x4_t x, int32_t low, int32_t high) {
  return vminq_s32(vmaxq_s32(x, vdupq_n_s32(low)), vdupq_n_s32(high));
}

}  // namespace

uint32_t NeonUint8Dot(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset,
                      int32_t n) {
  uint32x4_t products = vdupq_n_u32(0), xs = products, ys = products;
  const int32_t eights = InEights(n);
  for (int32_t i = 0; i < eights; i += 8) {
    const uint8x8_t a = vld1_u8(x + i), b = vld1_u8(y + i);
    // The largest product, 255 * 255 = 65025, still fits 16 bits. The pairwise add then widens to
    // 32 bits, which leaves room for many steps.
    products = vpadalq_u16(products, vmull_u8(a, b));
    xs = vpadalq_u16(xs, vmovl_u8(a));
    ys = vpadalq_u16(ys, vmovl_u8(b));
  }
  uint32_t product_sum = AddLanes(products), x_sum = AddLanes(xs), y_sum = AddLanes(ys);
  for (int32_t i = eights; i < n; ++i) {
    product_sum += x[i] * y[i];
    x_sum += x[i];
    y_sum += y[i];
  }
  return WithOffsets(product_sum, x_sum, x_offset, y_sum, y_offset, n);
}

uint32_t NeonInt8Dot(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset,
                     int32_t n) {
  const auto* const a = reinterpret_cast<const int8_t*>(x);
  const auto* const b = reinterpret_cast<const int8_t*>(y);
  int32x4_t products = vdupq_n_s32(0), xs = products, ys = products;
  const int32_t eights = InEights(n);
  for (int32_t i = 0; i < eights; i += 8) {
    const int8x8_t a8 = vld1_s8(a + i), b8 = vld1_s8(b + i);
    products = vpadalq_s16(products, vmull_s8(a8, b8));
    xs = vpadalq_s16(xs, vmovl_s8(a8));
    ys = vpadalq_s16(ys, vmovl_s8(b8));
  }
  uint32_t product_sum = AddLanes(products), x_sum = AddLanes(xs), y_sum = AddLanes(ys);
  for (int32_t i = eights; i < n; ++i) {
    product_sum += a[i] * b[i];
    x_sum += a[i];
    y_sum += b[i];
  }
  return WithOffsets(product_sum, x_sum, x_offset, y_sum, y_offset, n);
}

void NeonUint8AddScaled(const uint8_t* x, int32_t offset, uint32_t factor, int32_t n,
                        uint32_t* sums) {
  const int32_t eights = InEights(n);
  for (int32_t i = 0; i < eights; i += 8) {
    const uint16x8_t wide = vmovl_u8(vld1_u8(x + i));
    AddScaled({vmovl_u16(vget_low_u16(wide)), vmovl_u16(vget_high_u16(wide))}, offset, factor,
              sums + i);
  }
  // The cast comes before the product, so that it wraps as unsigned and matches the lanes.
  for (int32_t i = eights; i < n; ++i) sums[i] += factor * static_cast<uint32_t>(x[i] + offset);
}

void NeonInt8AddScaled(const uint8_t* x, int32_t offset, uint32_t factor, int32_t n,
                       uint32_t* sums) {
  const auto* const a = reinterpret_cast<const int8_t*>(x);
  const int32_t eights = InEights(n);
  for (int32_t i = 0; i < eights; i += 8) {
    const int16x8_t wide = vmovl_s8(vld1_s8(a + i));
    // Widening keeps the sign and the reinterpretation keeps the bits: -3 becomes 2^32 - 3, which
    // adds and multiplies correctly modulo 2^32.
    AddScaled({vreinterpretq_u32_s32(vmovl_s16(vget_low_s16(wide))),
               vreinterpretq_u32_s32(vmovl_s16(vget_high_s16(wide)))},
              offset, factor, sums + i);
  }
  for (int32_t i = eights; i < n; ++i) sums[i] += factor * static_cast<uint32_t>(a[i] + offset);
}

void NeonQuantizeVector(const float* values, int32_t n, int32_t type,
                        const QuantizationRange& range, uint8_t* out) {
  const bool is_symmetric = type == SYMMETRIC_INT8;
  // For other types `out` stays as it was.
  if (!is_symmetric && type != ASYMMETRIC_UINT8) return;
  const float scale = is_symmetric ? SymmetricScale(range) : AsymmetricScale(range);
  const int32_t zero_point = is_symmetric ? 0 : ZeroPoint(scale, range);
  // -127 keeps the signed range even and leaves out -128, which the signed kernels do not take.
  const int32_t low = is_symmetric ? -127 : 0, high = is_symmetric ? 127 : 255;
  const auto quantize = [&](const float* x) {
    const int32x4_t rounded = RoundByHalves(vmulq_n_f32(vld1q_f32(x), scale));
    // Clamping has to come before narrowing, which just drops high bits. With scale 10 and zero
    // point -20, 1.26 goes to 12.6, 13 and then 33; a value of 30 gives 320 and is held at 255.
    return vmovn_s32(Clamp(vsubq_s32(rounded, vdupq_n_s32(zero_point)), low, high));
  };
  const int32_t eights = InEights(n);
  for (int32_t i = 0; i < eights; i += 8) {
    const int16x8_t eight = vcombine_s16(quantize(values + i), quantize(values + i + 4));
    // Keeps the low byte, so -1 is stored as 255, the same bits.
    vst1_u8(out + i, vmovn_u16(vreinterpretq_u16_s16(eight)));
  }
  for (int32_t i = eights; i < n; ++i) {
    out[i] = is_symmetric ? QuantizeSymmetric(values[i], scale)
                          : QuantizeAsymmetric(values[i], scale, zero_point);
  }
}

}  // namespace tiv
