/*
 * Checks the conversion of floats to bytes and back, the choice of a range and matrix products of
 * bytes, against numbers worked out by hand or by plain integer loops. The NEON functions get the
 * same input as the portable ones, or are compared with such a loop. Random input comes from
 * generators with a fixed seed, so a failure can be repeated. Several output buffers start with a
 * filler, such as 99 or NaN, that shows whether they were written.
 */
#include "speech/tiv/utils/quantization_utils.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>
#include <vector>

#include "speech/tiv/utils/arm/neon_byte_kernels.h"

namespace tiv {
namespace {

// Serves as an input and also as a filler for results: it equals nothing, so an element left
// unwritten fails its comparison.
constexpr float kNan = std::numeric_limits<float>::quiet_NaN();

TEST(QuantizationUtilsTest, QuantizesAndComesBack) {
  // Ties round away from zero. For -1 to 1 the unsigned scale is 127.5 and round(-127.5) is -128,
  // so byte 0 comes back as -128 / 127.5, slightly below the minimum. For -2 to 1 the signed scale
  // is 127 / 2 = 63.5; 1 becomes round(63.5) = 64 and comes back as 64 / 63.5 = 128 / 127.
  const struct {
    int32_t type;
    QuantizationRange range;
    float value;
    int quantized;
    float back;
  } kCases[] = {
      {ASYMMETRIC_UINT8, {0, 1}, 0.5f, 128, 128 / 255.0f},
      {ASYMMETRIC_UINT8, {-1, 1}, -7, 0, -128 / 127.5f},
      {ASYMMETRIC_UINT8, {0.5f, 0.5f}, 0.5f, 0, 0.5f},  // an empty range
      {ASYMMETRIC_UINT8, {0, 1}, kNan, 0, 0},
      {SYMMETRIC_INT8, {-2, 1}, 1, 64, 128 / 127.0f},
      {SYMMETRIC_INT8, {-2, 1}, -300, -127 & 255, -2},
      {SYMMETRIC_INT8, {0, 0}, 200, 127, 0},
  };
  for (const auto& c : kCases) {
    uint8_t quantized = 99;
    QuantizeVector(&c.value, 1, c.type, c.range, &quantized);
    EXPECT_EQ(quantized, c.quantized) << c.value;
    float back;
    DequantizeVector(&quantized, 1, c.type, c.range, &back);
    EXPECT_FLOAT_EQ(back, c.back) << c.value;
  }
  // Type 3 is neither of the two, so the byte must keep its value.
  uint8_t untouched = 99;
  const float value = 1;
  QuantizeVector(&value, 1, 3, {0, 1}, &untouched);
  EXPECT_EQ(untouched, 99);
}

TEST(QuantizationUtilsTest, NeonFormQuantizesTheSame) {
  std::mt19937 random(1);
  std::normal_distribution<float> normal;
  for (const int32_t type : {ASYMMETRIC_UINT8, SYMMETRIC_INT8}) {
    // Lengths below, at and between multiples of eight, so that code working in blocks has
    // leftovers too.
    for (const int n : {1, 7, 8, 31, 1000}) {
      std::vector<float> values(n);
      for (float& value : values) value = normal(random);
      std::vector<uint8_t> portable(n), neon(n);
      // Some of the normal draws lie outside -2 to 1.5, which compares the clamping as well.
      QuantizeVector(values.data(), n, type, {-2, 1.5f}, portable.data());
      NeonQuantizeVector(values.data(), n, type, {-2, 1.5f}, neon.data());
      EXPECT_EQ(portable, neon);
    }
  }
}

TEST(QuantizationUtilsTest, FindsTheRangeOfActiveRows) {
  const float values[] = {-1, 0, 0, 1, 10, 50, 60, 70, 80, 90};
  const int32_t active[] = {1, 0};
  // Ten values in two rows make rows of five. The second is inactive, so its 50 to 90 must not
  // widen the range.
  QuantizationBatch batch = {values, 10, 2, active};
  uint8_t out[10] = {9, 9, 9, 9, 9, 9, 9, 9, 9, 9};
  const QuantizationRange range = QuantizeBatch(batch, ASYMMETRIC_UINT8, out);
  EXPECT_EQ(range.min, -1);
  EXPECT_EQ(range.max, 10);
  // The scale is 255 / 11, about 23.18, and round(-23.18) is -23. So 0 becomes 0 + 23, 1 becomes
  // 23 + 23 = 46 and 10 becomes 232 + 23 = 255.
  EXPECT_EQ(std::vector<uint8_t>(out, out + 10),
            (std::vector<uint8_t>{0, 23, 23, 46, 255, 0, 0, 0, 0, 0}));
  batch.percentile_in_range = 50;  // the mean is 2, and 1 and 0 lie nearest to it
  const QuantizationRange central = ComputeQuantizationRange(batch);
  EXPECT_EQ(central.min, 0);
  EXPECT_EQ(central.max, 1);
}

// Each element is the exact sum of products of integers, over the product of both scales.
TEST(QuantizationUtilsTest, MultipliesMatricesOfBytes) {
  std::mt19937 random(1);
  const QuantizationRange a_range = {-1, 3}, b_range = {-0.5f, 0.25f};
  for (const int32_t type : {ASYMMETRIC_UINT8, SYMMETRIC_INT8}) {
    const bool is_signed = type == SYMMETRIC_INT8;
    // What is added to a byte before dividing by its scale: round(63.75 * -1) = -64 for a and
    // round(340 * -0.5) = -170 for b. The signed type is centred on zero and needs none.
    const int a_offset = is_signed ? 0 : -64, b_offset = is_signed ? 0 : -170;
    const float scale = is_signed ? 127.0f / 3 * (127 / 0.5f) : 255.0f / 4 * (255 / 0.75f);
    for (const auto [m, n, k] :
         {std::array<int, 3>{1, 1, 5}, {1, 9, 17}, {9, 1, 31}, {5, 3, 16}, {2, 2, 0}}) {
      // The three bits run through all combinations of both transpositions and the storage order.
      // With k = 0 each sum is empty, and the result must be 0 instead of the NaN it starts with.
      for (int flags = 0; flags < 8; ++flags) {
        const bool transpose_a = flags & 1, transpose_b = flags & 2, row_major = flags & 4;
        std::vector<uint8_t> a(m * k), b(k * n);
        for (auto* values : {&a, &b}) {
          for (uint8_t& value : *values) {
            value = is_signed ? static_cast<int>(random() % 255) - 127 : random() % 256;
          }
        }
        const auto at = [&](const std::vector<uint8_t>& values, int rows, int cols, int i, int j,
                            bool transpose) {
          // Transposing swaps the storage order, and doing so in a row-major layout gives columns
          // again. Element (1, 2) of a 5 x 16 matrix lies at 1 * 16 + 2 = 18 by rows and at 2 * 5
          // + 1 = 11 by columns.
          const bool by_rows = row_major != transpose;
          const uint8_t byte = values[by_rows ? i * cols + j : j * rows + i];
          return is_signed ? static_cast<int8_t>(byte) : byte;
        };
        std::vector<float> c(m * n, kNan), neon(m * n, kNan);
        QuantizedMatrixMultiply({a.data(), a_range, transpose_a}, {b.data(), b_range, transpose_b},
                                {m, n, k, row_major}, type, Build::kPortable, c.data());
        QuantizedMatrixMultiply({a.data(), a_range, transpose_a}, {b.data(), b_range, transpose_b},
                                {m, n, k, row_major}, type, Build::kNeon, neon.data());
        for (int i = 0; i < m; ++i) {
          for (int j = 0; j < n; ++j) {
            int sum = 0;
            for (int x = 0; x < k; ++x) {
              sum += (at(a, m, k, i, x, transpose_a) + a_offset) *
                     (at(b, k, n, x, j, transpose_b) + b_offset);
            }
            // The result is never transposed; only row_major decides its layout.
            const int place = row_major ? i * n + j : j * m + i;
            EXPECT_FLOAT_EQ(c[place], sum / scale) << type << flags << m << n << k;
            EXPECT_FLOAT_EQ(neon[place], sum / scale) << type << flags << m << n << k;
          }
        }
      }
    }
  }
}

TEST(QuantizationUtilsTest, NeonSumsAreExact) {
  std::mt19937 random(1);
  for (const int n : {0, 1, 7, 8, 15, 16, 31, 300}) {
    std::vector<uint8_t> x(n), y(n);
    for (int i = 0; i < n; ++i) {
      x[i] = random() % 255 + 1;
      y[i] = random() % 255 + 1;
      if (x[i] == 128) x[i] = 129;  // -128 is no signed value
      if (y[i] == 128) y[i] = 129;
    }
    // With -255 no factor from x is positive, and 100000 does not fit into 16 bits.
    for (const int32_t offset : {-255, 0, 100000}) {
      uint32_t expected = 0, expected_signed = 0;
      // Starting from 3 tells adding to the sums from overwriting them.
      std::vector<uint32_t> sums(n, 3), signed_sums(n, 3);
      NeonUint8AddScaled(x.data(), offset, -7u, n, sums.data());
      NeonInt8AddScaled(x.data(), offset, -7u, n, signed_sums.data());
      for (int i = 0; i < n; ++i) {
        const auto a = static_cast<int8_t>(x[i]), b = static_cast<int8_t>(y[i]);
        // Unsigned arithmetic wraps modulo 2^32, so the expected sum is defined for negative
        // factors and large totals too.
        expected += static_cast<uint32_t>(x[i] + offset) * static_cast<uint32_t>(y[i] - 3);
        expected_signed += static_cast<uint32_t>(a + offset) * static_cast<uint32_t>(b - 3);
        EXPECT_EQ(sums[i], 3 - 7u * static_cast<uint32_t>(x[i] + offset));
        EXPECT_EQ(signed_sums[i], 3 - 7u * static_cast<uint32_t>(a + offset));
      }
      EXPECT_EQ(NeonUint8Dot(x.data(), offset, y.data(), -3, n), expected);
      EXPECT_EQ(NeonInt8Dot(x.data(), offset, y.data(), -3, n), expected_signed);
    }
  }
}

}  // namespace
}  // namespace tiv
