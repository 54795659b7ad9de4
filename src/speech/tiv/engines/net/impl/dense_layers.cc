/*
 * Computes the dense layers: plain, with an auxiliary input, with indices as input (embedding) and
 * with a chosen subset of outputs. Stage 0 overwrites the output with the biases, adds a
 * contribution for each input and rectifies if asked; stage 1, where a layer has one, runs an
 * activation that waits for whole columns. Callers write auxiliary vectors and output indices into
 * buffers obtained from GetExtraInput, which must be filled before the step that reads them is
 * computed.
 */
#include "speech/tiv/engines/net/impl/dense_layers.h"

#include <algorithm>

#include "base/logging.h"
#include "speech/tiv/engines/net/impl/activation.h"

namespace tiv {
namespace {

constexpr int32_t kRectified = static_cast<int32_t>(ActivationFunctionType::RECTIFIED_LINEAR);

// Room for what callers write for each step and batch slot.
size_t ExtraSize(const LayerSetup& setup, int32_t num_steps, int32_t size) {
  // The room does not shrink below the number of steps in the setup. The product starts in size_t,
  // so it does not overflow an int.
  return static_cast<size_t>(std::max(num_steps, setup.num_steps)) * setup.max_batch_size * size;
}

}  // namespace

// Dense

DnnLayer::DnnLayer(const DnnLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_inputs, config.n_outputs}, config.input_connection_ids, setup),
      config_(config),
      weights_(MakeInputWeights(config.input_connection_ids, config.weight_matrices)),
      sum_(config.weight_type, setup.build) {}

bool DnnLayer::HasOwnStage() const { return HasStageOfItsOwn(config_.activation); }

void DnnLayer::Compute(int32_t stage, const StepTask& task) {
  if (stage == 1) return RunActivationStage(config_.activation, task, StepOutput(task));
  const Range rows = sum_.RowsFor(task, config_.n_outputs);
  if (rows.count == 0) return;
  const MatrixBlock out = StepOutput(task, rows);
  // Overwrites the sums of an earlier run, so it must come before the products, which are added.
  CopyBiases(config_.biases, rows, task, out);
  for (const auto& [id, input] : inputs()) {
    const TivMatrix& weights = *weights_.at(id);
    const auto vectors = sum_.Prepare(StepInput(input, task), config_.n_inputs, task, weights);
    sum_.AddProduct(weights, config_.n_outputs, rows, vectors, out);
  }
  // Has to come before the rectification: a sum of -2 and an auxiliary part of 3 give 1, whereas
  // cutting first would give 3.
  AddMore(rows, task);
  if (config_.activation == kRectified) Rectify(out);
}

// Dense with auxiliary input

DnnWithAuxInputLayer::DnnWithAuxInputLayer(const DnnWithAuxInputLayerConfig& config,
                                           const LayerSetup& setup)
    : DnnLayer(config.base_dnn, setup),
      config_(config),
      auxiliary_(ExtraSize(setup, setup.num_steps, config.n_auxiliary)) {}

void DnnWithAuxInputLayer::SetNumSteps(int32_t num_steps) {
  DnnLayer::SetNumSteps(num_steps);
  // Resizing may move the buffer, so a pointer that GetExtraInput gave out earlier must be fetched
  // again.
  auxiliary_.resize(ExtraSize(setup(), num_steps, config_.n_auxiliary));
}

// The size is that of one vector, although the buffer has room for one per step and batch slot.
void* DnnWithAuxInputLayer::GetExtraInput(int32_t* size) {
  *size = config_.n_auxiliary;
  return auxiliary_.data();
}

void DnnWithAuxInputLayer::AddMore(const Range& rows, const StepTask& task) {
  // Steps lie `num_batches` vectors apart, not the largest batch size: with 4 slots and 10
  // auxiliary numbers, step 2 starts at number 80.
  const int64_t step_size = static_cast<int64_t>(task.num_batches) * config_.n_auxiliary;
  const TivMatrix& weights = *config_.auxiliary_weight_matrix;
  const auto vectors =
      sum()->Prepare(auxiliary_.data() + task.step * step_size, config_.n_auxiliary, task, weights);
  sum()->AddProduct(weights, config_.base_dnn.n_outputs, rows, vectors, StepOutput(task, rows));
}

// Embedding

EmbeddingLayer::EmbeddingLayer(const EmbeddingLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_sparse_inputs,
             config.base_config.n_outputs * (config.west_input ? config.n_sparse_inputs : 1)},
            config.base_config.input_connection_ids, setup),
      config_(config),
      tables_(MakeInputWeights(config.base_config.input_connection_ids,
                               config.base_config.weight_matrices)),
      column_(config.base_config.n_outputs) {}

int32_t EmbeddingLayer::NumStages() const {
  return HasStageOfItsOwn(config_.base_config.activation) ? 2 : 1;
}

void EmbeddingLayer::AddColumn(const TivMatrix& table, float index, const Range& rows, float* out) {
  const DnnLayerConfig& base = config_.base_config;
  // Indices come as floats: the nearest number is meant. A file decides what comes in here, so one
  // that the table does not have adds nothing.
  const double rounded = static_cast<double>(index) + 0.5;
  // Written as a negated condition so that NaN, which fails any comparison, returns here and does
  // not reach the cast. The cast drops the fraction: an index of 2.6 becomes 3.1 and selects
  // column 3. With 10 columns, 9.5 becomes 10 and is refused.
  if (!(rounded > -1 && rounded < base.n_inputs)) return;
  const int64_t column = static_cast<int64_t>(rounded);
  const bool row_major = table.layout == 1;
  const int64_t step = row_major ? base.n_inputs : 1;
  // Finds the first wanted entry of the column; `step` leads to the next row. With 4 outputs, 10
  // inputs, column 3 and rows from 2, it is 3 + 2 * 10 = 23 in steps of 10 when row-major,
  // otherwise 3 * 4 + 2 = 14 in steps of 1.
  const int64_t first = (row_major ? column : column * base.n_outputs) + rows.start * step;
  if (table.storage_type == TYPE_FLOAT) {
    const float* const values = table.floats() + first;
    for (int32_t i = 0; i < rows.count; ++i) out[i] += values[i * step];
    return;
  }
  // The entries may lie apart in the table, so they are gathered into one run for
  // DequantizeVector.
  std::vector<uint8_t> bytes(rows.count);
  for (int32_t i = 0; i < rows.count; ++i) bytes[i] = table.bytes()[first + i * step];
  DequantizeVector(bytes.data(), rows.count, table.quantization_type,
                   {table.range_min, table.range_max}, column_.data());
  for (int32_t i = 0; i < rows.count; ++i) out[i] += column_[i];
}

void EmbeddingLayer::Compute(int32_t stage, const StepTask& task) {
  const DnnLayerConfig& base = config_.base_config;
  if (stage == 1) return RunActivationStage(base.activation, task, StepOutput(task));
  const bool is_shared = base.weight_type == TYPE_FLOAT && !config_.west_input;
  // AddColumn unpacks quantized columns into the one buffer `column_`, which tasks must not use at
  // the same time; such tables are therefore left to a single task, and so is `west_input`, whose
  // output has several blocks.
  const Range rows = is_shared ? task.Share(base.n_outputs) : task.AllForLast(base.n_outputs);
  if (rows.count == 0) return;
  const int32_t num_blocks = config_.west_input ? config_.n_sparse_inputs : 1;
  const MatrixBlock out = StepOutput(task);
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    float* const column = out.column(b) + rows.start;
    // With `west_input`, an index has a block of outputs to itself, and each block starts from the
    // biases: for 3 indices and 4 outputs, index 1 fills rows 4 to 7 of 12. Otherwise the columns
    // of all indices add up in one block.
    for (int32_t k = 0; k < num_blocks; ++k) {
      std::copy_n(base.biases.begin() + rows.start, rows.count, column + k * base.n_outputs);
    }
    for (const auto& [id, input] : inputs()) {
      const float* const indices =
          StepInput(input, task) + static_cast<int64_t>(b) * config_.n_sparse_inputs;
      for (int32_t k = 0; k < config_.n_sparse_inputs; ++k) {
        AddColumn(*tables_.at(id), indices[k], rows,
                  column + (config_.west_input ? k * base.n_outputs : 0));
      }
    }
  }
  // When the rows are shared, a task may touch no others, as their sums may be unfinished. A task
  // that works alone covers the whole output with its blocks.
  if (base.activation == kRectified) Rectify(is_shared ? StepOutput(task, rows) : out);
}

// Sparse output

SparseOutputDnnLayer::SparseOutputDnnLayer(const SparseOutputDnnLayerConfig& config,
                                           const LayerSetup& setup)
    : Layer({config.base_config.n_inputs, config.n_sparse_outputs, config.n_sparse_outputs},
            config.base_config.input_connection_ids, setup),
      config_(config),
      weights_(MakeInputWeights(config.base_config.input_connection_ids,
                                config.base_config.weight_matrices)),
      indices_(ExtraSize(setup, setup.num_steps, config.n_sparse_outputs)) {}

int32_t SparseOutputDnnLayer::NumStages() const {
  const auto activation = static_cast<ActivationFunctionType>(config_.base_config.activation);
  // A softmax gets no stage here and leaves plain sums: it would need the sum over all outputs,
  // while this layer computes a chosen few.
  return activation == ActivationFunctionType::SIGMOID || activation == ActivationFunctionType::TANH
             ? 2
             : 1;
}

void SparseOutputDnnLayer::SetNumSteps(int32_t num_steps) {
  Layer::SetNumSteps(num_steps);
  indices_.resize(ExtraSize(setup(), num_steps, config_.n_sparse_outputs));
}

// Unlike the auxiliary input, this reports the size of all lists together, for the steps and batch
// slots there are.
void* SparseOutputDnnLayer::GetExtraInput(int32_t* size) {
  *size = num_steps() * max_batch_size() * config_.n_sparse_outputs;
  return indices_.data();
}

const int32_t* SparseOutputDnnLayer::IndicesOf(const StepTask& task, int32_t batch) const {
  // Lists are spaced by the largest batch size, even when fewer slots are in use: with 8 slots at
  // most and 5 indices per list, step 2 and slot 3 give list 19, which starts at index 95.
  const int64_t list = static_cast<int64_t>(task.step) * max_batch_size() + batch;
  return indices_.data() + list * config_.n_sparse_outputs;
}

void SparseOutputDnnLayer::AddInput(const TivMatrix& weights, const float* input,
                                    const StepTask& task, const MatrixBlock& out) {
  const DnnLayerConfig& base = config_.base_config;
  const int32_t n = base.n_inputs;
  const bool is_float = base.weight_type == TYPE_FLOAT;
  // The distance between neighbouring weights of one output: they lie side by side when row-major,
  // otherwise a whole column of `n_outputs` apart.
  const int64_t step = weights.layout == 1 ? 1 : base.n_outputs;
  std::vector<uint8_t> bytes(is_float ? 0 : n * task.num_batches), byte_row(is_float ? 0 : n);
  QuantizationRange range;
  if (!is_float) {
    // Quantizes the batch once, ahead of the loops, so that its slots share one range, which the
    // products below need to turn bytes back into numbers.
    range = QuantizeBatch({input, n * task.num_batches, task.num_batches, task.active_batches},
                          weights.quantization_type, bytes.data());
  }
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    for (int32_t k = 0; k < config_.n_sparse_outputs; ++k) {
      // Compute has checked these indices already; the reads below rely on it.
      const int64_t row = IndicesOf(task, b)[k];
      const int64_t first = weights.layout == 1 ? row * n : row;
      float product = 0;
      if (is_float) {
        const float* const values = weights.floats() + first;
        const float* const x = input + static_cast<int64_t>(b) * n;
        for (int32_t i = 0; i < n; ++i) product += values[i * step] * x[i];
      } else {
        for (int32_t i = 0; i < n; ++i) byte_row[i] = weights.bytes()[first + i * step];
        // Multiplies one row by one column of length n, so the result is a single float.
        QuantizedMatrixMultiply({byte_row.data(), {weights.range_min, weights.range_max}},
                                {bytes.data() + static_cast<int64_t>(b) * n, range}, {1, 1, n},
                                weights.quantization_type, build(), &product);
      }
      out.column(b)[k] += product;
    }
  }
}

void SparseOutputDnnLayer::Compute(int32_t stage, const StepTask& task) {
  const DnnLayerConfig& base = config_.base_config;
  const MatrixBlock out = StepOutput(task);
  if (stage == 1) return RunActivationStage(base.activation, task, out);
  // One task does the whole stage; the others get an empty range and leave. Stage 1 is handled
  // before this line, because its slots are shared out.
  if (task.AllForLast(1).count == 0) return;
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    for (int32_t k = 0; k < config_.n_sparse_outputs; ++k) {
      const int32_t index = IndicesOf(task, b)[k];
      // Callers write the indices, and one out of range would read outside the biases here and the
      // weights in AddInput. The check ends the program, in optimised builds too.
      CHECK(index >= 0 && index < base.n_outputs) << "an output that the layer does not have";
      out.column(b)[k] = base.biases[index];
    }
  }
  for (const auto& [id, input] : inputs()) {
    AddInput(*weights_.at(id), StepInput(input, task), task, out);
  }
  if (base.activation == kRectified) Rectify(out);
}

}  // namespace tiv
