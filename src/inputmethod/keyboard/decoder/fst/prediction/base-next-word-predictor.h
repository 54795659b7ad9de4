#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BASE_NEXT_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BASE_NEXT_WORD_PREDICTOR_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/hash/hash.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-parts.h"
#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {

// How many predictions are found ahead for a context without words.
constexpr int32_t kNumPrecomputedPredictions = 20;

// What the predictors over an n-gram language model share. `Key` is what a word is in the model: a
// label, or a sequence of them.
//
// One thread at a time. Caches last as long as the predictor.
template <typename Key>
class BaseNextWordPredictor : public NextWordPredictorInterface {
 public:
  // The best predictions. The graph cost is the one without the user's own models.
  using Nbest = NbestKeyedHeap<Key, NbestRecord, absl::Hash<Key>>;

  WordPredictions Predict(const std::vector<std::string>& words, int32_t num_predictions) override {
    return PredictLabels(WordsToLabels(words), /*at_sentence_start=*/true, num_predictions);
  }
  WordPredictions Predict(fst::WordContextInterface* context, int32_t num_predictions) override {
    return PredictLabels(context->labels(), context->at_sentence_start(), num_predictions);
  }

  virtual WordPredictions PredictLabels(const std::vector<int32_t>& labels, bool at_sentence_start,
                                        int32_t num_predictions) {
    Nbest nbest(num_predictions);
    const int32_t dynamic_state =
        rescoring_model_ == nullptr ? 0 : rescoring_model_->ContextState(labels, at_sentence_start);
    PredictFromLm(labels, at_sentence_start, dynamic_state, &nbest);
    AddDynamicLmCandidates(labels, at_sentence_start, dynamic_state, &nbest);
    WordPredictions predictions;
    for (const auto& [key, costs] : nbest.BestFirst()) {
      std::string word = KeyToWord(key);
      // A model may have labels without a symbol.
      if (!word.empty()) predictions.emplace_back(std::move(word), costs.cost);
    }
    return predictions;
  }

  // Adds what the language model predicts. `dynamic_state` is the context as the user's own models
  // know it.
  virtual void PredictFromLm(const std::vector<int32_t>& labels, bool at_sentence_start,
                             int32_t dynamic_state, Nbest* nbest) = 0;
  virtual std::vector<int32_t> WordsToLabels(const std::vector<std::string>& words) = 0;

 protected:
  using StdFst = ::fst::Fst<::fst::StdArc>;

  BaseNextWordPredictor(const NextWordPredictorParts& parts,
                        std::unique_ptr<speech::NgramFstState> lm_state)
      : main_lm_(*CHECK_NOTNULL(parts.main_lm)),
        word_symbols_(*CHECK_NOTNULL(parts.word_symbols)),
        extra_word_symbols_(parts.extra_word_symbols),
        rescoring_model_(parts.rescoring_model),
        lm_state_(std::move(lm_state)) {}

  // Adds what the user's own models predict.
  virtual void AddDynamicLmCandidates(const std::vector<int32_t>& labels, bool at_sentence_start,
                                      int32_t dynamic_state, Nbest* nbest) = 0;
  virtual std::string KeyToWord(const Key& key) const = 0;

  const StdFst& main_lm() const { return main_lm_; }
  const ::fst::SymbolTable& word_symbols() const { return word_symbols_; }
  const ::fst::SymbolTable* extra_word_symbols() const { return extra_word_symbols_; }
  speech_decoder::keyboard::RescoringModel* rescoring_model() const { return rescoring_model_; }
  // Null without a rescoring model.
  const speech_decoder::RescoringComponents* rescoring() const {
    return rescoring_model_ == nullptr ? nullptr : rescoring_model_->components();
  }
  speech::NgramFstState* lm_state() const { return lm_state_.get(); }

 private:
  const StdFst& main_lm_;
  const ::fst::SymbolTable& word_symbols_;
  const ::fst::SymbolTable* const extra_word_symbols_;
  speech_decoder::keyboard::RescoringModel* const rescoring_model_;
  const std::unique_ptr<speech::NgramFstState> lm_state_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BASE_NEXT_WORD_PREDICTOR_H_
