#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/word-paths.h"

namespace keyboard {
namespace decoder {

// Finds phrases by asking for the next word after each predicted one, as long as they are likely
// and short enough.
class MultiWordPredictor : public MultiWordPredictorInterface {
 public:
  // Null when either pointer is; both must outlive the predictor.
  static std::unique_ptr<MultiWordPredictor> Create(NextWordPredictorInterface* next_word_predictor,
                                                    const ::fst::SymbolTable* word_symbols,
                                                    const MultiWordParams& params);

  WordPredictions Predict(fst::WordContextInterface* context, int32_t num_predictions) override {
    return JoinPaths(PredictPaths(context, num_predictions));
  }
  void ExtendCompletions(
      const CompletionOptions& options, fst::WordContextInterface* context,
      std::vector<speech_decoder::keyboard::WordCompletion>* completions) override;
  std::vector<WordPredictions> PredictPaths(fst::WordContextInterface* context,
                                            int32_t num_predictions) override;

 private:
  // One search for phrases.
  struct Search {
    fst::WordContextInterface* context;
    float word_penalty;
    int32_t offset;  // the length of what the phrases complete, in characters
    int32_t min_predictions;
    std::vector<WordPredictions> paths;
  };

  MultiWordPredictor(NextWordPredictorInterface* next_word_predictor,
                     const ::fst::SymbolTable* word_symbols, const MultiWordParams& params);

  std::vector<WordPredictions> FindPaths(fst::WordContextInterface* context, bool is_gesture,
                                         int32_t offset, int32_t min_predictions);
  // Adds the phrases that go on from the words of `prefix`. With their next word, they have
  // `words_predicted` words.
  void Expand(const WordPredictions& prefix, int32_t words_predicted, Search* search);
  bool IsFollowed(size_t index) const;

  NextWordPredictorInterface& next_word_predictor_;
  const ::fst::SymbolTable& word_symbols_;
  const MultiWordParams params_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_MULTI_WORD_PREDICTOR_H_
