#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_SUBWORD_COMPLETION_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_SUBWORD_COMPLETION_PREDICTOR_H_

#include <cstdint>
#include <limits>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "absl/hash/hash.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/bise-subword-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/label-sequence-next-word-predictor.h"
#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"
#include "speech/decoder2/contrib/keyboard/reachable_words.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"

namespace keyboard {
namespace decoder {

// Proposes whole words for what was typed so far, in models that build their words of pieces: it
// lets the predictor of next words go on from where each token stands in the language model.
//
// One decoder uses it, on one thread.
class PieceCompletionPredictor : public speech_decoder::keyboard::WordCompletionPredictorInterface {
 public:
  // The worst completion comes first.
  speech_decoder::keyboard::FramePredictions Predict(const speech_decoder::BestTokens& tokens,
                                                     int32_t frame) override;

 protected:
  using LabelSequence = std::vector<int32_t>;
  using Nbest = NbestKeyedHeap<LabelSequence, NbestRecord, absl::Hash<LabelSequence>>;

  // The parts that a `WordCompletionPredictorFactory` gets, all of which must outlive the
  // predictor. Without rescoring components, which may be null, the user's models have no say.
  struct SearchParts {
    const speech_decoder::keyboard::KeyboardFstDecoderParams& params;
    const speech_decoder::keyboard::ComposedKeyboardDecoderGraph* graph;
    const ::fst::CompositeLmFst& lm;
    const speech_decoder::RescoringComponents* rescoring;
  };
  PieceCompletionPredictor(const SearchParts& parts, int32_t max_completions);

  virtual bool EndsWord(int32_t label) const = 0;
  // Adds the words that can follow from a state of the graph, each behind the pieces of the last
  // word on the way there, which it may go on with or leave as it is. The costs are those of
  // getting there; what lookahead has charged ahead of it is taken off.
  virtual void AddCompletions(int32_t state, const LabelSequence& word, const NbestRecord& costs,
                              Nbest* nbest) = 0;

  const speech_decoder::keyboard::ComposedKeyboardDecoderGraph& graph() const { return graph_; }
  const ::fst::CompositeLmFst& lm() const { return lm_; }

 private:
  // The pieces of the last word, whether it has ended or not.
  LabelSequence LastWord(const std::vector<speech_decoder::Segment>& steps) const;

  const speech_decoder::keyboard::ComposedKeyboardDecoderGraph& graph_;
  const ::fst::CompositeLmFst& lm_;
  const speech_decoder::RescoringComponents* const rescoring_;
  const bool input_labels_;
  const int32_t max_results_;
  const int32_t max_completions_;
};

// For models that spell words in characters.
class SubwordCompletionPredictor : public PieceCompletionPredictor {
 public:
  // The discounter may be null; like the predictor, it must outlive this object.
  static speech_decoder::keyboard::WordCompletionPredictorFactory Factory(
      const SubwordNextWordPredictor* next_words, const WeightDiscounter* discounter);

  bool IsValid() const override { return lm().unigram_state() != ::fst::kNoStateId; }

 protected:
  bool EndsWord(int32_t label) const override { return label == next_words_.word_end_label(); }
  void AddCompletions(int32_t state, const LabelSequence& word, const NbestRecord& costs,
                      Nbest* nbest) override;

 private:
  SubwordCompletionPredictor(const SearchParts& parts, const SubwordNextWordPredictor& next_words,
                             const WeightDiscounter* discounter)
      : PieceCompletionPredictor(parts, std::numeric_limits<int32_t>::max()),
        next_words_(next_words),
        discounter_(discounter) {}

  const SubwordNextWordPredictor& next_words_;
  const WeightDiscounter* const discounter_;
};

// For models that build words of segments, several letters at a time: the segment that is being
// typed may still become any that the lexicon reaches.
class BiseSubwordCompletionPredictor : public PieceCompletionPredictor {
 public:
  // Both must outlive the predictor.
  static speech_decoder::keyboard::WordCompletionPredictorFactory Factory(
      BiseSubwordNextWordPredictor* next_words, const fst::BiseSymbols* bise_symbols);

  bool IsValid() const override {
    return lm().unigram_state() != ::fst::kNoStateId && reachable_.IsValid();
  }
  speech_decoder::keyboard::FramePredictions Predict(const speech_decoder::BestTokens& tokens,
                                                     int32_t frame) override;

 protected:
  bool EndsWord(int32_t label) const override;
  void AddCompletions(int32_t state, const LabelSequence& word, const NbestRecord& costs,
                      Nbest* nbest) override;

 private:
  BiseSubwordCompletionPredictor(const SearchParts& parts, const ::fst::Fst<::fst::StdArc>& lexicon,
                                 const ::fst::ExpandedFst<::fst::StdArc>* user_words,
                                 BiseSubwordNextWordPredictor* next_words,
                                 const fst::BiseSymbols* bise_symbols);

  // Goes on after the pieces of a word, or after one of the segments that may follow them.
  void AddFromState(int32_t lm_state, const LabelSequence& word, const NbestRecord& costs,
                    const BiseSubwordNextWordPredictor::PrefixSegments& segments, Nbest* nbest);
  void AddReachable(int32_t lexicon_state, int32_t lm_state, const LabelSequence& word,
                    const NbestRecord& costs, Nbest* nbest);
  void AddUserWords(int32_t lm_state, const LabelSequence& word, const NbestRecord& costs,
                    Nbest* nbest);

  BiseSubwordNextWordPredictor& next_words_;
  const fst::BiseSymbols& bise_symbols_;
  const int user_component_;  // the number of the user's words in the language model; -1: none
  speech_decoder::keyboard::ReachableWords reachable_;
  // By state, for one call.
  absl::flat_hash_map<int32_t, std::vector<int32_t>> user_words_;
};

// Makes the completion predictors that fit a model. `next_words` is the model's own predictor; both
// must outlive what the factory makes.
speech_decoder::keyboard::WordCompletionPredictorFactory CompletionFactoryFor(
    const fst::FstModel& model, NextWordPredictorInterface* next_words);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_SUBWORD_COMPLETION_PREDICTOR_H_
