/*
 * Passes phrases to a neural network that Create builds from the serializer's configuration;
 * without a network there is no model, so model_ is not null in the other methods.
 */
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model.h"

#include <utility>

#include "base/logging.h"

namespace keyboard {
namespace lm {

std::unique_ptr<GraphRescoringModel> GraphRescoringModel::Create(
    const neural::BasicNeuralModelSerializer* serializer) {
  CHECK(serializer != nullptr);
  auto model = neural::BasicNeuralModel::Create(serializer->nn_config());
  if (model == nullptr) return nullptr;
  return std::unique_ptr<GraphRescoringModel>(new GraphRescoringModel(std::move(model)));
}

GraphRescoringModel::GraphRescoringModel(std::unique_ptr<neural::BasicNeuralModel> model)
    : model_(std::move(model)) {}

neural::FloatMatrix GraphRescoringModel::ComputePosteriors(const neural::FloatMatrix& input) {
  // Each call starts afresh, so the answer for a phrase doesn't depend on those computed before.
  return model_->ComputePosteriors(input, /*continue_state=*/false);
}

}  // namespace lm
}  // namespace keyboard
