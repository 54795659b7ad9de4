/*
 * Creates the neural models that the experiments ask for and the loaded model has data for. A null
 * member of the result means that the feature is off, has no data or could not be set up, so
 * callers must check before use.
 */
#include "inputmethod/keyboard/decoder/fst/neural-models.h"

#include "base/logging.h"

namespace keyboard {
namespace decoder {

NeuralModels MakeNeuralModels(const fst::FstModel& model,
                              const DecoderExperimentParams& experiments) {
  NeuralModels models;
  // Either experiment is enough, and both share one model and one cost.
  const bool wants_punctuation =
      experiments.enable_punctuation_prediction() || experiments.punctuation_for_multi_word();
  if (wants_punctuation && model.neural_char_prediction_model() != nullptr) {
    models.punctuation = ::keyboard::lm::NeuralCharPredictionModel::Create(
        model.neural_char_prediction_model(), experiments.punctuation_prediction_cost());
    if (models.punctuation == nullptr) {
      LOG(ERROR) << "Cannot create punctuation prediction model.";
    }
  }
  if (experiments.enable_graph_rescoring() && model.neural_char_lm() != nullptr) {
    models.phrase_lengths = ::keyboard::lm::GraphRescoringModel::Create(model.neural_char_lm());
    // A failure is logged and leaves the member null, without affecting the punctuation model.
    if (models.phrase_lengths == nullptr) LOG(ERROR) << "Cannot create graph rescoring model.";
  }
  return models;
}

bool UsesNeuralSpatialModelAlone(const fst::FstModel& model,
                                 const DecoderExperimentParams& experiments) {
  // False when the spatial models are to be mixed, even if the neural one is there.
  return experiments.use_neural_spatial_model() && model.neural_spatial_model() != nullptr &&
         !experiments.mix_spatial_models();
}

}  // namespace decoder
}  // namespace keyboard
