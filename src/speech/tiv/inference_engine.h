#ifndef SPEECH_TIV_INFERENCE_ENGINE_H_
#define SPEECH_TIV_INFERENCE_ENGINE_H_

#include <cstdint>
#include <memory>
#include <string_view>

#include "speech/tiv/engines/net/network_config.h"

namespace tiv {

// Runs a network on one or more sequences side by side, each in a batch slot of its own.
//
// For a run, call `ClearBatchSlots`, fill the input buffer of each slot, call `Run` and read the
// output buffers. What the network remembers stays from run to run. Not thread-safe.
class InferenceEngine {
 public:
  // Steps, batch slots, and numbers for each of them.
  struct Shape {
    int32_t num_steps;
    int32_t max_batch_size;
    int32_t width;
  };

  virtual ~InferenceEngine() = default;

  virtual Shape GetInputShape() const = 0;
  virtual Shape GetOutputShape() const = 0;

  // No slot takes part until its input buffer is asked for.
  virtual void ClearBatchSlots() = 0;
  // The inputs of a slot, step after step.
  virtual float* GetInputBuffer(int32_t batch_index) = 0;
  // Does nothing while no slot takes part.
  virtual void Run() = 0;
  // The outputs of a slot, step after step, until the next run or call.
  virtual const float* GetOutputBuffer(int32_t batch_index) = 0;

  // The second input of a layer (see its class) and its size, or null. Layers without a name are
  // called "layer_" and their id.
  virtual void* GetLayerExtraInput(std::string_view layer_name, int32_t* size) = 0;
  // The output of any layer and its width, or null; only for a single batch slot.
  virtual const float* GetLayerOutput(std::string_view layer_name, int32_t* size) = 0;

  // Changes the length of the sequences; buffers have to be asked for again.
  virtual void SetNumSteps(int32_t num_steps, bool reset) = 0;

  // What the network remembers, as one block that callers may copy and write back.
  virtual bool IsStateful() const = 0;
  virtual void* GetState(int32_t* size) = 0;
  virtual void ResetState() = 0;
  virtual void ResetBatchState(int32_t batch_index) = 0;
};

struct InferenceOptions {
  int32_t max_batch_size = 1;
  int32_t num_threads = 1;
  int32_t num_steps = 1;
};

// Null, after an ERROR line, for a network that can't be run. `config` must be of the current
// version and outlive the engine.
std::unique_ptr<InferenceEngine> CreateInferenceEngine(const NeuralNetworkConfig& config,
                                                       const InferenceOptions& options = {});

}  // namespace tiv

#endif  // SPEECH_TIV_INFERENCE_ENGINE_H_
