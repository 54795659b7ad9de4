#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_MULTI_DYNAMIC_RESCORING_LM_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_MULTI_DYNAMIC_RESCORING_LM_H_

#include <cstdint>
#include <map>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/rescoring/word-histories.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "speech/decoder2/contrib/keyboard/keyboard_rescoring_lm.h"
#include "speech/portable/fst/augmented_symbol_table.h"

namespace keyboard {
namespace decoder {

namespace lm {
class DynamicLm;
}  // namespace lm

// Scores whole words with all of the user's own models at once: one cost for each of them.
//
// A search asks for some 900 words at each key press. Nearly all are unknown to the user's models,
// so it is remembered what each label is in each model.
class MultiDynamicRescoringLm : public speech_decoder::keyboard::KeyboardRescoringLm {
 public:
  struct Options {
    // Smaller models know too little to predict the first word of a sentence.
    int32_t min_lexicon_size_at_sentence_start = 200;
    bool words_are_segments = false;  // the main model knows words only piece by piece
    bool skip_char_symbols = false;   // symbols of single characters are no words
    bool keep_unknown_words = false;  // tell histories apart by words that no model knows, too
  };

  // All must outlive this object. `word_symbols` are those of the main model and the words added.
  MultiDynamicRescoringLm(std::vector<lm::DynamicLm*> lms,
                          const speech::AugmentedSymbolTable* word_symbols, const Options& options);

  bool SupportsPartialRescoring() const override { return !options_.keep_unknown_words; }
  void Reset() override;
  int32_t ContextState() const override { return context_state_; }
  int32_t InitialState() const override { return WordHistories::kEmpty; }
  int32_t NumComponents() const override { return static_cast<int32_t>(lms_.size()); }
  // False when no model knows the word, unless unknown words are kept.
  bool ScoreNextWord(int32_t state, int32_t label, float cost, std::vector<float>* scores,
                     int32_t* next_state) override;
  bool IsLabelOutsideSet(int32_t label) const override;

  void SetContext(const std::vector<int32_t>& history, bool add_sentence_start) override;
  int32_t StateForContext(const std::vector<int32_t>& history, bool add_sentence_start) override;
  bool CheckContext(const std::vector<int32_t>&, bool) override { return true; }
  std::map<int32_t, float> PredictNextWords(const std::vector<int32_t>& history,
                                            bool add_sentence_start) override;

 protected:
  util::Status InitializeLm(const speech_decoder::RescoringLmParams&) override { return {}; }

 private:
  // What the words are in one model, as far as somebody has asked.
  struct Terms {
    uint64_t lexicon_version = 0;  // for which the ids hold
    std::vector<int32_t> ids;      // by label
  };

  void FollowLexicon(const lm::DynamicLm& lm, Terms* terms) const;
  int32_t TermId(size_t lm, int32_t label);
  int32_t FindTermId(size_t lm, int32_t label) const;
  // The last words that the models can look at, with the start of the sentence if it is near.
  std::vector<int32_t> Trim(const std::vector<int32_t>& history, bool add_sentence_start) const;
  int32_t StateAfter(const std::vector<int32_t>& labels);

  const std::vector<lm::DynamicLm*> lms_;
  const speech::AugmentedSymbolTable* const word_symbols_;
  const Options options_;
  const CharSymbols char_symbols_;
  const int64_t first_added_label_;
  const int32_t sentence_start_;  // the label; -1 without one
  size_t max_order_ = 0;
  std::vector<Terms> terms_;  // by model
  WordHistories histories_;
  std::vector<int32_t> context_;  // labels
  int32_t context_state_ = WordHistories::kEmpty;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESCORING_MULTI_DYNAMIC_RESCORING_LM_H_
