#ifndef INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_H_
#define INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_H_

#include <memory>

#include "inputmethod/keyboard/lm/neural/graph-rescoring-model-interface.h"
#include "inputmethod/keyboard/neural/basic-neural-model.h"
#include "inputmethod/keyboard/neural/neural-model-serializer.h"

namespace keyboard {
namespace lm {

// Has a network decide how long a proposed phrase should be.
class GraphRescoringModel : public GraphRescoringModelInterface {
 public:
  // Null after an ERROR line for a network that can't be run. `serializer` must outlive the model.
  static std::unique_ptr<GraphRescoringModel> Create(
      const neural::BasicNeuralModelSerializer* serializer);

  neural::FloatMatrix ComputePosteriors(const neural::FloatMatrix& input) override;
  int32_t num_inputs() const override { return model_->num_inputs(); }
  int32_t num_outputs() const override { return model_->num_outputs(); }

 private:
  explicit GraphRescoringModel(std::unique_ptr<neural::BasicNeuralModel> model);

  const std::unique_ptr<neural::BasicNeuralModel> model_;
};

}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_H_
