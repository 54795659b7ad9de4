/*
 * Computes a step in two stages. Stage 0 sums biases, weighted inputs and the weighted last output
 * into the step's output, shared among threads by rows, and may rectify it. Stage 1 copies that
 * output into the state, shared by batch slots, for the next step to read.
 */
#include "speech/tiv/engines/net/impl/recurrent_layer.h"

#include <algorithm>

#include "speech/tiv/engines/net/impl/activation.h"

namespace tiv {

RecurrentLayer::RecurrentLayer(const RecurrentLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_inputs, config.n_outputs}, config.input_connection_ids, setup),
      config_(config),
      weights_(MakeInputWeights(config.input_connection_ids, config.weight_matrices)),
      sum_(config.weight_type, setup.build) {}

int64_t RecurrentLayer::StateSize() const {
  return static_cast<int64_t>(max_batch_size()) * config_.n_outputs;
}

void RecurrentLayer::ClearSlot(int32_t batch) {
  std::fill_n(last_output(batch), config_.n_outputs, 0.0f);
}

void RecurrentLayer::Compute(int32_t stage, const StepTask& task) {
  // Kept apart from stage 0 because there each thread reads the whole last output, which must not
  // change while sums are still being made.
  if (stage == 1) {
    const Range slots = task.Share(task.num_batches);
    for (int32_t b = slots.start; b < slots.start + slots.count; ++b) {
      // An unused slot keeps its earlier output.
      if (!task.IsActive(b)) continue;
      std::copy_n(StepOutput(task).column(b), config_.n_outputs, last_output(b));
    }
    return;
  }
  const Range rows = sum_.RowsFor(task, config_.n_outputs);
  if (rows.count == 0) return;
  const MatrixBlock out = StepOutput(task, rows);
  CopyBiases(config_.biases, rows, task, out);
  for (const auto& [id, input] : inputs()) {
    const TivMatrix& weights = *weights_.at(id);
    const auto vectors = sum_.Prepare(StepInput(input, task), config_.n_inputs, task, weights);
    sum_.AddProduct(weights, config_.n_outputs, rows, vectors, out);
  }
  const TivMatrix& recurrent = *config_.recurrent_weight_matrix;
  // Slots lie end to end in the state, so slot 0 is the start of them all. The input products must
  // be done by now, since this call replaces what Prepare gave before.
  const auto last = sum_.Prepare(last_output(0), config_.n_outputs, task, recurrent);
  sum_.AddProduct(recurrent, config_.n_outputs, rows, last, out);
  if (config_.activation == static_cast<int32_t>(ActivationFunctionType::RECTIFIED_LINEAR)) {
    Rectify(out);
  }
}

}  // namespace tiv
