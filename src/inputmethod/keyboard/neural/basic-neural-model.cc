/*
 * Drives an inference engine over a matrix: each column is copied into the engine's input, run as
 * one step, and answered by a column of the result.
 */
#include "inputmethod/keyboard/neural/basic-neural-model.h"

#include <algorithm>
#include <utility>

namespace keyboard {
namespace neural {

std::unique_ptr<BasicNeuralModel> BasicNeuralModel::Create(
    const tiv::NeuralNetworkConfig& nn_config) {
  auto engine = tiv::CreateInferenceEngine(nn_config);
  if (engine == nullptr) return nullptr;
  // make_unique cannot reach the private constructor.
  return std::unique_ptr<BasicNeuralModel>(new BasicNeuralModel(std::move(engine)));
}

BasicNeuralModel::BasicNeuralModel(std::unique_ptr<tiv::InferenceEngine> engine)
    : engine_(std::move(engine)) {}

FloatMatrix BasicNeuralModel::ComputePosteriors(const FloatMatrix& input, bool continue_state) {
  // The reset comes first, so even a call that is refused for its number of rows loses the old
  // state.
  if (!continue_state) engine_->ResetState();
  if (input.rows() != num_inputs()) return FloatMatrix(0, 0);
  FloatMatrix posteriors(num_outputs(), input.cols());
  for (int32_t c = 0; c < input.cols(); ++c) {
    std::copy_n(input.column(c), input.rows(), engine_->GetInputBuffer(0));
    engine_->Run();
    std::copy_n(engine_->GetOutputBuffer(0), posteriors.rows(), posteriors.column(c));
  }
  return posteriors;
}

}  // namespace neural
}  // namespace keyboard
