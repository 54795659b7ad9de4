#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_WORD_PATHS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_WORD_PATHS_H_

#include <fst/symbol-table.h>

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

// Phrases, word by word with their costs, and the contexts that they go on from. Chinese and
// Japanese are written without blanks.

namespace keyboard {
namespace decoder {

// What multi-word predictors are made with.
struct MultiWordParams {
  int32_t min_words = 0;
  int32_t max_words = 0;
  int32_t branching = 0;  // predictions that are followed after each word; 0: no limit
  int32_t predictions_per_request = 10;  // the factory takes it from the model
  int32_t max_characters = 12;
  float word_penalty = 0;
  float gesture_word_penalty = 0;  // for each word after a gesture, beside the other
  float cost_threshold = 0;
};

// Gives the context its text back at the end.
class ScopedContextText {
 public:
  explicit ScopedContextText(fst::WordContextInterface* context)
      : context_(context), text_(context->text()) {}
  ~ScopedContextText() { Restore(); }
  ScopedContextText(const ScopedContextText&) = delete;
  ScopedContextText& operator=(const ScopedContextText&) = delete;

  void Restore() { context_->SetText(text_); }
  const std::string& text() const { return text_; }

 private:
  fst::WordContextInterface* const context_;
  const std::string text_;
};

// Parts the words of a text in Chinese or Japanese, where each character is one.
void PrepareContext(fst::WordContextInterface* context);
void AppendWord(std::string_view word, fst::WordContextInterface* context);
// Appends the words of a completion.
void AppendCompletion(const speech_decoder::keyboard::WordCompletion& completion,
                      const ::fst::SymbolTable& word_symbols, fst::WordContextInterface* context);

std::string PathText(const WordPredictions& path);
// In characters, without what stands between the words.
int32_t PathLength(const WordPredictions& path);
// The text and the cost of each path.
WordPredictions JoinPaths(const std::vector<WordPredictions>& paths);

// Puts the best completions first, in order; the others follow in any order.
void MoveBestToFront(size_t count,
                     std::vector<speech_decoder::keyboard::WordCompletion>* completions);
// Lets a completion, which has a word, go on with another one.
void ExtendCompletion(int32_t label, float cost,
                      speech_decoder::keyboard::WordCompletion* completion);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_WORD_PATHS_H_
