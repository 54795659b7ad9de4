#ifndef SPEECH_TIV_ENGINES_NET_IMPL_CONVOLUTION_LAYER_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_CONVOLUTION_LAYER_H_

#include <cstdint>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/impl/weights.h"
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {

// Adds up its inputs, slides filters over the sum, one value at a time, and keeps the largest
// response of each filter in each pool of neighbouring positions; never less than 0.
//
// The record must outlive the layer.
class ConvolutionLayer : public Layer {
 public:
  ConvolutionLayer(const ConvolutionLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override { return 4; }
  void Compute(int32_t stage, const StepTask& task) override;

 private:
  void AddUpInputs(const StepTask& task);
  void CutPatches(const StepTask& task);
  void Filter(const StepTask& task);
  void Pool(const StepTask& task);

  const ConvolutionLayerConfig& config_;
  WeightedSum sum_;
  std::vector<float> inputs_sum_;
  std::vector<float> patches_;    // what the filters see at each position
  std::vector<float> responses_;  // of all filters at each position
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_CONVOLUTION_LAYER_H_
