/*
 * Multiplies weight matrices with vectors and adds the results to sums that the caller has begun,
 * usually with CopyBiases. Prepare readies the vectors and AddProduct uses them, with 8-bit
 * vectors kept in the shared `bytes_` in between, so a second Prepare spoils the first.
 */
#include "speech/tiv/engines/net/impl/weights.h"

#include <algorithm>

namespace tiv {

WeightedSum::Vectors WeightedSum::Prepare(const float* values, int32_t size, const StepTask& task,
                                          const TivMatrix& weights, int32_t vectors_per_batch) {
  Vectors vectors = {values, size, task.num_batches * vectors_per_batch};
  if (weight_type_ == TYPE_FLOAT) return vectors;
  // All vectors are quantised as one run with a single range: 4 slots of 40 numbers make 160.
  const int32_t all = size * vectors.count;
  vectors.is_zero = IsZeroMatrixBlock(MatrixBlock::Row(values, all));
  if (vectors.is_zero) return vectors;
  vectors.quantization_type = weights.quantization_type;
  bytes_.resize(all);
  vectors.range = QuantizeBatch({values, all, task.num_batches, task.active_batches},
                                vectors.quantization_type, bytes_.data());
  return vectors;
}

void WeightedSum::AddProduct(const TivMatrix& weights, int32_t all_rows, const Range& rows,
                             const Vectors& vectors, const MatrixBlock& out) {
  const bool row_major = weights.layout == 1;
  const auto [values, size, count, is_zero, quantization_type, range] = vectors;
  if (weight_type_ == TYPE_FLOAT) {
    // Selects the wanted rows and all columns of the matrix. MatrixBlock holds pointers to mutable
    // floats, hence the casts.
    const MatrixBlock part = {
        const_cast<float*>(weights.floats()), all_rows, size, rows.start, 0, rows.count, size};
    MatMulAccumulateMatrixBlocks(row_major, part,
                                 MatrixBlock::Whole(const_cast<float*>(values), size, count), out);
    return;
  }
  if (is_zero) return;
  // The product covers all rows whatever `rows` says, so `out` must have them all, which RowsFor
  // provides. It goes to a buffer of its own because `out` already holds earlier sums.
  product_.resize(static_cast<size_t>(all_rows) * count);
  QuantizedMatrixMultiply({weights.bytes(), {weights.range_min, weights.range_max}, row_major},
                          {bytes_.data(), range}, {all_rows, count, size}, quantization_type,
                          build_, product_.data());
  AddMatrixBlocks(out, MatrixBlock::Whole(product_.data(), all_rows, count), out);
}

InputWeights MakeInputWeights(const std::vector<int16_t>& ids,
                              const std::vector<TivMatrix>& matrices) {
  InputWeights weights;
  // Ids or matrices beyond the shorter list are ignored.
  for (size_t i = 0; i < ids.size() && i < matrices.size(); ++i) weights[ids[i]] = &matrices[i];
  return weights;
}

std::vector<float> ToFloats(const TivMatrix& matrix) {
  std::vector<float> floats(matrix.shape.size());
  if (matrix.storage_type == TYPE_FLOAT) {
    std::copy_n(matrix.floats(), floats.size(), floats.begin());
  } else {
    DequantizeVector(matrix.bytes(), floats.size(), matrix.quantization_type,
                     {matrix.range_min, matrix.range_max}, floats.data());
  }
  return floats;
}

void CopyBiases(const std::vector<float>& biases, const Range& rows, const StepTask& task,
                const MatrixBlock& out) {
  for (int32_t b = 0; b < task.num_batches; ++b) {
    // Overwrites rather than adds, so it must come before any product.
    if (task.IsActive(b)) std::copy_n(biases.begin() + rows.start, rows.count, out.column(b));
  }
}

}  // namespace tiv
