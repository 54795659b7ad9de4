#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_GRAPH_RESCORING_MULTI_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_GRAPH_RESCORING_MULTI_WORD_PREDICTOR_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/word-paths.h"
#include "inputmethod/keyboard/lm/neural/graph-rescoring-model-interface.h"

namespace keyboard {
namespace decoder {

// Follows the likeliest next word for up to three words, and lets a neural model decide how many of
// them to propose.
class GraphRescoringMultiWordPredictor : public MultiWordPredictorInterface {
 public:
  // The pointers must outlive the predictor.
  GraphRescoringMultiWordPredictor(NextWordPredictorInterface* next_word_predictor,
                                   const ::fst::SymbolTable* word_symbols,
                                   ::keyboard::lm::GraphRescoringModelInterface* model,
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
  // Lets a path of one word go on as far as it is worth proposing. The context ends in that word,
  // and `offset` characters of it are typed already. The context's text changes.
  void ExtendPath(int32_t offset, fst::WordContextInterface* context, WordPredictions* path);
  // Appends the next word; false when there is none.
  bool AppendBestWord(fst::WordContextInterface* context, WordPredictions* path);
  int32_t DecideWordCount(int32_t offset, const WordPredictions& path);

  NextWordPredictorInterface& next_word_predictor_;
  const ::fst::SymbolTable& word_symbols_;
  ::keyboard::lm::GraphRescoringModelInterface& model_;
  const MultiWordParams params_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_GRAPH_RESCORING_MULTI_WORD_PREDICTOR_H_
