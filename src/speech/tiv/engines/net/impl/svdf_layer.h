#ifndef SPEECH_TIV_ENGINES_NET_IMPL_SVDF_LAYER_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_SVDF_LAYER_H_

#include <cstdint>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/impl/weights.h"
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {

// A dense layer over the last steps, with its weights taken apart: a filter first makes one number
// of a step's inputs, keeps the last `memory_size` of them, and weighs these. Each output adds up
// `rank` filters.
//
// The record must outlive the layer.
class SvdfLayer : public Layer {
 public:
  SvdfLayer(const SvdfLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override;
  void Compute(int32_t stage, const StepTask& task) override;
  int64_t StateSize() const override;

 private:
  void ComputeFeatures(const StepTask& task);
  void Remember(const StepTask& task);
  void WeighMemory(const StepTask& task);
  void AddUpFilters(const StepTask& task);
  void ClearSlot(int32_t batch) override;

  // The numbers of a filter, oldest first.
  float* memory(int32_t batch, int32_t filter) {
    return state() + (static_cast<int64_t>(batch) * num_filters_ + filter) * config_.memory_size;
  }
  float* filters(int32_t batch) { return filters_.data() + int64_t{batch} * num_filters_; }

  const SvdfLayerConfig& config_;
  const int32_t num_filters_;  // the k-th of output u is k * n_outputs + u
  const InputWeights features_;
  std::vector<float> time_weights_;  // one filter after another
  WeightedSum sum_;
  std::vector<float> filters_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_SVDF_LAYER_H_
