#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/prediction/graph-rescoring-multi-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/word-paths.h"

namespace keyboard {
namespace decoder {

std::unique_ptr<MultiWordPredictorInterface> MakeMultiWordPredictor(
    NextWordPredictorInterface* next_word_predictor, const ::fst::SymbolTable* word_symbols,
    lm::GraphRescoringModelInterface* graph_rescoring_model,
    const fst::FstModelParams& fst_model_params, bool use_graph_rescoring, int32_t min_words,
    int32_t max_words, int32_t branching, float word_penalty, float flag_penalty,
    float cost_threshold) {
  if (next_word_predictor == nullptr || word_symbols == nullptr) return nullptr;
  if (fst_model_params.lm_type() != fst::WORD_LM) {
    LOG(ERROR) << "Unable to create multi-word predictor. Unsupported LM type: "
               << fst_model_params.lm_type();
    return nullptr;
  }
  MultiWordParams params;
  params.min_words = min_words;
  params.max_words = max_words;
  params.branching = branching;
  params.predictions_per_request = fst_model_params.prediction_params().min_num_predictions();
  params.word_penalty = word_penalty;
  params.flag_penalty = flag_penalty;
  params.cost_threshold = cost_threshold;
  if (!use_graph_rescoring) {
    return MultiWordPredictor::Create(next_word_predictor, word_symbols, params);
  }
  if (graph_rescoring_model == nullptr || graph_rescoring_model->num_inputs() != 2 ||
      graph_rescoring_model->num_outputs() != 1) {
    LOG(ERROR) << "Version of graph-rescoring model is not available.";
    return nullptr;
  }
  return std::make_unique<GraphRescoringMultiWordPredictor>(next_word_predictor, word_symbols,
                                                            graph_rescoring_model, params);
}

}  // namespace decoder
}  // namespace keyboard
