#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_INTERFACE_H_

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

namespace keyboard {
namespace decoder {

struct CompletionOptions {
  bool is_gesture = false;
  int32_t text_length = 0;  // of what was typed letter by letter, in characters
};

// Proposes phrases: what may follow the text before the cursor, or a completed word, for several
// words on.
class MultiWordPredictorInterface {
 public:
  virtual ~MultiWordPredictorInterface() = default;

  // One text for each phrase.
  virtual WordPredictions Predict(fst::WordContextInterface* context, int32_t num_predictions) = 0;
  // Lets the best completions of a decode go on with further words.
  virtual void ExtendCompletions(
      const CompletionOptions& options, fst::WordContextInterface* context,
      std::vector<speech_decoder::keyboard::WordCompletion>* completions) = 0;
  // The phrases word by word.
  virtual std::vector<WordPredictions> PredictPaths(fst::WordContextInterface* context,
                                                    int32_t num_predictions) = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_INTERFACE_H_
