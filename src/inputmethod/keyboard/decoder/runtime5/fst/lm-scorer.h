#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORER_H_

#include <cstdint>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {

// Tells how likely single words are after a text, in a model of whole words and in each of the
// user's own models. Scores are log-probabilities; minus infinity: unknown.
class LmScorer {
 public:
  // The pointers must outlive the scorer; `user_models` may be null.
  LmScorer(std::string_view model_name, const fst::FstModel* model,
           const speech::AugmentedSymbolTable* word_symbols, DynamicLmRescoringModel* user_models);

  // To be called before words are scored, even after the same text: the user's models may have
  // learnt.
  void SetContext(std::string_view text);

  // One score for each model, where IndexOf says.
  std::vector<float> Score(std::string_view text);
  // -1 for an unknown model.
  int32_t IndexOf(std::string_view model_name) const;

 private:
  const fst::FstModel& model_;
  const speech::AugmentedSymbolTable& word_symbols_;
  DynamicLmRescoringModel* const user_models_;
  speech::NgramFstState lm_state_;
  StringMap<int32_t> index_by_name_;

  // The text before the word, as labels of the main model. -1 stands for what it does not know.
  std::vector<int32_t> context_;
  bool at_sentence_start_ = false;

  // After that text
  int32_t main_state_ = ::fst::kNoStateId;
  float context_cost_ = 0;  // in the main model
  int32_t user_state_ = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_LM_SCORER_H_
