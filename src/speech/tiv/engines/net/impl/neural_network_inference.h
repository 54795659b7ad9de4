#ifndef SPEECH_TIV_ENGINES_NET_IMPL_NEURAL_NETWORK_INFERENCE_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_NEURAL_NETWORK_INFERENCE_H_

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/inference_engine.h"
#include "speech/tiv/utils/compute_pool.h"

namespace tiv {

// A network as layers that hand their outputs on. Who comes after whom follows from the connections
// and never changes, so it is found once, when the network is made.
class NeuralNetworkInference : public InferenceEngine {
 public:
  explicit NeuralNetworkInference(const InferenceOptions& options);

  // Must succeed before anything else is called. `config` must outlive the network.
  bool Init(const NeuralNetworkConfig& config);

  Shape GetInputShape() const override { return {num_steps_, options_.max_batch_size, n_inputs_}; }
  Shape GetOutputShape() const override {
    return {num_steps_, options_.max_batch_size, n_outputs_};
  }
  void ClearBatchSlots() override;
  float* GetInputBuffer(int32_t batch_index) override;
  void Run() override;
  const float* GetOutputBuffer(int32_t batch_index) override;
  void* GetLayerExtraInput(std::string_view layer_name, int32_t* size) override;
  const float* GetLayerOutput(std::string_view layer_name, int32_t* size) override;
  void SetNumSteps(int32_t num_steps, bool reset) override;
  bool IsStateful() const override;
  void* GetState(int32_t* size) override;
  void ResetState() override;
  void ResetBatchState(int32_t batch_index) override;

 private:
  // A layer with the inputs that it gets: from the layer named, or from outside for null.
  struct Step {
    Layer* layer;
    std::vector<std::pair<int16_t, Layer*>> inputs;
  };

  bool MakeLayers(const NeuralNetworkConfig& config);
  const char* FindOutputLayer();
  const char* CheckConnections() const;
  const char* MakePlan();
  void AllocateState();
  void AllocateBuffers();
  void Compute(Layer* layer);
  void CheckBatchIndex(int32_t batch_index) const;

  const InferenceOptions options_;
  int32_t n_inputs_ = 0;
  int32_t n_outputs_ = 0;
  int32_t num_steps_;
  ComputePool pool_;
  std::vector<int32_t> active_batches_;
  int32_t num_batches_ = 0;
  std::map<int16_t, std::unique_ptr<Layer>> layers_;
  std::map<std::string, Layer*, std::less<>> layers_by_name_;
  Layer* output_layer_ = nullptr;
  std::vector<Step> plan_;
  std::vector<float> state_;
  // Callers see one slot after another, layers one step after another. With a single slot both are
  // the same, and the last two stay empty.
  std::vector<float> input_;
  std::vector<float> input_by_steps_;
  std::vector<float> output_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_NEURAL_NETWORK_INFERENCE_H_
