/*
 * Computes on rectangular blocks of float matrices. Each public function but the last first asks
 * `IsNeonAvailable()` and, if so, leaves the work to its NEON form; otherwise a plain loop does
 * it. Many of those loops come from three templates that walk a block column by column: Transform
 * for one input, Combine for two and Reduce for a single number. Both matrix products go through
 * Product, which picks a routine by the layout of `a`. No state is kept between calls.
 */
#include "speech/tiv/utils/matrix_kernels.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <limits>
#include <vector>

#include "speech/tiv/utils/arm/neon_kernels.h"
#include "speech/tiv/utils/neon_available.h"

namespace tiv {
namespace {

constexpr float kLargest = std::numeric_limits<float>::max();
// Keeps exp finite. A float overflows near e^88.7, so tanh of 50 would compute e^100 as infinity
// and infinity / infinity as NaN; cut to 30, it computes e^60, about 1.1e26, and gives 1.
constexpr float kActivationLimit = 30;

// Each output depends on the input at the same place alone, so `out` may be the same block as
// `in`. `column` skips the rest of the matrix, whose numbers stay as they are.
template <typename F>
void Transform(const MatrixBlock& in, const MatrixBlock& out, F f) {
  for (int32_t j = 0; j < in.block_cols; ++j) {
    const float* const x = in.column(j);
    float* const y = out.column(j);
    for (int32_t i = 0; i < in.block_rows; ++i) y[i] = f(x[i]);
  }
}

template <typename F>
void Combine(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out, F f) {
  for (int32_t j = 0; j < a.block_cols; ++j) {
    const float* const x = a.column(j);
    const float* const y = b.column(j);
    float* const z = out.column(j);
    for (int32_t i = 0; i < a.block_rows; ++i) z[i] = f(x[i], y[i]);
  }
}

// Folds the block into `start`, column after column; an empty block gives `start` back.
template <typename F>
float Reduce(const MatrixBlock& block, float start, F f) {
  for (int32_t j = 0; j < block.block_cols; ++j) {
    const float* const x = block.column(j);
    for (int32_t i = 0; i < block.block_rows; ++i) start = f(start, x[i]);
  }
  return start;
}

// A product adds up its terms one by one, in order. To use more than a single adder, several sums
// grow side by side: the rows of a column, or eight rows at a time.

void PutSum(bool accumulate, float sum, float* c) { *c = accumulate ? *c + sum : sum; }

// For column j of `c`, adds up the columns of `a`, each times its number in column j of `b`. The
// sums grow in a buffer of their own and reach `c` when the column is done. Later columns of `b`,
// and all of `a`, are still to be read then, so `c` must not overlap an input.
void ColumnMajorProduct(bool accumulate, const MatrixBlock& a, const MatrixBlock& b,
                        const MatrixBlock& c) {
  std::vector<float> sums(a.block_rows);
  for (int32_t j = 0; j < b.block_cols; ++j) {
    std::fill(sums.begin(), sums.end(), 0.0f);
    for (int32_t k = 0; k < a.block_cols; ++k) {
      const float factor = b.column(j)[k];
      const float* const x = a.column(k);
      for (int32_t i = 0; i < a.block_rows; ++i) sums[i] += x[i] * factor;
    }
    for (int32_t i = 0; i < a.block_rows; ++i) PutSum(accumulate, sums[i], c.column(j) + i);
  }
}

// Does `kRows` rows of `a` from `first_row` on, forming the dot product of each with every column
// of `b`. The length of the sums comes from `b.block_rows`.
template <int kRows>
void RowMajorProduct(bool accumulate, const MatrixBlock& a, const MatrixBlock& b,
                     const MatrixBlock& c, int32_t first_row) {
  for (int32_t j = 0; j < b.block_cols; ++j) {
    const float* const y = b.column(j);
    const float* const x = a.row_major_row(first_row);
    float sums[kRows] = {};
    for (int32_t k = 0; k < b.block_rows; ++k) {
      // Rows lie `a.cols` apart, the width of the whole matrix, not of the block.
      for (int r = 0; r < kRows; ++r) sums[r] += x[static_cast<int64_t>(r) * a.cols + k] * y[k];
    }
    for (int r = 0; r < kRows; ++r) PutSum(accumulate, sums[r], c.column(j) + first_row + r);
  }
}

void Product(bool accumulate, bool a_row_major, const MatrixBlock& a, const MatrixBlock& b,
             const MatrixBlock& c) {
  if (IsNeonAvailable()) {
    NeonMatrixBlockProduct(accumulate, a_row_major, a, b, c);
  } else if (!a_row_major) {
    ColumnMajorProduct(accumulate, a, b, c);
  } else {
    int32_t i = 0;
    // 17 rows take two passes of eight, from 0 and from 8, and row 16 goes alone.
    for (; i + 8 <= a.block_rows; i += 8) RowMajorProduct<8>(accumulate, a, b, c, i);
    for (; i < a.block_rows; ++i) RowMajorProduct<1>(accumulate, a, b, c, i);
  }
}

}  // namespace

void AddMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonAddMatrixBlocks(a, b, out);
  Combine(a, b, out, [](float x, float y) { return x + y; });
}

void MultiplyMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonMultiplyMatrixBlocks(a, b, out);
  Combine(a, b, out, [](float x, float y) { return x * y; });
}

void AddTransposedMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonAddTransposedMatrixBlocks(a, b, out);
  for (int32_t j = 0; j < a.block_cols; ++j) {
    for (int32_t i = 0; i < a.block_rows; ++i) {
      out.column(j)[i] = a.column(j)[i] + b.row_major_row(i)[j];
    }
  }
}

void MaxMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonMaxMatrixBlocks(a, b, out);
  Combine(a, b, out, [](float x, float y) { return x > y ? x : y; });
}

void CopyMatrixBlock(const MatrixBlock& source, const MatrixBlock& destination) {
  if (IsNeonAvailable()) return NeonCopyMatrixBlock(source, destination);
  // A negative count would turn into a huge size_t in memmove.
  if (source.block_rows <= 0) return;
  for (int32_t j = 0; j < source.block_cols; ++j) {
    // Source and destination may be the same block, which memcpy does not allow.
    std::memmove(destination.column(j), source.column(j), source.block_rows * sizeof(float));
  }
}

void ZeroMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonZeroMatrixBlock(block);
  Transform(block, block, [](float) { return 0.0f; });
}

void OneMinusMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonOneMinusMatrixBlock(in, out);
  Transform(in, out, [](float x) { return 1 - x; });
}

void SubtractScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float value) {
  if (IsNeonAvailable()) return NeonSubtractScalarMatrixBlock(in, value, out);
  Transform(in, out, [value](float x) { return x - value; });
}

void MinScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float limit) {
  if (IsNeonAvailable()) return NeonMinScalarMatrixBlock(in, limit, out);
  Transform(in, out, [limit](float x) { return x > limit ? limit : x; });
}

void MaxScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float limit) {
  if (IsNeonAvailable()) return NeonMaxScalarMatrixBlock(in, limit, out);
  Transform(in, out, [limit](float x) { return x < limit ? limit : x; });
}

void ExpMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonExpMatrixBlock(in, out);
  Transform(in, out, [](float x) { return std::exp(x); });
}

void SigmoidMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonSigmoidMatrixBlock(in, out);
  Transform(in, out, [](float x) {
    return 1 / (1 + std::exp(-std::clamp(x, -kActivationLimit, kActivationLimit)));
  });
}

void TanhMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonTanhMatrixBlock(in, out);
  Transform(in, out, [](float x) {
    x = std::clamp(x, -kActivationLimit, kActivationLimit);
    // tanh(x) = (e^2x - 1) / (e^2x + 1), which takes one exp instead of two.
    const float e = std::exp(x + x);
    return (e - 1) / (e + 1);
  });
}

void MultiplyMatrixBlockByVector(const float* v, int32_t n, const MatrixBlock& in,
                                 const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonMultiplyMatrixBlockByVector(v, n, in, out);
  for (int32_t j = 0; j < in.block_cols; ++j) {
    for (int32_t i = 0; i < n; ++i) out.column(j)[i] = v[i] * in.column(j)[i];
  }
}

void MultiplyByVectorAndAddMatrixBlocks(const float* v, int32_t n, const MatrixBlock& in,
                                        const MatrixBlock& addend, const MatrixBlock& out) {
  if (IsNeonAvailable()) return NeonMultiplyByVectorAndAddMatrixBlocks(v, n, in, addend, out);
  MultiplyMatrixBlockByVector(v, n, in, out);
  AddMatrixBlocks(out, addend, out);
}

bool IsZeroMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonIsZeroMatrixBlock(block);
  for (int32_t j = 0; j < block.block_cols; ++j) {
    const float* const x = block.column(j);
    // -0.0 equals 0 and passes; NaN does not.
    if (!std::all_of(x, x + block.block_rows, [](float f) { return f == 0; })) return false;
  }
  return true;
}

float SumMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonSumMatrixBlock(block);
  return Reduce(block, 0, [](float sum, float x) { return sum + x; });
}

float MeanMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonMeanMatrixBlock(block);
  // An empty block gives 0 / 0, which is NaN.
  return SumMatrixBlock(block) / static_cast<float>(block.block_rows * block.block_cols);
}

float MinMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonMinMatrixBlock(block);
  // NaN never compares less, so it is passed over, as it is in the maximum below.
  return Reduce(block, kLargest, [](float least, float x) { return x < least ? x : least; });
}

float MaxMatrixBlock(const MatrixBlock& block) {
  if (IsNeonAvailable()) return NeonMaxMatrixBlock(block);
  return Reduce(block, -kLargest, [](float most, float x) { return x > most ? x : most; });
}

void MatMulMatrixBlocks(bool a_row_major, const MatrixBlock& a, const MatrixBlock& b,
                        const MatrixBlock& c) {
  Product(false, a_row_major, a, b, c);
}

void MatMulAccumulateMatrixBlocks(bool a_row_major, const MatrixBlock& a, const MatrixBlock& b,
                                  const MatrixBlock& c) {
  Product(true, a_row_major, a, b, c);
}

// Both sums of a column are complete before anything is written, so `in` and `out` may be the
// same. The variance is the mean of the squares minus the square of the mean: 1, 2, 3, 6 have mean
// 3 and variance 50 / 4 - 9 = 3.5, so 1 becomes -2 / 1.87 = -1.07.
void MeanStddevNormalizationMatrixBlock(const MatrixBlock& in, const MatrixBlock& out) {
  const float n = in.block_rows;
  for (int32_t j = 0; j < in.block_cols; ++j) {
    const float* const x = in.column(j);
    float sum = 0, squares = 0;
    for (int32_t i = 0; i < in.block_rows; ++i) {
      sum += x[i];
      squares += x[i] * x[i];
    }
    const float mean = sum / n;
    // Rounding can make the variance of equal values negative.
    const float variance = std::max(squares / n - mean * mean, 0.0f);
    // The small term keeps the divisor at about 1e-4 or more, so a column of equal values comes
    // out near 0 instead of dividing by zero.
    const float deviation = std::sqrt(variance + 1e-8f);
    for (int32_t i = 0; i < in.block_rows; ++i) out.column(j)[i] = (x[i] - mean) / deviation;
  }
}

}  // namespace tiv
