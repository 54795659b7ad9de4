#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>

#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model-interface.h"

namespace keyboard {
namespace decoder {

// Null when the model has no use for one. The pointers must outlive the predictor; the graph
// rescoring model is needed with `use_graph_rescoring` only.
std::unique_ptr<MultiWordPredictorInterface> MakeMultiWordPredictor(
    NextWordPredictorInterface* next_word_predictor, const ::fst::SymbolTable* word_symbols,
    lm::GraphRescoringModelInterface* graph_rescoring_model,
    const fst::FstModelParams& fst_model_params, bool use_graph_rescoring, int32_t min_words,
    int32_t max_words, int32_t branching, float word_penalty, float flag_penalty,
    float cost_threshold);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_
