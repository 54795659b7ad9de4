#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_NEURAL_MODELS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_NEURAL_MODELS_H_

#include <memory>

#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model.h"
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"

namespace keyboard {
namespace decoder {

// The networks that help with predictions. Each is null unless the experiments ask for it and the
// keyboard model brings it.
struct NeuralModels {
  std::unique_ptr<::keyboard::lm::NeuralCharPredictionModel> punctuation;
  std::unique_ptr<::keyboard::lm::GraphRescoringModel> phrase_lengths;
};

// The keyboard model must outlive them. One that cannot be run is left out, after an ERROR line.
NeuralModels MakeNeuralModels(const fst::FstModel& model,
                              const DecoderExperimentParams& experiments);

// Whether the network alone reads the touches: no keyboard geometry beside it.
bool UsesNeuralSpatialModelAlone(const fst::FstModel& model,
                                 const DecoderExperimentParams& experiments);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_NEURAL_MODELS_H_
