#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_H_

#include <cstdint>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/prediction/base-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-parts.h"
#include "inputmethod/keyboard/decoder/fst/prediction/prediction-cache.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/subword-rewriter.h"

namespace keyboard {
namespace decoder {

// Predicts words from a language model over words: those that follow the context, then those that
// follow ever shorter parts of it, each time at a penalty.
class NextWordPredictor : public BaseNextWordPredictor<int32_t> {
 public:
  NextWordPredictor(const NextWordPredictorParts& parts, const fst::PredictionParams& params);

  // Called once, before anything else: fills the cache with the predictions that come with the
  // model, which have one label each, and with those without a context.
  void LoadPrecomputedPredictions(const fst::PrecomputedPredictionsData& predictions);

  fst::PrecomputedPredictionsData GetPrecomputedPredictionsData() override;
  void PredictFromLm(const std::vector<int32_t>& labels, bool at_sentence_start,
                     int32_t dynamic_state, Nbest* nbest) override;
  // -1 for unknown words.
  std::vector<int32_t> WordsToLabels(const std::vector<std::string>& words) override;

  virtual bool IsValidPrediction(int32_t /*label*/) const { return true; }
  virtual int32_t WordToLabel(const std::string& word) const;

 protected:
  void AddDynamicLmCandidates(const std::vector<int32_t>& labels, bool at_sentence_start,
                              int32_t dynamic_state, Nbest* nbest) override;
  std::string KeyToWord(const int32_t& label) const override { return word_symbols().Find(label); }

 private:
  // What a run through the language model fills. Without rescoring components the costs are those
  // of the model alone.
  struct Walk {
    const speech_decoder::RescoringComponents* rescoring;
    int32_t dynamic_state;
    Nbest* nbest;
  };

  void WalkLm(const std::vector<int32_t>& labels, bool at_sentence_start, const Walk& walk);
  void Insert(int32_t label, float cost, const Walk& walk) const;
  // False when the cache has too few for the state.
  bool InsertCached(int32_t state, float offset, const Walk& walk) const;
  // Adds the words that follow a state, and its number of arcs to `work`; then backs off.
  int32_t InsertWords(int32_t state, const Walk& walk, float* offset, uint32_t* work) const;

  const float user_word_cost_;
  const float backoff_cost_;
  WorkCache<std::pair<int32_t, float>> cache_;  // labels with the costs of the language model
};

// Predicts whole words from vocabularies that also hold pieces of compound words.
class CompoundNextWordPredictor : public NextWordPredictor {
 public:
  CompoundNextWordPredictor(const NextWordPredictorParts& parts,
                            const fst::PredictionParams& params,
                            std::unique_ptr<const SubwordRewriter> rewriter);

  bool IsValidPrediction(int32_t label) const override;
  int32_t WordToLabel(const std::string& word) const override;

 private:
  const std::unique_ptr<const SubwordRewriter> rewriter_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_NEXT_WORD_PREDICTOR_H_
