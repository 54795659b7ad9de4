#ifndef INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_INTERFACE_H_

#include <cstdint>

#include "inputmethod/keyboard/neural/float-matrix.h"

namespace keyboard {
namespace lm {

// Decides how many words of a phrase are worth proposing.
class GraphRescoringModelInterface {
 public:
  virtual ~GraphRescoringModelInterface() = default;

  // One column for each length of the phrase, in the input and in the answer.
  virtual neural::FloatMatrix ComputePosteriors(const neural::FloatMatrix& input) = 0;

  // The rows of the input and of the answer.
  virtual int32_t num_inputs() const = 0;
  virtual int32_t num_outputs() const = 0;
};

}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_NEURAL_GRAPH_RESCORING_MODEL_INTERFACE_H_
