/*
 * Picks the phrase predictor that fits the model and the settings, or returns null when a
 * requirement is not met.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/prediction/graph-rescoring-multi-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor.h"

namespace keyboard {
namespace decoder {

std::unique_ptr<MultiWordPredictorInterface> MakeMultiWordPredictor(
    const MultiWordPredictorParts& parts, const fst::FstModelParams& model_params,
    MultiWordParams params) {
  if (parts.next_word_predictor == nullptr || parts.word_symbols == nullptr) return nullptr;
  // This comes before the choice below, so a character model is refused with or without graph
  // rescoring.
  if (model_params.lm_type() != fst::WORD_LM) {
    LOG(ERROR) << "Unable to create multi-word predictor. Unsupported LM type: "
               << model_params.lm_type();
    return nullptr;
  }
  // Whatever the caller put into this field is replaced by the setting of the language model.
  params.predictions_per_request = model_params.prediction_params().min_num_predictions();
  if (!parts.use_graph_rescoring) {
    return MultiWordPredictor::Create(parts.next_word_predictor, parts.word_symbols, params);
  }
  ::keyboard::lm::GraphRescoringModelInterface* const model = parts.graph_rescoring_model;
  // The model is looked at only when rescoring is wanted; one with another shape yields null and
  // no fallback to the plain predictor.
  if (model == nullptr || model->num_inputs() != 2 || model->num_outputs() != 1) {
    LOG(ERROR) << "Version of graph-rescoring model is not available.";
    return nullptr;
  }
  return std::make_unique<GraphRescoringMultiWordPredictor>(parts.next_word_predictor,
                                                            parts.word_symbols, model, params);
}

}  // namespace decoder
}  // namespace keyboard
