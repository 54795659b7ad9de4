#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_

#include <memory>

#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-parts.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"

namespace keyboard {
namespace decoder {

// Makes the predictor for what the labels of a model stand for; null when the model does not do.
std::unique_ptr<NextWordPredictorInterface> MakeNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::FstModelParams& params,
    fst::PrecomputedPredictionsData predictions = {});

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_FACTORY_H_
