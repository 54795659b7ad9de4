#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_LABEL_SEQUENCE_NEXT_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_LABEL_SEQUENCE_NEXT_WORD_PREDICTOR_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/context/subword-lm-fst-state.h"
#include "inputmethod/keyboard/decoder/fst/prediction/base-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-parts.h"
#include "inputmethod/keyboard/decoder/fst/prediction/prediction-cache.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"

namespace keyboard {
namespace decoder {

// Predicts words from a language model that spells them in several labels.
class LabelSequenceNextWordPredictor : public BaseNextWordPredictor<std::vector<int32_t>> {
 public:
  using LabelSequence = std::vector<int32_t>;

  // Tells which labels spell which word.
  class WordLabelSequenceMapping {
   public:
    enum class Kind { kWord, kUnfinished, kNoWord };

    virtual ~WordLabelSequenceMapping() = default;
    virtual Kind Classify(const LabelSequence& labels) const = 0;
    virtual std::string LabelsToWord(const LabelSequence& labels) const = 0;
    // Appends the labels; none when the word cannot be spelled. False for what is no word at all.
    virtual bool WordToLabels(std::string_view word, LabelSequence* labels) const = 0;
  };

  LabelSequenceNextWordPredictor(const NextWordPredictorParts& parts,
                                 const fst::PredictionParams& params,
                                 std::unique_ptr<speech::NgramFstState> lm_state,
                                 std::unique_ptr<const WordLabelSequenceMapping> mapping,
                                 const fst::PrecomputedPredictionsData& precomputed_predictions);

  fst::PrecomputedPredictionsData GetPrecomputedPredictionsData() override;
  void PredictFromLm(const std::vector<int32_t>& labels, bool at_sentence_start,
                     int32_t dynamic_state, Nbest* nbest) override;
  // Begins anew after something that is no word.
  std::vector<int32_t> WordsToLabels(const std::vector<std::string>& words) override;

  // Adds the words that begin with `prefix` and go on from a state of the language model, where
  // `costs` is the price of getting there. The second form goes on with the discounts that were met
  // on the way.
  void AddPredictionsFromState(int32_t state, const LabelSequence& prefix, const NbestRecord& costs,
                               Nbest* nbest) const;
  void AddPredictionsFromState(int32_t state, const LabelSequence& prefix, const NbestRecord& costs,
                               const WeightDiscounter::Cursor& discounts, Nbest* nbest) const;

 protected:
  void AddDynamicLmCandidates(const std::vector<int32_t>& labels, bool at_sentence_start,
                              int32_t dynamic_state, Nbest* nbest) override;
  std::string KeyToWord(const LabelSequence& labels) const override {
    return mapping_->LabelsToWord(labels);
  }
  // The cost of a word that the user's own models propose after a context.
  virtual float CandidateCost(const LabelSequence& word, const std::vector<int32_t>& labels,
                              bool at_sentence_start) = 0;

 private:
  // The predictions of the language model alone.
  Nbest WalkLm(const std::vector<int32_t>& labels, bool at_sentence_start, int32_t capacity);
  bool InsertCached(int32_t state, float offset, Nbest* nbest);
  // Moves the state to the one it backs off to; -1 when there is none.
  void BackOff(int32_t* state, float* offset) const;
  void Search(int32_t state, const NbestRecord& costs, const WeightDiscounter::Cursor& discounts,
              LabelSequence* prefix, Nbest* nbest) const;
  float Discount(const LabelSequence& labels) const;
  float RescoreWord(const LabelSequence& labels, int32_t dynamic_state, float cost) const;

  const WeightDiscounter* const weight_discounter_;
  const std::unique_ptr<const WordLabelSequenceMapping> mapping_;
  PredictionCache<LabelSequence> cache_;
  const float backoff_cost_;
};

// Words are their characters and a label that ends them.
class SubwordWordLabelSequenceMapping
    : public LabelSequenceNextWordPredictor::WordLabelSequenceMapping {
 public:
  using LabelSequence = LabelSequenceNextWordPredictor::LabelSequence;

  SubwordWordLabelSequenceMapping(const ::fst::SymbolTable* word_symbols, int32_t word_end_label)
      : word_symbols_(*word_symbols), word_end_label_(word_end_label) {}

  Kind Classify(const LabelSequence& labels) const override;
  std::string LabelsToWord(const LabelSequence& labels) const override;
  bool WordToLabels(std::string_view word, LabelSequence* labels) const override;

 private:
  const ::fst::SymbolTable& word_symbols_;
  const int32_t word_end_label_;
};

// Predicts words from a language model over characters.
class SubwordNextWordPredictor : public LabelSequenceNextWordPredictor {
 public:
  SubwordNextWordPredictor(const NextWordPredictorParts& parts, const fst::FstModelParams& params,
                           const fst::PrecomputedPredictionsData& precomputed_predictions);

  WordPredictions PredictLabels(const std::vector<int32_t>& labels, bool at_sentence_start,
                                int32_t num_predictions) override;

  int32_t word_end_label() const { return word_end_label_; }

 protected:
  // What the language model asks for spelling the word.
  float CandidateCost(const LabelSequence& word, const std::vector<int32_t>& labels,
                      bool at_sentence_start) override;

 private:
  SubwordLmFstState word_state_;
  const int32_t word_end_label_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_LABEL_SEQUENCE_NEXT_WORD_PREDICTOR_H_
