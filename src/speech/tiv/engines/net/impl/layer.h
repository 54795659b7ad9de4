#ifndef SPEECH_TIV_ENGINES_NET_IMPL_LAYER_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_LAYER_H_

#include <cstdint>
#include <map>
#include <vector>

#include "speech/tiv/utils/matrix_kernels.h"
#include "speech/tiv/utils/quantization_utils.h"

namespace tiv {

struct Range {
  int32_t start = 0;
  int32_t count = 0;
};

// One stage of one step of a layer, as one of the threads that share it sees it.
struct StepTask {
  int32_t num_batches;            // slots from the first to the last one in use
  const int32_t* active_batches;  // for each of them, 0 if it is not in use
  int32_t shard = 0;
  int32_t num_shards = 1;
  int32_t step = 0;

  bool IsActive(int32_t batch) const { return active_batches[batch] != 0; }
  // This thread's part of `n` things; the first ones get one more where it can't be even.
  Range Share(int32_t n) const;
  // All of them for the last thread, which works on its own.
  Range AllForLast(int32_t n) const { return {0, shard == num_shards - 1 ? n : 0}; }
};

// What a network says of a layer besides the layer's own record.
struct LayerSetup {
  struct Target {
    int16_t layer;  // id of the layer that takes the output
    int16_t input;  // as which of its inputs
  };

  int32_t id = 0;
  bool is_input = false;
  bool is_output = false;
  bool is_backwards = false;  // the last step comes first
  std::vector<Target> targets;
  int32_t num_steps = 1;
  int32_t max_batch_size = 1;
  Build build = Build::kPortable;
};

// A layer of a network. For each step of a run, it computes a vector of outputs from the vectors of
// its inputs, for several batch slots side by side.
//
// Inputs and outputs are matrices with a column for each batch slot, one matrix for each step. Each
// step has one or more stages; threads may share a stage but meet before the next.
class Layer {
 public:
  struct Sizes {
    int32_t n_inputs;  // of each input connection
    int32_t n_outputs;
    int64_t n_others = 0;  // more that it keeps for a step, where its weights don't bound them
  };

  Layer(const Sizes& sizes, const std::vector<int16_t>& input_ids, const LayerSetup& setup);
  virtual ~Layer() = default;
  Layer(const Layer&) = delete;
  Layer& operator=(const Layer&) = delete;

  const LayerSetup& setup() const { return setup_; }
  const Sizes& sizes() const { return sizes_; }
  const std::vector<int16_t>& input_ids() const { return input_ids_; }
  float* output() { return output_.data(); }
  int32_t num_steps() const { return num_steps_; }

  virtual int32_t NumStages() const = 0;
  virtual void Compute(int32_t stage, const StepTask& task) = 0;

  // What has come in since the last run; `input` must stay until the layer is computed.
  void SetInput(int16_t id, const float* input) { inputs_[id] = input; }
  bool HasAllInputs() const { return inputs_.size() == input_ids_.size(); }
  void ClearInputs() { inputs_.clear(); }

  // The outputs are kept only while the number of steps stays.
  virtual void SetNumSteps(int32_t num_steps);

  // What the layer remembers from step to step, as a number of floats that somebody else keeps for
  // it; 0 for one without memory. `SetState` clears it.
  virtual int64_t StateSize() const { return 0; }
  void SetState(float* state);
  void ResetState();
  void ResetBatchState(int32_t batch);

  // A second input, which callers write into this memory before a run, and its number of values;
  // null for most layers. Ask again after `SetNumSteps`.
  virtual void* GetExtraInput(int32_t* /*size*/) { return nullptr; }

 protected:
  // The parts of the state that belong to one batch slot. Called with memory in place.
  virtual void ClearSlot(int32_t /*batch*/) {}
  float* state() const { return state_; }

  const std::map<int16_t, const float*>& inputs() const { return inputs_; }
  const float* StepInput(const float* input, const StepTask& task) const;
  // The outputs of a step: a column for each batch slot.
  MatrixBlock StepOutput(const StepTask& task);
  // The same rows of the slots that this run looks at.
  MatrixBlock StepOutput(const StepTask& task, const Range& rows);

  Build build() const { return setup_.build; }
  int32_t max_batch_size() const { return setup_.max_batch_size; }

 private:
  const Sizes sizes_;
  const std::vector<int16_t> input_ids_;
  const LayerSetup setup_;
  int32_t num_steps_;
  std::vector<float> output_;
  std::map<int16_t, const float*> inputs_;
  float* state_ = nullptr;
};

// Rows of a matrix that is stored column by column, over its first columns.
MatrixBlock Rows(float* data, int32_t all_rows, const Range& rows, int32_t columns);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_LAYER_H_
