/*
 * Computes a convolution with max pooling in four stages, each reading what the one before has
 * left: the summed inputs, the patches, the responses, then the output. Tasks divide the stages
 * along different axes: rows of the sum, positions, filters and batch slots. A stage may thus read
 * what another task wrote, so all tasks must have finished one stage before the next begins.
 */
#include "speech/tiv/engines/net/impl/convolution_layer.h"

#include <algorithm>

namespace tiv {
namespace {

constexpr int32_t kCutAtOne = 6;  // an activation that only this layer knows

}  // namespace

ConvolutionLayer::ConvolutionLayer(const ConvolutionLayerConfig& config, const LayerSetup& setup)
    : Layer({config.n_inputs, config.n_outputs,
             config.n_inputs +
                 int64_t{config.n_convolutions} * (config.filter_dimension + config.n_filters)},
            config.input_connection_ids, setup),
      config_(config),
      sum_(config.weight_type, setup.build) {
  // The buffers are sized once, for the largest batch; the product starts in size_t so that it
  // does not overflow an int.
  const size_t positions = static_cast<size_t>(setup.max_batch_size) * config.n_convolutions;
  inputs_sum_.resize(static_cast<size_t>(setup.max_batch_size) * config.n_inputs);
  patches_.resize(positions * config.filter_dimension);
  responses_.resize(positions * config.n_filters);
}

void ConvolutionLayer::Compute(int32_t stage, const StepTask& task) {
  switch (stage) {
    case 0:
      return AddUpInputs(task);
    case 1:
      return CutPatches(task);
    case 2:
      return Filter(task);
    default:
      return Pool(task);
  }
}

void ConvolutionLayer::AddUpInputs(const StepTask& task) {
  const Range rows = task.Share(config_.n_inputs);
  const MatrixBlock sum = Rows(inputs_sum_.data(), config_.n_inputs, rows, task.num_batches);
  // The buffer still holds the sums of the step before, and the loop below adds to what it finds.
  ZeroMatrixBlock(sum);
  for (const auto& [id, input] : inputs()) {
    AddMatrixBlocks(
        sum,
        Rows(const_cast<float*>(StepInput(input, task)), config_.n_inputs, rows, task.num_batches),
        sum);
  }
}

void ConvolutionLayer::CutPatches(const StepTask& task) {
  const Range positions = task.Share(config_.n_convolutions);
  const int32_t size = config_.filter_dimension;
  for (int32_t b = 0; b < task.num_batches; ++b) {
    if (!task.IsActive(b)) continue;
    const float* const sum = inputs_sum_.data() + int64_t{b} * config_.n_inputs;
    float* const patches = patches_.data() + int64_t{b} * config_.n_convolutions * size;
    for (int32_t p = positions.start; p < positions.start + positions.count; ++p) {
      // Neighbouring patches overlap. With a filter dimension of 3 and 8 positions, patch 7 takes
      // values 7 to 9, so the sum must have at least 10.
      std::copy_n(sum + p, size, patches + int64_t{p} * size);
    }
  }
}

void ConvolutionLayer::Filter(const StepTask& task) {
  const Range rows = sum_.RowsFor(task, config_.n_filters);
  if (rows.count == 0) return;
  // A position of a slot is a column of its own: 8 positions and 4 slots make 32 columns. The
  // biases overwrite old responses, so they go in before the product is added.
  const int32_t positions = config_.n_convolutions * task.num_batches;
  const MatrixBlock out = Rows(responses_.data(), config_.n_filters, rows, positions);
  for (int32_t p = 0; p < positions; ++p) {
    std::copy_n(config_.biases.begin() + rows.start, rows.count, out.column(p));
  }
  const TivMatrix& filters = *config_.filter_matrix;
  const auto vectors = sum_.Prepare(patches_.data(), config_.filter_dimension, task, filters,
                                    config_.n_convolutions);
  sum_.AddProduct(filters, config_.n_filters, rows, vectors, out);
}

void ConvolutionLayer::Pool(const StepTask& task) {
  const Range slots = task.Share(task.num_batches);
  const int32_t num_pools = config_.n_convolutions / config_.pooling_dimension;
  for (int32_t b = slots.start; b < slots.start + slots.count; ++b) {
    float* out = StepOutput(task).column(b);
    // These zeros are the floor of the maximum below, which hides negative responses. They are
    // written before the check, so an idle slot puts out zeros.
    std::fill_n(out, config_.n_outputs, 0.0f);
    if (!task.IsActive(b)) continue;
    const float* response =
        responses_.data() + int64_t{b} * config_.n_convolutions * config_.n_filters;
    // `response` runs on through the positions: with 6 of them and pools of 3, pool 1 takes
    // positions 3 to 5. A remainder is dropped, so 7 positions also make two pools.
    for (int32_t q = 0; q < num_pools; ++q, out += config_.n_filters) {
      for (int32_t k = 0; k < config_.pooling_dimension; ++k) {
        for (int32_t f = 0; f < config_.n_filters; ++f) out[f] = std::max(out[f], *response++);
      }
      if (config_.activation != kCutAtOne) continue;
      for (int32_t f = 0; f < config_.n_filters; ++f) out[f] = std::min(out[f], 1.0f);
    }
  }
}

}  // namespace tiv
