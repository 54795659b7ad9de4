#ifndef SPEECH_TIV_UTILS_MATRIX_KERNELS_H_
#define SPEECH_TIV_UTILS_MATRIX_KERNELS_H_

#include <cstdint>

namespace tiv {

// A rectangular part of a matrix of floats that is stored column by column. Where an operation
// reads a block "row-major", the same numbers mean a matrix that is stored row by row.
struct MatrixBlock {
  float* data;
  int32_t rows, cols;  // of the whole matrix
  int32_t row_offset, col_offset;
  int32_t block_rows, block_cols;

  // A whole matrix, one column of it, or `n` numbers in a row.
  static MatrixBlock Whole(float* data, int32_t rows, int32_t cols) {
    return {data, rows, cols, 0, 0, rows, cols};
  }
  static MatrixBlock Column(float* data, int32_t rows, int32_t cols, int32_t column) {
    return {data, rows, cols, 0, column, rows, 1};
  }
  static MatrixBlock Row(const float* data, int32_t n) {
    return Whole(const_cast<float*>(data), 1, n);
  }

  float* column(int32_t j) const {
    return data + static_cast<int64_t>(col_offset + j) * rows + row_offset;
  }
  float* row_major_row(int32_t i) const {
    return data + static_cast<int64_t>(row_offset + i) * cols + col_offset;
  }
};

// Operations on blocks. Nothing checks their shapes: each takes its extent from its first block,
// unless it says otherwise, and reads and writes the others over the same extent. The output may be
// an input, but not in products. On a processor with NEON all of them but the last one run in a
// form of their own (`arm/neon_kernels.h`), which may add up rows in another order.

// Element by element
void AddMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void MultiplyMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
// Reads `b` row-major.
void AddTransposedMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void MaxMatrixBlocks(const MatrixBlock& a, const MatrixBlock& b, const MatrixBlock& out);
void CopyMatrixBlock(const MatrixBlock& source, const MatrixBlock& destination);
void ZeroMatrixBlock(const MatrixBlock& block);
void OneMinusMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
void SubtractScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float value);
void MinScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float limit);
void MaxScalarMatrixBlock(const MatrixBlock& in, const MatrixBlock& out, float limit);
void ExpMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
// Both take arguments beyond 30 for 30.
void SigmoidMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);
void TanhMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);

// Row i of `in` times v[i], for `n` rows; the second adds `addend` over the extent of `out`.
void MultiplyMatrixBlockByVector(const float* v, int32_t n, const MatrixBlock& in,
                                 const MatrixBlock& out);
void MultiplyByVectorAndAddMatrixBlocks(const float* v, int32_t n, const MatrixBlock& in,
                                        const MatrixBlock& addend, const MatrixBlock& out);

// Over a whole block
bool IsZeroMatrixBlock(const MatrixBlock& block);
float SumMatrixBlock(const MatrixBlock& block);
float MeanMatrixBlock(const MatrixBlock& block);
// They begin with the largest and the lowest finite number.
float MinMatrixBlock(const MatrixBlock& block);
float MaxMatrixBlock(const MatrixBlock& block);

// c = a b, and c = c + a b. `a` alone may be row-major.
void MatMulMatrixBlocks(bool a_row_major, const MatrixBlock& a, const MatrixBlock& b,
                        const MatrixBlock& c);
void MatMulAccumulateMatrixBlocks(bool a_row_major, const MatrixBlock& a, const MatrixBlock& b,
                                  const MatrixBlock& c);

// Brings each column to mean 0 and deviation 1.
void MeanStddevNormalizationMatrixBlock(const MatrixBlock& in, const MatrixBlock& out);

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_MATRIX_KERNELS_H_
