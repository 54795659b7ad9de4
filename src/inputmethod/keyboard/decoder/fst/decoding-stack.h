#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_DECODING_STACK_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_DECODING_STACK_H_

#include <memory>
#include <vector>

#include "base/timer.h"
#include "inputmethod/keyboard/decoder/fst/dynamic-oov-words.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"
#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model-interface.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {

// What one language decodes and predicts with, built as a whole and given up as a whole.
struct DecodingStack {
  // For predictions from a model of characters, where the search has one of its own; else null.
  std::unique_ptr<DynamicLmRescoringModel> prediction_user_models;
  // The user's own models as predictions know them; null without any.
  DynamicLmRescoringModel* user_models = nullptr;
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
  ::keyboard::lm::GraphRescoringModelInterface* phrase_lengths = nullptr;  // may be null
  ModelWords* words = nullptr;
  DynamicOovWords* user_words = nullptr;
  std::vector<lm::DynamicLm*> user_models;
  // Tells how long decodes take.
  fst::LatencyAdaptingDecoder::Clock clock = CycleClockNow;
};

// Null when the model cannot be decoded with. Also makes the words of the user's models decodable.
std::unique_ptr<DecodingStack> BuildDecodingStack(const DecodingStackParts& parts,
                                                  const DecoderExperimentParams& experiments,
                                                  const DecoderAdaptationParams& adaptation);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_DECODING_STACK_H_
