#ifndef INPUTMETHOD_KEYBOARD_NEURAL_BASIC_NEURAL_MODEL_H_
#define INPUTMETHOD_KEYBOARD_NEURAL_BASIC_NEURAL_MODEL_H_

#include <memory>

#include "inputmethod/keyboard/neural/float-matrix.h"
#include "speech/tiv/inference_engine.h"

namespace keyboard {
namespace neural {

// Runs a network over the columns of a matrix, one step each. One caller at a time.
class BasicNeuralModel {
 public:
  // Null after an ERROR line for a network that can't be run. `nn_config` must outlive the model.
  static std::unique_ptr<BasicNeuralModel> Create(const tiv::NeuralNetworkConfig& nn_config);

  int32_t num_inputs() const { return engine_->GetInputShape().width; }
  int32_t num_outputs() const { return engine_->GetOutputShape().width; }

  // A column of outputs for each column of `input`; none for an input with the wrong number of
  // rows. The network begins anew, or goes on where the last call ended.
  FloatMatrix ComputePosteriors(const FloatMatrix& input, bool continue_state);

 private:
  explicit BasicNeuralModel(std::unique_ptr<tiv::InferenceEngine> engine);

  const std::unique_ptr<tiv::InferenceEngine> engine_;
};

}  // namespace neural
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_NEURAL_BASIC_NEURAL_MODEL_H_
