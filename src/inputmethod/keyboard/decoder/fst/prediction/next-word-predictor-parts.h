#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_PARTS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_PARTS_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>

#include "speech/decoder2/contrib/keyboard/rescoring_model.h"

namespace keyboard {
namespace decoder {

namespace fst {
class BiseSymbols;
}  // namespace fst
class WeightDiscounter;

// What a next-word predictor is built on; all of it must outlive the predictor.
struct NextWordPredictorParts {
  const ::fst::Fst<::fst::StdArc>* main_lm = nullptr;
  const ::fst::SymbolTable* word_symbols = nullptr;
  // These may be null.
  const ::fst::SymbolTable* extra_word_symbols = nullptr;  // the user's own words
  speech_decoder::keyboard::RescoringModel* rescoring_model = nullptr;
  const WeightDiscounter* weight_discounter = nullptr;
  const fst::BiseSymbols* bise_symbols = nullptr;  // models of word segments need them
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_PARTS_H_
