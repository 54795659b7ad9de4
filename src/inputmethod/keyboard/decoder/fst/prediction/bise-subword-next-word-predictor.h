#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BISE_SUBWORD_NEXT_WORD_PREDICTOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BISE_SUBWORD_NEXT_WORD_PREDICTOR_H_

#include <fst/fst.h>
#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/hash/hash.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-parts.h"
#include "inputmethod/keyboard/decoder/fst/prediction/prediction-cache.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {

// Predicts words from a language model over word segments: a best-first search for the sequences of
// segments that go on from where the context, in all its segmentations, leads to.
//
// One thread at a time. Caches last as long as the predictor.
class BiseSubwordNextWordPredictor : public NextWordPredictorInterface {
 public:
  using LabelSequence = std::vector<int32_t>;
  using Nbest = NbestKeyedHeap<LabelSequence, NbestRecord, absl::Hash<LabelSequence>>;

  // Where a search begins: with one of the first segments, or with none.
  struct PrefixSegments {
    std::vector<::fst::StdArc> arcs;
    bool is_word_start = true;  // the segments found begin a word, rather than go on with one
  };

  ~BiseSubwordNextWordPredictor() override;

  // The context must have a lattice.
  WordPredictions Predict(fst::WordContextInterface* context, int32_t num_predictions) override;
  WordPredictions Predict(const std::vector<std::string>& words, int32_t num_predictions) override;
  fst::PrecomputedPredictionsData GetPrecomputedPredictionsData() override;

  // Adds the whole words that go on from a state of the language model, where `costs` is the price
  // of getting there; with `rescore`, the user's own models have a say. Returns the number of arcs
  // that were looked at.
  uint32_t AddPredictionsFromState(int32_t state, const NbestRecord& costs, bool rescore,
                                   int32_t dynamic_state, const PrefixSegments& prefix,
                                   Nbest* nbest);

 private:
  friend std::unique_ptr<BiseSubwordNextWordPredictor> MakeBiseSubwordNextWordPredictor(
      const NextWordPredictorParts& parts, const fst::FstModelParams& params,
      const fst::PrecomputedPredictionsData& precomputed_predictions);

  using StdFst = ::fst::Fst<::fst::StdArc>;

  struct ArcEntry {
    int32_t label;
    float cost;
    int32_t next_state;
  };
  using ArcCache = WorkCache<ArcEntry>;

  // An unfinished word.
  struct SearchEntry {
    LabelSequence labels;
    int32_t state;
    float cost;
    int32_t dynamic_state;
    int32_t back_offs;  // since the last label
  };

  struct CacheCounters {
    uint32_t lookups = 0;
    uint32_t hits = 0;
  };

  BiseSubwordNextWordPredictor(const NextWordPredictorParts& parts,
                               const fst::FstModelParams& params);

  void LoadPrecomputedPredictions(const fst::PrecomputedPredictionsData& predictions);

  // Without rescoring components the costs are those of the language model alone.
  void PredictWithoutContext(bool at_sentence_start,
                             const speech_decoder::RescoringComponents* rescoring,
                             int32_t dynamic_state, Nbest* nbest);
  void PredictFromLattice(const ::fst::StdVectorFst& lattice, bool at_sentence_start,
                          int32_t dynamic_state, Nbest* nbest);
  void AddDynamicLmCandidates(const std::vector<int32_t>& labels, bool at_sentence_start,
                              int32_t dynamic_state, Nbest* nbest) const;
  WordPredictions ToWords(const Nbest& nbest) const;

  // The states of the language model at the end of a context that is not empty, with the costs of
  // getting there, cheapest first.
  std::vector<std::pair<float, int32_t>> FindContextStates(const ::fst::StdVectorFst& lattice,
                                                           bool at_sentence_start);

  // False when the cache has too few for the state.
  bool InsertCached(int32_t state, const speech_decoder::RescoringComponents* rescoring,
                    int32_t dynamic_state, float offset, Nbest* nbest);
  // Keeps what a search found whose costs began with `offset`.
  void StorePredictions(int32_t state, float offset, uint32_t work, const Nbest& nbest);

  // The arcs worth following; from the cache, or else from `scratch`.
  const ArcCache::List& FindArcs(int32_t state, ArcCache::List* scratch);
  ArcCache::List ReadArcs(int32_t state) const;
  // Whether a label can follow those of an unfinished word.
  bool CanFollow(int32_t label, const LabelSequence& labels, bool is_word_start) const;

  const float user_word_cost_;
  const float backoff_cost_;
  const StdFst& main_lm_;
  const ::fst::SymbolTable& lm_symbols_;
  const fst::BiseSymbols& bise_symbols_;
  speech_decoder::keyboard::RescoringModel* const rescoring_model_;
  const speech_decoder::RescoringComponents* const rescoring_;  // null without a rescoring model
  const size_t max_segments_;                                   // of a predicted word
  fst::BiseSubwordContext context_;
  fst::LmWordContext word_context_;  // the history as the user's own models know it
  speech::NgramFstState lm_state_;
  const int32_t start_state_;
  const int32_t unigram_state_;
  const int32_t unknown_label_;
  WorkCache<std::pair<LabelSequence, float>> predictions_;
  CacheCounters prediction_counters_;
  ArcCache arcs_;
  CacheCounters arc_counters_;
};

// Null when the language model has no unigram state.
std::unique_ptr<BiseSubwordNextWordPredictor> MakeBiseSubwordNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::FstModelParams& params,
    const fst::PrecomputedPredictionsData& precomputed_predictions);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_BISE_SUBWORD_NEXT_WORD_PREDICTOR_H_
