#ifndef SPEECH_TIV_ENGINES_NET_IMPL_DENSE_LAYERS_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_DENSE_LAYERS_H_

#include <cstdint>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/impl/weights.h"
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {

// The layers that end in f(biases + sums over the inputs). Their records must outlive them.

// f(biases + W x) with the weights W and the values x of each input connection.
class DnnLayer : public Layer {
 public:
  DnnLayer(const DnnLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override { return HasOwnStage() ? 2 : 1; }
  void Compute(int32_t stage, const StepTask& task) override;

 protected:
  // Adds what comes from elsewhere, before the activation.
  virtual void AddMore(const Range& /*rows*/, const StepTask& /*task*/) {}
  WeightedSum* sum() { return &sum_; }

 private:
  bool HasOwnStage() const;

  const DnnLayerConfig& config_;
  const InputWeights weights_;
  WeightedSum sum_;
};

// A dense layer that also weighs a vector which callers put into its extra input: `n_auxiliary`
// values for each batch slot in use, step after step.
class DnnWithAuxInputLayer : public DnnLayer {
 public:
  DnnWithAuxInputLayer(const DnnWithAuxInputLayerConfig& config, const LayerSetup& setup);

  void SetNumSteps(int32_t num_steps) override;
  void* GetExtraInput(int32_t* size) override;

 private:
  void AddMore(const Range& rows, const StepTask& task) override;

  const DnnWithAuxInputLayerConfig& config_;
  std::vector<float> auxiliary_;
};

// Its inputs are numbers of columns in tables; the columns are added to the biases, either all into
// one vector or each into a vector of its own (`west_input`).
class EmbeddingLayer : public Layer {
 public:
  EmbeddingLayer(const EmbeddingLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override;
  void Compute(int32_t stage, const StepTask& task) override;

 private:
  void AddColumn(const TivMatrix& table, float index, const Range& rows, float* out);

  const EmbeddingLayerConfig& config_;
  const InputWeights tables_;
  std::vector<float> column_;
};

// Computes only some outputs of a large dense layer: those whose numbers callers put into its extra
// input, `n_sparse_outputs` int32 for each batch slot and step.
class SparseOutputDnnLayer : public Layer {
 public:
  SparseOutputDnnLayer(const SparseOutputDnnLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override;
  void Compute(int32_t stage, const StepTask& task) override;
  void SetNumSteps(int32_t num_steps) override;
  void* GetExtraInput(int32_t* size) override;

 private:
  const int32_t* IndicesOf(const StepTask& task, int32_t batch) const;
  void AddInput(const TivMatrix& weights, const float* input, const StepTask& task,
                const MatrixBlock& out);

  const SparseOutputDnnLayerConfig& config_;
  const InputWeights weights_;
  std::vector<int32_t> indices_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_DENSE_LAYERS_H_
