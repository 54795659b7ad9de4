/*
 * Computes a step in four stages, or five with an activation. Each filter's number is made from
 * the inputs, pushed into that filter's memory, replaced by the weighted sum of the memory, and
 * added to its output together with the biases. `filters_` carries the numbers between stages, and
 * the state holds the memories, so the stages must run in this order.
 */
#include "speech/tiv/engines/net/impl/svdf_layer.h"

#include <algorithm>

#include "speech/tiv/engines/net/impl/activation.h"

namespace tiv {
namespace {

std::vector<float> RowByRow(const TivMatrix& matrix, int32_t rows, int32_t columns) {
  std::vector<float> values = ToFloats(matrix);
  if (matrix.layout == 1) return values;
  std::vector<float> turned(values.size());
  for (int32_t i = 0; i < rows; ++i) {
    for (int32_t j = 0; j < columns; ++j) {
      // In a matrix of 2 rows and 3 columns stored by columns, row 1, column 1 is at 1 * 2 + 1 = 3
      // and moves to 1 * 3 + 1 = 4.
      turned[int64_t{i} * columns + j] = values[int64_t{j} * rows + i];
    }
  }
  return turned;
}

// Adds up eight products at a time when the weights came in 8 bits, else one by one.
float WeighedSum(const float* weights, const float* values, int32_t n, bool by_eights) {
  float sum = 0;
  int32_t i = 0;
  // Ten products make one group of eight and two single ones. Grouping changes the order of the
  // additions and so can change the rounding of the sum.
  for (; by_eights && i + 8 <= n; i += 8) {
    float part = weights[i] * values[i];
    for (int32_t j = i + 1; j < i + 8; ++j) part += weights[j] * values[j];
    sum += part;
  }
  for (; i < n; ++i) sum += weights[i] * values[i];
  return sum;
}

}  // namespace

SvdfLayer::SvdfLayer(const SvdfLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_inputs, config.n_outputs}, config.input_connection_ids, setup),
      config_(config),
      num_filters_(config.n_outputs * config.rank),
      features_(MakeInputWeights(config.input_connection_ids, config.feature_weight_matrices)),
      time_weights_(RowByRow(*config.time_weight_matrix, num_filters_, config.memory_size)),
      sum_(config.weight_type, setup.build),
      filters_(static_cast<size_t>(setup.max_batch_size) * num_filters_) {}

int32_t SvdfLayer::NumStages() const {
  // A linear layer has no fifth stage, so the default case of Compute is not reached for it.
  return config_.activation == static_cast<int32_t>(ActivationFunctionType::LINEAR) ? 4 : 5;
}

int64_t SvdfLayer::StateSize() const {
  return static_cast<int64_t>(max_batch_size()) * num_filters_ * config_.memory_size;
}

void SvdfLayer::ClearSlot(int32_t batch) {
  std::fill_n(memory(batch, 0), static_cast<int64_t>(num_filters_) * config_.memory_size, 0.0f);
}

void SvdfLayer::Compute(int32_t stage, const StepTask& task) {
  switch (stage) {
    case 0:
      return ComputeFeatures(task);
    case 1:
      return Remember(task);
    case 2:
      return WeighMemory(task);
    case 3:
      return AddUpFilters(task);
    default:
      return RunActivationStage(config_.activation, task, StepOutput(task));
  }
}

void SvdfLayer::ComputeFeatures(const StepTask& task) {
  const Range rows = sum_.RowsFor(task, num_filters_);
  if (rows.count == 0) return;
  const MatrixBlock out = Rows(filters_.data(), num_filters_, rows, task.num_batches);
  // AddProduct only adds, and the block still holds the weighted sums of the step before.
  ZeroMatrixBlock(out);
  for (const auto& [id, input] : inputs()) {
    const TivMatrix& weights = *features_.at(id);
    const auto vectors = sum_.Prepare(StepInput(input, task), config_.n_inputs, task, weights);
    sum_.AddProduct(weights, num_filters_, rows, vectors, out);
  }
}

void SvdfLayer::Remember(const StepTask& task) {
  // A single thread moves the memories of all slots; the others have nothing to do here.
  if (task.AllForLast(1).count == 0) return;
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    for (int32_t f = 0; f < num_filters_; ++f) {
      float* const m = memory(b, f);
      // Drops the oldest number: a memory of 1, 2, 3, 4 that gets 5 becomes 2, 3, 4, 5. The ranges
      // overlap, which std::copy allows because the target starts before the source.
      std::copy(m + 1, m + config_.memory_size, m);
      m[config_.memory_size - 1] = filters(b)[f];
    }
  }
}

void SvdfLayer::WeighMemory(const StepTask& task) {
  const Range rows = task.Share(num_filters_);
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    for (int32_t f = rows.start; f < rows.start + rows.count; ++f) {
      // Overwrites the filter's new number, which Remember has already put into the memory.
      filters(b)[f] =
          WeighedSum(time_weights_.data() + int64_t{f} * config_.memory_size, memory(b, f),
                     config_.memory_size, config_.weight_type == TYPE_UINT8);
    }
  }
}

void SvdfLayer::AddUpFilters(const StepTask& task) {
  const Range rows = task.Share(config_.n_outputs);
  const MatrixBlock out = StepOutput(task, rows);
  CopyBiases(config_.biases, rows, task, out);
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    for (int32_t k = 0; k < config_.rank; ++k) {
      // With 3 outputs and a rank of 2, output 1 adds filters 1 and 4. The filters are offset by
      // `rows.start`, while the columns of `out` begin at this thread's first row.
      const float* const values = filters(b) + int64_t{k} * config_.n_outputs + rows.start;
      for (int32_t i = 0; i < rows.count; ++i) out.column(b)[i] += values[i];
    }
  }
}

}  // namespace tiv
