/*
 * Does elementwise arithmetic, reductions and products on blocks of float matrices, mostly with
 * NEON on groups of four rows and scalar code on the rows left over. Three templates hold the
 * common loops and take an operation twice, for four floats and for one; both forms must agree,
 * because a value's row decides which one it meets. Loop bounds come from the inputs, and outputs
 * are neither resized nor checked, so callers must pass blocks that are large enough.
 */
#include "speech/tiv/utils/arm/neon_kernels.h"

#define SIMDE_ENABLE_NATIVE_ALIASES
#include <simde/arm/neon.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

namespace tiv {
namespace {

constexpr float kLargest = std::numeric_limits<float>::max();

// Clears the low two bits: 10 becomes 8, and 3 becomes 0, so short columns are scalar throughout.
int32_t InFours(int32_t n) { return n & ~3; }

// Four rows at a time with `f4`, what is left of each column with `f1`.
template <typename F4, typename F1>
void Transform(const MatrixBlock& in, const MatrixBlock& out, F4 f4, F1 f1) {
  const int32_t fours = InFours(in.block_rows);
  for (int32_t j = 0; j < in.block_cols; ++j) {
    const float* const x = in.column(j);
    float* const y = out.column(j);
    // Each group is loaded before it is stored, so `in` and `out` may be the same block.
    for (int32_t i = 0; i < fours; i += 4) vst1q_f32(y + i, f4(vld1q_f32(x + i)));
    for (int32_t i = fours; i < in.block_rows; ++i) y[i] = f1(x[i]);
  }
}

// As `Transform`, with the bounds taken from `a`. `out` may be the same block as an input, which
// `NeonMultiplyByVectorAndAddMatrixBlocks` relies on.
template <typename F4, typename F1>
void Combine(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out, F4 f4, F1 f1) {
  const int32_t fours = InFours(a.block_rows);
  for (int32_t j = 0; j < a.block_cols; ++j) {
    const float* const x = a.column(j);
    const float* const y = b.column(j);
    float* const z = out.column(j);
    for (int32_t i = 0; i < fours; i += 4) {
      vst1q_f32(z + i, f4(vld1q_f32(x + i), vld1q_f32(y + i)));
    }
    for (int32_t i = fours; i < a.block_rows; ++i) z[i] = f1(x[i], y[i]);
  }
}

// Four results grow side by side. `fold` brings them together, then the rows that are left of all
// columns join with `f1`.
template <typename F4, typename Fold, typename F1>
float Reduce(const MatrixBlock& block, float start, F4 f4, Fold fold, F1 f1) {
  const int32_t fours = InFours(block.block_rows);
  // `start` enters four times, so it must not change the result: 0 for a sum, the largest float
  // for a minimum.
  float32x4_t lanes = vdupq_n_f32(start);
  for (int32_t j = 0; j < block.block_cols; ++j) {
    const float* const x = block.column(j);
    for (int32_t i = 0; i < fours; i += 4) lanes = f4(lanes, vld1q_f32(x + i));
  }
  float result = fold(vgetq_lane_f32(lanes, 0), vgetq_lane_f32(lanes, 1), vgetq_lane_f32(lanes, 2),
                      vgetq_lane_f32(lanes, 3));
  // In a block of 6 rows and 2 columns, the lanes took rows 0 to 3 of both columns; rows 4 and 5
  // of both follow here.
  for (int32_t j = 0; j < block.block_cols; ++j) {
    for (int32_t i = fours; i < block.block_rows; ++i) result = f1(result, block.column(j)[i]);
  }
  return result;
}

float AddLanes(float32x4_t lanes) {
  return (vgetq_lane_f32(lanes, 0) + vgetq_lane_f32(lanes, 1)) +
         (vgetq_lane_f32(lanes, 2) + vgetq_lane_f32(lanes, 3));
}

float32x4_t Clamp(float32x4_t x) {
  return vmaxq_f32(vminq_f32(x, vdupq_n_f32(30)), vdupq_n_f32(-30));
}

// Without `accumulate` the old value is not read, so it may be uninitialized.
void PutSum(bool accumulate, float sum, float* c) { *c = accumulate ? *c + sum : sum; }

// Column `j` of c from a column of `b`.
void NeonMatrixBlockTimesVector(bool accumulate, const MatrixBlock& a, const float* b, float* c) {
  const int32_t fours = InFours(a.block_rows);
  // Starts at zero and gathers the scaled columns of `a`. `c` gets the finished sums, so
  // accumulating adds to it once per element and not once per column.
  std::vector<float> sums(fours);
  for (int32_t k = 0; k < a.block_cols; ++k) {
    const float32x4_t factor = vdupq_n_f32(b[k]);
    const float* const x = a.column(k);
    for (int32_t i = 0; i < fours; i += 4) {
      float* const sum = sums.data() + i;
      vst1q_f32(sum, vaddq_f32(vld1q_f32(sum), vmulq_f32(factor, vld1q_f32(x + i))));
    }
  }
  for (int32_t i = 0; i < fours; ++i) PutSum(accumulate, sums[i], c + i);
  for (int32_t i = fours; i < a.block_rows; ++i) {
    float sum = 0;
    for (int32_t k = 0; k < a.block_cols; ++k) sum += a.column(k)[i] * b[k];
    PutSum(accumulate, sum, c + i);
  }
}

// A row of c from a row of `a`.
void NeonTransposedMatrixBlockTimesVector(bool accumulate, const float* a, const MatrixBlock& b,
                                          const MatrixBlock& c, int32_t row) {
  const int32_t fours = InFours(b.block_rows);
  for (int32_t j = 0; j < b.block_cols; ++j) {
    const float* const y = b.column(j);
    float32x4_t lanes = vdupq_n_f32(0);
    for (int32_t k = 0; k < fours; k += 4) {
      // `a` is read as adjacent floats, so it must be a row stored in one piece, with
      // `b.block_rows` values.
      lanes = vaddq_f32(lanes, vmulq_f32(vld1q_f32(a + k), vld1q_f32(y + k)));
    }
    float sum = AddLanes(lanes);
    for (int32_t k = fours; k < b.block_rows; ++k) sum += a[k] * y[k];
    PutSum(accumulate, sum, c.column(j) + row);
  }
}

}  // namespace

void NeonAddMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  Combine(
      a, b, out, [](float32x4_t x, float32x4_t y) { return vaddq_f32(x, y); },
      [](float x, float y) { return x + y; });
}

void NeonMultiplyMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  Combine(
      a, b, out, [](float32x4_t x, float32x4_t y) { return vmulq_f32(x, y); },
      [](float x, float y) { return x * y; });
}

void NeonAddTransposedMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b,
                                   const MatrixBlock& out) {
  for (int32_t j = 0; j < a.block_cols; ++j) {
    for (int32_t i = 0; i < a.block_rows; ++i) {
      out.column(j)[i] = a.column(j)[i] + b.row_major_row(i)[j];
    }
  }
}

void NeonMaxMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  Combine(
      a, b, out, [](float32x4_t x, float32x4_t y) { return vmaxq_f32(x, y); },
      [](float x, float y) { return x > y ? x : y; });
}

void NeonCopyMatrixBlock(const MatrixBlock& source, const MatrixBlock& destination) {
  // A negative count would turn into a huge size in the product below.
  if (source.block_rows <= 0) return;
  for (int32_t j = 0; j < source.block_cols; ++j) {
    std::memmove(destination.column(j), source.column(j), source.block_rows * sizeof(float));
  }
}

void NeonZeroMatrixBlock(const MatrixBlock& block) {
  Transform(
      block, block, [](float32x4_t) { return vdupq_n_f32(0); }, [](float) { return 0.0f; });
}

void NeonOneMinusMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  Transform(
      in, out, [](float32x4_t x) { return vsubq_f32(vdupq_n_f32(1), x); },
      [](float x) { return 1 - x; });
}

void NeonSubtractScalarMatrixBlock(const MatrixBlock& in, float value, const MatrixBlock& out) {
  Transform(
      in, out, [value](float32x4_t x) { return vsubq_f32(x, vdupq_n_f32(value)); },
      [value](float x) { return x - value; });
}

void NeonMinScalarMatrixBlock(const MatrixBlock& in, float limit, const MatrixBlock& out) {
  Transform(
      in, out, [limit](float32x4_t x) { return vminq_f32(x, vdupq_n_f32(limit)); },
      [limit](float x) { return x > limit ? limit : x; });
}

void NeonMaxScalarMatrixBlock(const MatrixBlock& in, float limit, const MatrixBlock& out) {
  Transform(
      in, out, [limit](float32x4_t x) { return vmaxq_f32(x, vdupq_n_f32(limit)); },
      [limit](float x) { return x < limit ? limit : x; });
}

// NEON has no instruction for exponentials, so this goes one value at a time. Nothing is clamped:
// inputs above about 88.7 give infinity.
void NeonExpMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  for (int32_t j = 0; j < in.block_cols; ++j) {
    for (int32_t i = 0; i < in.block_rows; ++i) out.column(j)[i] = std::exp(in.column(j)[i]);
  }
}

void NeonSigmoidMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  // The clamped inputs go to `out`, and the second pass works there in place. -100 counts as -30
  // and gives about 9.4e-14; unclamped, exp(100) would overflow to infinity and the result would
  // be 0.
  Transform(in, out, Clamp, [](float x) { return std::clamp(x, -30.0f, 30.0f); });
  for (int32_t j = 0; j < in.block_cols; ++j) {
    float* const y = out.column(j);
    for (int32_t i = 0; i < in.block_rows; ++i) y[i] = 1 / (1 + std::exp(-y[i]));
  }
}

// tanh(x) is (e - 1) / (e + 1) with e = exp(2x), so `out` first holds 2x: 0.5 becomes 1, e is
// 2.718 and the result 0.462. The clamp keeps e at most exp(60), about 1.1e26; at x = 50 without
// it, infinity over infinity would give NaN.
void NeonTanhMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  Transform(
      in, out,
      [](float32x4_t x) {
        x = Clamp(x);
        return vaddq_f32(x, x);
      },
      [](float x) { return 2 * std::clamp(x, -30.0f, 30.0f); });
  for (int32_t j = 0; j < in.block_cols; ++j) {
    float* const y = out.column(j);
    for (int32_t i = 0; i < in.block_rows; ++i) {
      const float e = std::exp(y[i]);
      y[i] = (e - 1) / (e + 1);
    }
  }
}

// Scales row i by v[i]. `n` stands in for the row count, so rows from `n` on are left alone.
void NeonMultiplyMatrixBlockByVector(const float* v, int32_t n, const MatrixBlock& in,
                                     const MatrixBlock& out) {
  const int32_t fours = InFours(n);
  for (int32_t j = 0; j < in.block_cols; ++j) {
    const float* const x = in.column(j);
    float* const y = out.column(j);
    for (int32_t i = 0; i < fours; i += 4) {
      vst1q_f32(y + i, vmulq_f32(vld1q_f32(v + i), vld1q_f32(x + i)));
    }
    for (int32_t i = fours; i < n; ++i) y[i] = v[i] * x[i];
  }
}

void NeonMultiplyByVectorAndAddMatrixBlocks(const float* v, int32_t n, const MatrixBlock& in,
                                            const MatrixBlock& addend, const MatrixBlock& out) {
  // The product passes through `out`, so `addend` must not share memory with it, or it would be
  // overwritten before it is added.
  NeonMultiplyMatrixBlockByVector(v, n, in, out);
  NeonAddMatrixBlocks(out, addend, out);
}

// Stops at the first group or value that is not zero; an empty block counts as zero.
bool NeonIsZeroMatrixBlock(const MatrixBlock& block) {
  const int32_t fours = InFours(block.block_rows);
  for (int32_t j = 0; j < block.block_cols; ++j) {
    const float* const x = block.column(j);
    for (int32_t i = 0; i < fours; i += 4) {
      // Lanes equal to zero become all ones, so both halves joined by AND are all ones just when
      // the four values are zero. -0 counts as zero, NaN does not.
      const uint64x2_t equal = vreinterpretq_u64_u32(vceqq_f32(vld1q_f32(x + i), vdupq_n_f32(0)));
      if ((vgetq_lane_u64(equal, 0) & vgetq_lane_u64(equal, 1)) != ~uint64_t{0}) return false;
    }
    for (int32_t i = fours; i < block.block_rows; ++i) {
      if (x[i] != 0) return false;
    }
  }
  return true;
}

float NeonSumMatrixBlock(const MatrixBlock& block) {
  return Reduce(
      block, 0, [](float32x4_t sums, float32x4_t x) { return vaddq_f32(sums, x); },
      [](float a, float b, float c, float d) { return (a + b) + (c + d); },
      [](float sum, float x) { return sum + x; });
}

float NeonMeanMatrixBlock(const MatrixBlock& block) {
  // An empty block gives 0 / 0, which is NaN.
  return NeonSumMatrixBlock(block) / static_cast<float>(block.block_rows * block.block_cols);
}

float NeonMinMatrixBlock(const MatrixBlock& block) {
  const auto least = [](float a, float b) { return a < b ? a : b; };
  // An empty block gives the starting value, `kLargest`.
  return Reduce(
      block, kLargest, [](float32x4_t lanes, float32x4_t x) { return vminq_f32(lanes, x); },
      [least](float a, float b, float c, float d) { return least(least(least(a, b), c), d); },
      least);
}

float NeonMaxMatrixBlock(const MatrixBlock& block) {
  const auto most = [](float a, float b) { return a > b ? a : b; };
  return Reduce(
      block, -kLargest, [](float32x4_t lanes, float32x4_t x) { return vmaxq_f32(lanes, x); },
      [most](float a, float b, float c, float d) { return most(most(most(a, b), c), d); }, most);
}

// Both ways give c(i, j) as the sum of a(i, k) * b(k, j), so the columns of `a` must match the
// rows of `b`: [1 2] times a column of 3 and 4 is 11, added to `c` when accumulating. `c` must not
// overlap the inputs, which are read again after parts of it are written.
void NeonMatrixBlockProduct(bool accumulate, bool a_row_major, const MatrixBlock& a,
                            const MatrixBlock& b, const MatrixBlock& c) {
  if (a_row_major) {
    for (int32_t i = 0; i < a.block_rows; ++i) {
      NeonTransposedMatrixBlockTimesVector(accumulate, a.row_major_row(i), b, c, i);
    }
  } else {
    for (int32_t j = 0; j < b.block_cols; ++j) {
      NeonMatrixBlockTimesVector(accumulate, a, b.column(j), c.column(j));
    }
  }
}

}  // namespace tiv
