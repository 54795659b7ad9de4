#ifndef SPEECH_TIV_ENGINES_NET_IMPL_LSTM_LAYER_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_LSTM_LAYER_H_

#include <cstdint>
#include <vector>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/impl/weights.h"
#include "speech/tiv/engines/net/layer_configs.h"

namespace tiv {

// Whether the gates are normalised: when there are as many scales as gates.
bool LstmUsesLayerNorm(const LstmLayerConfig& config);

// Long short-term memory. Each batch slot has a vector of cells c and its last output h. A step
// computes four gates from the inputs and h, with a weight matrix and biases each:
//
//   c = forget c + input tanh(candidate)
//   h = output tanh(c), perhaps through another matrix
//
// Gates may see the cells, too ("peepholes"), and may be normalised.
//
// The record must outlive the layer.
class LstmLayer : public Layer {
 public:
  LstmLayer(const LstmLayerConfig& config, const LayerSetup& setup);

  int32_t NumStages() const override { return 2; }
  void Compute(int32_t stage, const StepTask& task) override;
  int64_t StateSize() const override { return cell_size_ + output_size_; }

 private:
  struct Gate {
    InputWeights inputs;
    const TivMatrix* recurrent;
    std::vector<float> peephole;  // empty without one
    std::vector<float> scale;     // of the normalisation
    int32_t block;                // where its biases and its sums stand
  };

  Gate MakeGate(const std::vector<TivMatrix>& inputs, const TivMatrix* recurrent,
                const TivMatrix* peephole, const TivMatrix* scale);

  void ComputeCells(const StepTask& task);
  void AddWeightedInputs(const Range& rows, const StepTask& task);
  void UpdateCells(const Range& rows, int32_t batch);
  // Brings the sums of a gate to their final value, before its activation.
  void FinishSums(const Gate& gate, const Range& rows, int32_t batch, const MatrixBlock& sums);
  void ComputeOutput(const StepTask& task);
  void ClearSlot(int32_t batch) override;

  float* cells(int32_t batch) { return state() + static_cast<int64_t>(batch) * config_.n_cells; }
  float* last_output(int32_t batch) {
    return state() + cell_size_ + static_cast<int64_t>(batch) * config_.n_outputs;
  }
  // The sums of a gate, a column for each batch slot.
  MatrixBlock Sums(const Gate& gate, const Range& rows, int32_t num_batches);

  const LstmLayerConfig& config_;
  const int64_t cell_size_, output_size_;
  // In the order of their blocks: output, cell, forget, input; without the third when the forget
  // gate is what the input gate leaves.
  std::vector<Gate> gates_;
  bool use_layer_norm_;
  WeightedSum sum_;
  std::vector<float> sums_;
  std::vector<float> cell_output_;
  std::vector<float> projected_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_LSTM_LAYER_H_
