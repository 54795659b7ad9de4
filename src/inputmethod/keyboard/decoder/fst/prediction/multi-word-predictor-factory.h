#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_

#include <fst/symbol-table.h>

#include <memory>

#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/word-paths.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model-interface.h"

namespace keyboard {
namespace decoder {

// What a multi-word predictor is built on; all of it must outlive the predictor.
struct MultiWordPredictorParts {
  NextWordPredictorInterface* next_word_predictor = nullptr;
  const ::fst::SymbolTable* word_symbols = nullptr;
  bool use_graph_rescoring = false;  // the model decides how long a phrase gets
  ::keyboard::lm::GraphRescoringModelInterface* graph_rescoring_model = nullptr;
};

// Null when the language model has no use for one, or what it needs is missing.
std::unique_ptr<MultiWordPredictorInterface> MakeMultiWordPredictor(
    const MultiWordPredictorParts& parts, const fst::FstModelParams& model_params,
    MultiWordParams params);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_FACTORY_H_
