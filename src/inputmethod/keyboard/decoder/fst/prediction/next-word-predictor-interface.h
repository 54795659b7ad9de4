#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_INTERFACE_H_

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"

namespace keyboard {
namespace decoder {
namespace fst {
class PrecomputedPredictionsData;
}  // namespace fst

// Words with their costs, cheapest first.
using WordPredictions = std::vector<std::pair<std::string, float>>;

// Proposes the words most likely to follow the text before the cursor.
class NextWordPredictorInterface {
 public:
  virtual ~NextWordPredictorInterface() = default;

  // The words begin at a sentence start.
  virtual WordPredictions Predict(const std::vector<std::string>& words,
                                  int32_t num_predictions) = 0;
  virtual WordPredictions Predict(fst::WordContextInterface* context, int32_t num_predictions) = 0;

  // The predictions without any context, for storage in a model.
  virtual fst::PrecomputedPredictionsData GetPrecomputedPredictionsData() = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_INTERFACE_H_
