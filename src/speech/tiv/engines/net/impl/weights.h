#ifndef SPEECH_TIV_ENGINES_NET_IMPL_WEIGHTS_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_WEIGHTS_H_

#include <cstdint>
#include <map>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/tiv_matrix.h"

namespace tiv {

// Products of weights, floats or 8-bit, with vectors of floats: what most layers are made of.
//
// 8-bit weights need the vectors in 8 bits, too. Those are found once and then serve several
// matrices; vectors that are all zero are left out.
class WeightedSum {
 public:
  // `weight_type` is that of the layer's record.
  WeightedSum(int32_t weight_type, Build build) : weight_type_(weight_type), build_(build) {}

  // The part of `n` rows that a thread computes. 8-bit sums are not shared.
  Range RowsFor(const StepTask& task, int32_t n) const {
    return weight_type_ == TYPE_FLOAT ? task.Share(n) : task.AllForLast(n);
  }

  // The second factor of a product.
  struct Vectors {
    const float* values;
    int32_t size;  // of each vector
    int32_t count;
    // For 8-bit weights, whose threads don't share a sum
    bool is_zero = false;
    int32_t quantization_type = 0;
    QuantizationRange range;
  };

  // Takes vectors of `size` numbers, one or more for each batch slot of the task. `weights` is the
  // first matrix that they will be multiplied with: it says how they are quantised. The answer
  // holds until the next call, and `values` must stay as long.
  Vectors Prepare(const float* values, int32_t size, const StepTask& task, const TivMatrix& weights,
                  int32_t vectors_per_batch = 1);

  // Adds the products with some rows of a matrix of `all_rows` rows to `out`, which has those rows.
  // 8-bit weights take all rows.
  void AddProduct(const TivMatrix& weights, int32_t all_rows, const Range& rows,
                  const Vectors& vectors, const MatrixBlock& out);

 private:
  const int32_t weight_type_;
  const Build build_;
  std::vector<uint8_t> bytes_;
  std::vector<float> product_;
};

// A matrix for each input of a layer. One that is named twice has the later matrix.
using InputWeights = std::map<int16_t, const TivMatrix*>;
InputWeights MakeInputWeights(const std::vector<int16_t>& ids,
                              const std::vector<TivMatrix>& matrices);

// The numbers of a matrix as floats, in the order in which they are stored.
std::vector<float> ToFloats(const TivMatrix& matrix);

// Puts some rows of the biases into the columns of the batch slots in use.
void CopyBiases(const std::vector<float>& biases, const Range& rows, const StepTask& task,
                const MatrixBlock& out);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_WEIGHTS_H_
