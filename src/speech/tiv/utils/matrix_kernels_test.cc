/*
 * Checks the block operations against their NEON forms and against known results. A fixture feeds
 * both forms the same random matrices, whose blocks sit inside a larger matrix so that a stray
 * write shows. Element operations must agree exactly, sums within a tolerance, and products are
 * held against a sum in double precision. The generator starts from a fixed seed, so a failure can
 * be repeated.
 */
#include "speech/tiv/utils/matrix_kernels.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "speech/tiv/utils/arm/neon_kernels.h"

namespace tiv {
namespace {

using Binary = void (*)(const MatrixBlock&, const MatrixBlock&, const MatrixBlock&);
using Unary = void (*)(const MatrixBlock&, const MatrixBlock&);
using Reduction = float (*)(const MatrixBlock&);

// A matrix that is larger than its block, with random numbers everywhere.
struct Matrix {
  // Three more rows and two more columns than the block: as `block()` starts at row 2 and column
  // 1, there is a margin of two rows above, one below and one column on either side.
  Matrix(int32_t block_rows, int32_t block_cols, std::mt19937* random)
      : rows(block_rows + 3), cols(block_cols + 2), values(rows * cols) {
    std::normal_distribution<float> normal(0, 3);
    for (float& value : values) value = normal(*random);
    block_size[0] = block_rows;
    block_size[1] = block_cols;
  }
  MatrixBlock block() { return {values.data(), rows, cols, 2, 1, block_size[0], block_size[1]}; }

  // `rows` and `cols` must stay declared before `values`, whose size is computed from them.
  int32_t rows, cols;
  int32_t block_size[2];
  std::vector<float> values;
};

class MatrixKernelsTest : public testing::Test {
 protected:
  // Runs `portable` and `neon` on the same matrices, for blocks of all awkward sizes. The numbers
  // around the output's block must stay, too.
  void ExpectSame(const std::function<void(MatrixBlock, MatrixBlock, MatrixBlock)>& portable,
                  const std::function<void(MatrixBlock, MatrixBlock, MatrixBlock)>& neon) {
    // No rows, fewer than a group of four, whole groups, and groups with a remainder.
    for (const int rows : {0, 1, 3, 4, 7, 16, 31}) {
      Matrix a(rows, 3, &random_), b(rows, 3, &random_), out(rows, 3, &random_);
      // Copied before either form runs, so both outputs start with the same margin and comparing
      // all values covers it.
      Matrix neon_out = out;
      portable(a.block(), b.block(), out.block());
      neon(a.block(), b.block(), neon_out.block());
      EXPECT_EQ(out.values, neon_out.values) << rows;
    }
  }

  std::mt19937 random_{1};
};

TEST_F(MatrixKernelsTest, NeonFormsOfElementOperationsAgree) {
  const std::pair<Binary, Binary> binary[] = {{AddMatrixBlocks, NeonAddMatrixBlocks},
                                              {MultiplyMatrixBlocks, NeonMultiplyMatrixBlocks},
                                              {MaxMatrixBlocks, NeonMaxMatrixBlocks}};
  for (const auto& [portable, neon] : binary) ExpectSame(portable, neon);
  const std::pair<Unary, Unary> unary[] = {{CopyMatrixBlock, NeonCopyMatrixBlock},
                                           {OneMinusMatrixBlock, NeonOneMinusMatrixBlock},
                                           {ExpMatrixBlock, NeonExpMatrixBlock},
                                           {SigmoidMatrixBlock, NeonSigmoidMatrixBlock},
                                           {TanhMatrixBlock, NeonTanhMatrixBlock}};
  for (const auto& [portable, neon] : unary) {
    // Before C++20 a lambda cannot capture a structured binding by name, hence `f = portable`.
    ExpectSame([f = portable](const auto& a, const auto&, const auto& out) { f(a, out); },
               [f = neon](const auto& a, const auto&, const auto& out) { f(a, out); });
  }
  ExpectSame([](auto, auto, auto out) { ZeroMatrixBlock(out); },
             [](auto, auto, auto out) { NeonZeroMatrixBlock(out); });
  ExpectSame([](auto a, auto, auto out) { SubtractScalarMatrixBlock(a, out, 0.3f); },
             [](auto a, auto, auto out) { NeonSubtractScalarMatrixBlock(a, 0.3f, out); });
  ExpectSame([](auto a, auto, auto out) { MinScalarMatrixBlock(a, out, 0.3f); },
             [](auto a, auto, auto out) { NeonMinScalarMatrixBlock(a, 0.3f, out); });
  ExpectSame([](auto a, auto, auto out) { MaxScalarMatrixBlock(a, out, 0.3f); },
             [](auto a, auto, auto out) { NeonMaxScalarMatrixBlock(a, 0.3f, out); });
  // As long as the tallest block of ExpectSame; the lambdas pass the block's own row count as `n`.
  const std::vector<float> v(31, 1.7f);
  ExpectSame(
      [&v](auto a, auto b, auto out) {
        MultiplyByVectorAndAddMatrixBlocks(v.data(), a.block_rows, a, b, out);
      },
      [&v](auto a, auto b, auto out) {
        NeonMultiplyByVectorAndAddMatrixBlocks(v.data(), a.block_rows, a, b, out);
      });
}

TEST_F(MatrixKernelsTest, ReducesBlocks) {
  const std::pair<Reduction, Reduction> sums[] = {{SumMatrixBlock, NeonSumMatrixBlock},
                                                  {MeanMatrixBlock, NeonMeanMatrixBlock}};
  // Starts at 1, since the writes to row `rows - 1` below need a row.
  for (const int rows : {1, 3, 4, 7, 31}) {
    Matrix m(rows, 3, &random_);
    const MatrixBlock block = m.block();
    EXPECT_EQ(MinMatrixBlock(block), NeonMinMatrixBlock(block));
    EXPECT_EQ(MaxMatrixBlock(block), NeonMaxMatrixBlock(block));
    EXPECT_FALSE(IsZeroMatrixBlock(block));
    for (const auto& [portable, neon] : sums) EXPECT_NEAR(portable(block), neon(block), 1e-4);
    ZeroMatrixBlock(block);
    // The last number of the last column is the one that a loop ending early would miss. -0.0 must
    // count as zero, 1e-30 must not.
    block.column(2)[rows - 1] = -0.0f;
    EXPECT_TRUE(IsZeroMatrixBlock(block) && NeonIsZeroMatrixBlock(block));
    block.column(2)[rows - 1] = 1e-30f;
    EXPECT_FALSE(IsZeroMatrixBlock(block) || NeonIsZeroMatrixBlock(block));
  }
  Matrix empty(0, 3, &random_);
  EXPECT_EQ(SumMatrixBlock(empty.block()), 0);
  EXPECT_TRUE(std::isnan(MeanMatrixBlock(empty.block())));
  EXPECT_EQ(MinMatrixBlock(empty.block()), std::numeric_limits<float>::max());
}

TEST_F(MatrixKernelsTest, MultipliesMatrices) {
  for (const int m : {1, 4, 7, 17}) {
    for (const int k : {0, 1, 3, 4, 31}) {
      for (const bool row_major : {false, true}) {
        Matrix a(row_major ? k : m, row_major ? m : k, &random_), b(k, 3, &random_);
        Matrix c(m, 3, &random_);
        MatrixBlock left = a.block();
        // Reads the same storage by rows, so the sizes of the matrix and the offsets 2 and 1
        // change places. With m = 7 and k = 3, a stored 6 by 9 matrix becomes 9 rows of 6, and the
        // block begins at 1 * 6 + 2 = 8 either way.
        if (row_major) left = {left.data, a.cols, a.rows, 1, 2, m, k};
        Matrix neon = c, sum = c;
        MatMulMatrixBlocks(row_major, left, b.block(), c.block());
        NeonMatrixBlockProduct(false, row_major, left, b.block(), neon.block());
        MatMulAccumulateMatrixBlocks(row_major, left, b.block(), sum.block());
        for (int i = 0; i < m; ++i) {
          for (int j = 0; j < 3; ++j) {
            double expected = 0, size = 0;
            for (int x = 0; x < k; ++x) {
              const double term = (row_major ? left.row_major_row(i)[x] : left.column(x)[i]) *
                                  static_cast<double>(b.block().column(j)[x]);
              expected += term;
              size += std::abs(term);
            }
            // Each rounding errs by up to 2^-24 of its result, and the number of roundings grows
            // with k; `size` adds up magnitudes, as terms may cancel. With k = 0 the tolerance is
            // 0, so the result must be exactly 0.
            const double tolerance = (k + 2) * size * std::ldexp(1, -24);
            EXPECT_NEAR(c.block().column(j)[i], expected, tolerance);
            EXPECT_NEAR(neon.block().column(j)[i], expected, tolerance);
            // With `a` by columns the two forms must be exactly equal; by rows the order of
            // addition may differ.
            EXPECT_TRUE(row_major || neon.block().column(j)[i] == c.block().column(j)[i]);
          }
        }
        // Rounding aside, the same and what stood there.
        const Matrix before = neon;
        NeonMatrixBlockProduct(true, row_major, left, b.block(), neon.block());
        // Column 1, row 0 of the block is column 2, row 2 of the matrix, hence the index.
        EXPECT_NEAR(neon.block().column(1)[0], 2 * before.values[neon.rows * 2 + 2], 1e-3);
      }
    }
  }
}

TEST_F(MatrixKernelsTest, NormalizesColumns) {
  float values[] = {1, 2, 3, 6, 0.7f, 0.7f, 0.7f, 0.7f};
  const MatrixBlock block = MatrixBlock::Whole(values, 4, 2);
  MeanStddevNormalizationMatrixBlock(block, block);
  const float expected[] = {-1.069045f, -0.5345225f, 0, 1.603567f};
  for (int i = 0; i < 4; ++i) EXPECT_NEAR(values[i], expected[i], 1e-5);
  // Rounding leaves a variance of equal values that may even be negative.
  for (int i = 4; i < 8; ++i) EXPECT_NEAR(values[i], 0, 1e-2);
}

}  // namespace
}  // namespace tiv
