/*
 * Keeps a layer's outputs in one buffer, step after step, and finds the part of it that a task
 * reads or writes. Each step takes `max_batch_size` columns even when a run uses fewer slots, so
 * the place of a slot doesn't depend on the run. The state is memory that somebody else owns, and
 * `SetState` has to come before a reset of a layer that has one.
 */
#include "speech/tiv/engines/net/impl/layer.h"

#include <algorithm>

#include "base/logging.h"

namespace tiv {

// Ten rows for four threads give {0, 3}, {3, 3}, {6, 2} and {8, 2}.
Range StepTask::Share(int32_t n) const {
  const int32_t share = n / num_shards, rest = n % num_shards;
  return shard < rest ? Range{(share + 1) * shard, share + 1} : Range{rest + share * shard, share};
}

MatrixBlock Rows(float* data, int32_t all_rows, const Range& rows, int32_t columns) {
  return {data, all_rows, columns, rows.start, 0, rows.count, columns};
}

Layer::Layer(const Sizes& sizes, const std::vector<int16_t>& input_ids, const LayerSetup& setup)
    : sizes_(sizes),
      input_ids_(input_ids),
      setup_(setup),
      num_steps_(setup.num_steps),
      output_(static_cast<size_t>(setup.num_steps) * setup.max_batch_size * sizes.n_outputs) {}

// Never goes below the size from the setup. Growing may move the buffer, so fetch `output()` again
// afterwards.
void Layer::SetNumSteps(int32_t num_steps) {
  num_steps_ = num_steps;
  output_.resize(static_cast<size_t>(std::max(num_steps, setup_.num_steps)) *
                 setup_.max_batch_size * sizes_.n_outputs);
}

void Layer::SetState(float* state) {
  state_ = state;
  ResetState();
}

void Layer::ResetState() {
  for (int32_t b = 0; b < setup_.max_batch_size; ++b) ResetBatchState(b);
}

void Layer::ResetBatchState(int32_t batch) {
  if (StateSize() == 0) return;
  CHECK(state_ != nullptr);
  CHECK(batch >= 0 && batch < setup_.max_batch_size);
  ClearSlot(batch);
  for (int32_t step = 0; step < num_steps_; ++step) {
    // With 4 slots, batch 1 of step 2 is column 2 * 4 + 1 = 9.
    const size_t column = static_cast<size_t>(step) * setup_.max_batch_size + batch;
    std::fill_n(output_.begin() + column * sizes_.n_outputs, sizes_.n_outputs, 0.0f);
  }
}

const float* Layer::StepInput(const float* input, const StepTask& task) const {
  return input + static_cast<int64_t>(task.step) * sizes_.n_inputs * setup_.max_batch_size;
}

MatrixBlock Layer::StepOutput(const StepTask& task) {
  return StepOutput(task, {0, sizes_.n_outputs});
}

MatrixBlock Layer::StepOutput(const StepTask& task, const Range& rows) {
  const int64_t step_size = static_cast<int64_t>(sizes_.n_outputs) * setup_.max_batch_size;
  return Rows(output_.data() + task.step * step_size, sizes_.n_outputs, rows, task.num_batches);
}

}  // namespace tiv
