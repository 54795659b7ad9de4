#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>

#include <memory>

#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"

namespace keyboard {
namespace decoder {

namespace fst {
class BiseSymbols;
}  // namespace fst
class WeightDiscounter;

// Makes the predictor for what the labels of a model stand for; null when the model does not do.
//
// The pointers must outlive the predictor. The extra word symbols, the rescoring model and the
// weight discounter may be null, and so may the segment symbols of models that need none.
std::unique_ptr<NextWordPredictorInterface> MakeNextWordPredictor(
    const fst::FstModelParams& params, const ::fst::Fst<::fst::StdArc>* main_lm,
    const ::fst::SymbolTable* word_symbols, const ::fst::SymbolTable* extra_word_symbols,
    speech_decoder::keyboard::RescoringModel* rescoring_model,
    const WeightDiscounter* weight_discounter,
    const fst::PrecomputedPredictionsData& precomputed_predictions,
    const fst::BiseSymbols* bise_symbols);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_
