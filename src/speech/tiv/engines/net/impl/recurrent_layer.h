#ifndef SPEECH_TIV_ENGINES_NET_IMPL_RECURRENT_LAYER_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_RECURRENT_LAYER_H_

#include <cstdint>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/impl/weights.h"
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {

// A dense layer that takes its own output of the last step as one more input. The record must
// outlive it.
class RecurrentLayer : public Layer {
 public:
  RecurrentLayer(const RecurrentLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override { return 2; }
  void Compute(int32_t stage, const StepTask& task) override;
  int64_t StateSize() const override;

 private:
  void ClearSlot(int32_t batch) override;
  float* last_output(int32_t batch) {
    return state() + static_cast<int64_t>(batch) * config_.n_outputs;
  }

  const RecurrentLayerConfig& config_;
  const InputWeights weights_;
  WeightedSum sum_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_RECURRENT_LAYER_H_
