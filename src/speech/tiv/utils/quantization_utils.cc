/*
 * Stores floats as bytes, reads them back and multiplies byte matrices into floats. QuantizeBatch
 * finds one range for all active rows with ComputeQuantizationRange, writes the bytes and returns
 * the range, without which they cannot be read. DequantizeVector and QuantizedMatrixMultiply
 * derive the scale and zero point from it anew, so both sides must keep to the formulas of
 * `quantization_scale.h`. The product sums integers and turns them into floats at the end, either
 * through gemmlowp or in Multiply, with byte routines that SumsFor picks by type and processor.
 */
#include "speech/tiv/utils/quantization_utils.h"

#include <public/gemmlowp.h>

#include <algorithm>
#include <limits>
#include <tuple>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "speech/tiv/utils/arm/neon_byte_kernels.h"
#include "speech/tiv/utils/matrix_kernels.h"
#include "speech/tiv/utils/neon_available.h"
#include "speech/tiv/utils/quantization_scale.h"

namespace tiv {
namespace {

constexpr float kLargest = std::numeric_limits<float>::max();

const float* RowOf(const QuantizationBatch& batch, int32_t row) {
  return batch.values + static_cast<int64_t>(row) * (batch.size / batch.batch_size);
}

// The least range that holds what lies nearest to the mean.
QuantizationRange CentralRange(const QuantizationBatch& batch) {
  const int32_t row_size = batch.size / batch.batch_size;
  float mean = 0;
  int32_t active = 0;
  for (int32_t r = 0; r < batch.batch_size; ++r) {
    if (batch.active_batches[r] == 0) continue;
    const float row_mean = MeanMatrixBlock(MatrixBlock::Row(RowOf(batch, r), row_size));
    // A running mean of the row means, which is the mean of all active numbers since rows are
    // equally long. Row means 2, 4, 9 give 2, then (4 + 2) / 2 = 3, then (9 + 3 * 2) / 3 = 5.
    mean = (row_mean + mean * active) / (active + 1);
    ++active;
  }
  std::vector<float> distances;
  for (int32_t r = 0; r < batch.batch_size; ++r) {
    if (batch.active_batches[r] == 0) continue;
    const float* const row = RowOf(batch, r);
    for (int32_t i = 0; i < row_size; ++i) distances.push_back(row[i] - mean);
  }
  // Without an active row the range is inverted, min above max, as in ComputeQuantizationRange.
  if (distances.empty()) return {kLargest, -kLargest};
  std::sort(distances.begin(), distances.end(),
            [](float a, float b) { return std::abs(a) < std::abs(b); });
  // For 1, 2, 3, 10 and a percentile of 75, the mean is 4 and the sorted distances are -1, -2, -3,
  // 6. Three are kept, so the range is 1 to 3 and the outlier 10 is left out. At least one
  // distance is used, because minmax_element over nothing has no element to read.
  const int32_t kept =
      ToInt(static_cast<float>(distances.size()) * batch.percentile_in_range / 100);
  const auto [min, max] =
      std::minmax_element(distances.begin(), distances.begin() + std::max(kept, 1));
  return {mean + *min, mean + *max};
}

// Products

// An operand as the sums see it: `offset` is added to each of its bytes.
struct Factor {
  const uint8_t* values;
  int32_t rows, cols;  // as stored
  bool transpose;
  int32_t offset;
};

// Integers that wrap, as the sums of the format do.
using Sum = uint32_t;

// Both sums come in one form for unsigned and one for signed bytes, and in one for NEON.
struct Sums {
  // The sum of the products of two lists of bytes with their offsets.
  Sum (*dot)(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset, int32_t n);
  // Adds factor * (x[i] + offset) to sums[i].
  void (*add_scaled)(const uint8_t* x, int32_t offset, Sum factor, int32_t n, Sum* sums);
  bool is_signed;
};

// Multiplies out (a + x_offset) (b + y_offset), so the offsets stay out of the loop. Bytes 1, 2
// with offset 3 and 4, 5 with offset 6 give 14 + 3 * 6 + 9 * 3 + 2 * 3 * 6 = 95, the same as 4 *
// 10 + 5 * 11. Negative offsets work too, as unsigned sums wrap modulo 2^32.
template <typename Byte>
Sum Dot(const uint8_t* x, int32_t x_offset, const uint8_t* y, int32_t y_offset, int32_t n) {
  Sum products = 0, xs = 0, ys = 0;
  for (int32_t i = 0; i < n; ++i) {
    const int32_t a = static_cast<Byte>(x[i]), b = static_cast<Byte>(y[i]);
    products += a * b;
    xs += a;
    ys += b;
  }
  return products + xs * y_offset + ys * x_offset + Sum(n) * x_offset * y_offset;
}

template <typename Byte>
void AddScaled(const uint8_t* x, int32_t offset, Sum factor, int32_t n, Sum* sums) {
  for (int32_t i = 0; i < n; ++i) sums[i] += factor * Sum(static_cast<Byte>(x[i]) + offset);
}

const Sums& SumsFor(int32_t type) {
  static constexpr Sums kUnsigned = {Dot<uint8_t>, AddScaled<uint8_t>, false};
  static constexpr Sums kSigned = {Dot<int8_t>, AddScaled<int8_t>, true};
  static constexpr Sums kNeonUnsigned = {NeonUint8Dot, NeonUint8AddScaled, false};
  static constexpr Sums kNeonSigned = {NeonInt8Dot, NeonInt8AddScaled, true};
  if (IsNeonAvailable()) return type == SYMMETRIC_INT8 ? kNeonSigned : kNeonUnsigned;
  return type == SYMMETRIC_INT8 ? kSigned : kUnsigned;
}

// A column of the matrix that takes part: as it is stored, or gathered into `buffer`.
const uint8_t* Column(const Factor& b, int32_t j, std::vector<uint8_t>* buffer) {
  // Points into the matrix itself; otherwise the result lies in `buffer` and lasts until the next
  // call.
  if (!b.transpose) return b.values + static_cast<int64_t>(j) * b.rows;
  buffer->resize(b.cols);
  for (int32_t k = 0; k < b.cols; ++k)
    (*buffer)[k] = b.values[static_cast<int64_t>(k) * b.rows + j];
  return buffer->data();
}

// c = a b / scale, column by column: with the columns of the stored `a` when it is transposed, else
// by adding them up, each as often as the column of `b` says.
void Multiply(const Sums& sums, const Factor& a, const Factor& b, float scale, float* c) {
  const int32_t m = a.transpose ? a.cols : a.rows;
  const int32_t k = a.transpose ? a.rows : a.cols;
  const int32_t n = b.transpose ? b.rows : b.cols;
  std::vector<uint8_t> buffer;
  std::vector<Sum> column(m);
  for (int32_t j = 0; j < n; ++j) {
    const uint8_t* const y = Column(b, j, &buffer);
    if (a.transpose) {
      for (int32_t i = 0; i < m; ++i) {
        column[i] = sums.dot(a.values + static_cast<int64_t>(i) * k, a.offset, y, b.offset, k);
      }
    } else {
      std::fill(column.begin(), column.end(), 0);
      for (int32_t i = 0; i < k; ++i) {
        const int32_t value = sums.is_signed ? static_cast<int8_t>(y[i]) : y[i];
        sums.add_scaled(a.values + static_cast<int64_t>(i) * m, a.offset, Sum(value + b.offset), m,
                        column.data());
      }
    }
    // Goes through int32_t, so that a wrapped sum becomes negative again: 4294967295 is -1.
    for (const Sum sum : column) *c++ = static_cast<float>(static_cast<int32_t>(sum)) / scale;
  }
}

// The most common product on a phone, given to a library that knows its processors.
void MultiplyByGemmlowp(const QuantizedMatrix& a, const QuantizedMatrix& b,
                        const ProductShape& shape, float* c) {
  const auto offset = [](const QuantizationRange& range) {
    return ZeroPoint(AsymmetricScale(range), range);
  };
  std::vector<int32_t> sums(static_cast<size_t>(shape.m) * shape.n);
  using gemmlowp::MapOrder;
  // `a` comes transposed, so its stored columns are the rows of the product and can be mapped
  // without copying.
  const gemmlowp::MatrixMap<const uint8_t, MapOrder::RowMajor> left(a.values, shape.m, shape.k,
                                                                    shape.k);
  const gemmlowp::MatrixMap<const uint8_t, MapOrder::ColMajor> right(b.values, shape.k, shape.n,
                                                                     shape.k);
  gemmlowp::MatrixMap<int32_t, MapOrder::ColMajor> result(sums.data(), shape.m, shape.n, shape.m);
  thread_local gemmlowp::GemmContext context;
  context.set_max_num_threads(1);
  // The empty pipeline leaves the raw 32-bit sums; the library adds the offsets to the bytes
  // itself.
  gemmlowp::GemmWithOutputPipeline<uint8_t, int32_t, gemmlowp::DefaultL8R8BitDepthParams>(
      &context, left, right, &result, offset(a.range), offset(b.range), std::tuple<>());
  const float step = AsymmetricWidth(a.range) / 255 * (AsymmetricWidth(b.range) / 255);
  for (const int32_t sum : sums) *c++ = static_cast<float>(sum) * step;
}

}  // namespace

int32_t ToInt(float x) {
  if (x != x) return 0;
  // 2^31 is exact as a float, while the largest int32_t would round up to it. Casting a float that
  // is out of range is undefined, so it is cut off first; -2^31 itself still fits.
  constexpr float kEnd = 2147483648.0f;
  if (x >= kEnd) return std::numeric_limits<int32_t>::max();
  return x < -kEnd ? std::numeric_limits<int32_t>::min() : static_cast<int32_t>(x);
}

void QuantizeVector(const float* values, int32_t n, int32_t type, const QuantizationRange& range,
                    uint8_t* out) {
  if (IsNeonAvailable()) return NeonQuantizeVector(values, n, type, range, out);
  if (type == ASYMMETRIC_UINT8) {
    const float scale = AsymmetricScale(range);
    const int32_t zero_point = ZeroPoint(scale, range);
    for (int32_t i = 0; i < n; ++i) out[i] = QuantizeAsymmetric(values[i], scale, zero_point);
  } else if (type == SYMMETRIC_INT8) {
    const float scale = SymmetricScale(range);
    for (int32_t i = 0; i < n; ++i) out[i] = QuantizeSymmetric(values[i], scale);
  }
}

void DequantizeVector(const uint8_t* values, int32_t n, int32_t type,
                      const QuantizationRange& range, float* out) {
  if (type == ASYMMETRIC_UINT8) {
    const float scale = AsymmetricScale(range);
    // 64 bits, so that adding a byte to a zero point at the end of int32_t cannot overflow.
    const int64_t zero_point = ZeroPoint(scale, range);
    for (int32_t i = 0; i < n; ++i) out[i] = static_cast<float>(values[i] + zero_point) / scale;
  } else if (type == SYMMETRIC_INT8) {
    const float step = SymmetricLimit(range) / 127;
    for (int32_t i = 0; i < n; ++i) {
      out[i] = step * static_cast<float>(static_cast<int8_t>(values[i]));
    }
  }
}

QuantizationRange ComputeQuantizationRange(const QuantizationBatch& batch) {
  CHECK(batch.size > 0);
  CHECK(batch.percentile_in_range > 0);
  CHECK(batch.percentile_in_range <= 100);
  // The range of all numbers serves if the percentile keeps them all. 100 is asked for on its own,
  // because a large size may not be exact as a float: 16777217 becomes 16777216, and the first
  // test alone would choose the central range.
  if (ToInt(static_cast<float>(batch.size) * batch.percentile_in_range / 100) != batch.size &&
      batch.percentile_in_range != 100) {
    return CentralRange(batch);
  }
  QuantizationRange range = {kLargest, -kLargest};
  for (int32_t r = 0; r < batch.batch_size; ++r) {
    if (batch.active_batches[r] == 0) continue;
    const MatrixBlock row = MatrixBlock::Row(RowOf(batch, r), batch.size / batch.batch_size);
    range.min = std::min(range.min, MinMatrixBlock(row));
    range.max = std::max(range.max, MaxMatrixBlock(row));
  }
  return range;
}

QuantizationRange QuantizeBatch(const QuantizationBatch& batch, int32_t type, uint8_t* out) {
  // Both checks come before the range, whose computation divides by the batch size.
  CHECK(batch.batch_size > 0);
  CHECK(batch.size % batch.batch_size == 0);
  const QuantizationRange range = ComputeQuantizationRange(batch);
  // In the symmetric form a zero byte stands for exactly 0, so nothing need be computed.
  const bool all_zero = range.min == 0 && range.max == 0 && type == SYMMETRIC_INT8;
  const int32_t row_size = batch.size / batch.batch_size;
  for (int32_t r = 0; r < batch.batch_size; ++r, out += row_size) {
    if (batch.active_batches[r] != 0 && !all_zero) {
      QuantizeVector(RowOf(batch, r), row_size, type, range, out);
    } else {
      // Inactive rows are filled too, and `out` moves on, so each row keeps its place.
      std::fill(out, out + row_size, 0);
    }
  }
  return range;
}

void QuantizedMatrixMultiply(const QuantizedMatrix& a, const QuantizedMatrix& b,
                             const ProductShape& shape, int32_t type, Build build, float* c) {
  if (type != ASYMMETRIC_UINT8 && type != SYMMETRIC_INT8) return;
  const auto [m, n, k, row_major] = shape;
  if (build == Build::kNeon && a.transpose && !b.transpose && !row_major &&
      type == ASYMMETRIC_UINT8 && k >= 8 && k <= 2048) {
    return MultiplyByGemmlowp(a, b, shape, c);
  }
  float scale = 1;
  const auto make_factor = [&scale, type = type](const QuantizedMatrix& matrix, int32_t rows,
                                                 int32_t cols) {
    const bool is_symmetric = type == SYMMETRIC_INT8;
    const float own = is_symmetric ? SymmetricScale(matrix.range) : AsymmetricScale(matrix.range);
    // Runs once for each operand, so `scale` ends as the product of both scales, by which the
    // integer sums are divided.
    scale *= own;
    const int32_t offset = is_symmetric ? 0 : ZeroPoint(own, matrix.range);
    // The shape speaks of the operand as multiplied; Factor wants the sizes as stored.
    if (matrix.transpose) std::swap(rows, cols);
    return Factor{matrix.values, rows, cols, matrix.transpose, offset};
  };
  Factor left = make_factor(a, m, k);
  Factor right = make_factor(b, k, n);
  // What is stored by rows is, read by columns, the transpose: so is the product of the transposes.
  if (row_major) {
    // With `a` 2 by 4 and `b` 4 by 3, both stored by rows, Multiply gets `b` as 3 by 4 and `a` as
    // 4 by 2. Its 3 by 2 result, written by columns, is the 2 by 3 `c` by rows. The transpose
    // flags go along unchanged.
    std::swap(left.rows, left.cols);
    std::swap(right.rows, right.cols);
    std::swap(left, right);
  }
  Multiply(SumsFor(type), left, right, scale, c);
}

}  // namespace tiv
