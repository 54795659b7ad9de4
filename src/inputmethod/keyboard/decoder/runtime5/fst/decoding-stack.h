#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_DECODING_STACK_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_DECODING_STACK_H_

#include <memory>

#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/model-words.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {

// What one language decodes and predicts with, built as a whole and given up as a whole.
struct DecodingStack {
  std::unique_ptr<NextWordPredictorInterface> next_word_predictor;
  std::unique_ptr<MultiWordPredictorInterface> multi_word_predictor;  // null unless it is asked for
  std::unique_ptr<fst::FstKeyboardDecoderInterface> decoder;
};

// What a stack is built on. All of it must outlive the stack.
struct DecodingStackParts {
  const fst::FstModel* model = nullptr;
  const speech_decoder::FstSearchParams* search_params = nullptr;
  const KeyboardLayout* layout = nullptr;
  fst::SpatialModel* spatial_model = nullptr;
  ModelWords* words = nullptr;
};

// Null when the model cannot be decoded with.
std::unique_ptr<DecodingStack> BuildDecodingStack(const DecodingStackParts& parts,
                                                  const DecoderExperimentParams& experiments,
                                                  const fst::FstKeyboardDecoderFactory& factory);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_DECODING_STACK_H_
