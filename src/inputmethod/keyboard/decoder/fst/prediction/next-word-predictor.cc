/*
 * Finds the cheapest next words by walking a language model from the state of the context down its
 * back-off arcs, collecting words in a bounded n-best list. WalkLm drives this: at each state it
 * takes a cached list if that is long enough and otherwise reads the arcs, and it may store the
 * outcome under the start state if the user's models had no part in it. AddDynamicLmCandidates
 * contributes words from the user's side. The compound variant narrows down which labels count as
 * words and shares the rest.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor.h"

#include <cmath>
#include <map>

#include "inputmethod/keyboard/decoder/fst/rescoring/prediction-rescoring.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::kArcNextStateValue;
using ::fst::kArcOLabelValue;
using ::fst::kArcValueFlags;
using ::fst::kArcWeightValue;
using ::fst::kNoStateId;

constexpr int32_t kMaxCachedStates = 100;

// No sound model backs off as often.
constexpr int kMaxBackOffs = 100;

}  // namespace

NextWordPredictor::NextWordPredictor(const NextWordPredictorParts& parts,
                                     const fst::PredictionParams& params)
    : BaseNextWordPredictor(parts, std::make_unique<speech::NgramFstState>(
                                       *CHECK_NOTNULL(parts.main_lm), /*match_output=*/true)),
      user_word_cost_(params.user_word_cost()),
      backoff_cost_(params.backoff_cost()),
      cache_(kMaxCachedStates) {}

void NextWordPredictor::LoadPrecomputedPredictions(
    const fst::PrecomputedPredictionsData& predictions) {
  // Predictions are appended to the pinned list of their state in the order given, so a second
  // call would double them.
  for (const fst::PredictionsForState& state : predictions.predictions_for_state()) {
    for (const fst::Prediction& p : state.prediction()) {
      CHECK(1 == p.label_size());
      cache_.Pin(state.state())->emplace_back(p.label(0), p.cost());
    }
  }
  // These walks are made for what they leave in the cache; their n-best lists are dropped. The
  // unigram state goes first, so that the walk from the sentence start can back off to its list.
  // PredictFromLm stores nothing while there are rescoring components, so predictors with a user
  // model get their cached lists here.
  for (const bool at_sentence_start : {false, true}) {
    Nbest nbest(kNumPrecomputedPredictions);
    WalkLm({}, at_sentence_start, {nullptr, 0, &nbest});
  }
}

// The walks run without rescoring components, which keeps the user's words out of what is stored
// with a model. The costs of the unigram list already include the back-off penalty.
fst::PrecomputedPredictionsData NextWordPredictor::GetPrecomputedPredictionsData() {
  fst::PrecomputedPredictionsData data;
  for (const bool at_sentence_start : {false, true}) {
    fst::PredictionsForState* const state = data.add_predictions_for_state();
    state->set_state(lm_state()->GetState({}, !at_sentence_start));
    Nbest nbest(kNumPrecomputedPredictions);
    WalkLm({}, at_sentence_start, {nullptr, 0, &nbest});
    for (const auto& [label, costs] : nbest.BestFirst()) {
      fst::Prediction* const prediction = state->add_prediction();
      prediction->add_label(label);
      prediction->set_cost(costs.cost);
    }
  }
  return data;
}

void NextWordPredictor::PredictFromLm(const std::vector<int32_t>& labels, bool at_sentence_start,
                                      int32_t dynamic_state, Nbest* nbest) {
  WalkLm(labels, at_sentence_start, {rescoring(), dynamic_state, nbest});
}

void NextWordPredictor::WalkLm(const std::vector<int32_t>& labels, bool at_sentence_start,
                               const Walk& walk) {
  const Nbest& nbest = *walk.nbest;
  if (nbest.capacity() <= 0) return;
  const int32_t start = lm_state()->GetState(labels, !at_sentence_start);
  const int32_t unigram_state = lm_state()->unigram_state();
  float offset = 0;
  uint32_t work = 0;
  int32_t state = start;
  for (int i = 0; state != kNoStateId && i <= kMaxBackOffs; ++i) {
    // As long as arc weights are not negative, words still to come cost at least the offset and
    // cannot displace an entry of the full list.
    if (nbest.Full() && offset > nbest.Top().second.cost) break;
    // The list of the unigram state holds the penalty that follows, and stays the dearer for it.
    if (InsertCached(state, offset, walk)) {
      // A list found for the start state itself leaves nothing new to store. One found after
      // backing off completes a result that may still be cached for the start state.
      if (state == start) return;
      break;
    }
    // Words taken straight from the unigram state pay the penalty here, for example 10 + 1.386 =
    // 11.386; a walk that backed off to it has paid in InsertWords. This must follow the cache
    // lookup, or a cached unigram list would be charged twice.
    if (state == start && state == unigram_state) offset += backoff_cost_;
    state = InsertWords(state, walk, &offset, &work);
  }

  // The user's models have had a say in which words are in the list, and they may forget.
  if (walk.rescoring != nullptr || !nbest.Full() || !cache_.Admits(work)) return;
  std::vector<std::pair<int32_t, float>> predictions;
  for (const auto& [label, costs] : nbest.BestFirst()) {
    predictions.emplace_back(label, costs.graph_cost);
  }
  cache_.Insert(start, work, std::move(predictions));
}

void NextWordPredictor::Insert(int32_t label, float cost, const Walk& walk) const {
  // Rescoring changes costs.cost and leaves graph_cost at the price of the language model. The
  // state it hands back is not needed.
  NbestRecord costs = {cost, cost, -1, -1};
  int32_t next_state;
  if (walk.rescoring != nullptr) {
    walk.rescoring->Rescore(walk.dynamic_state, label, &costs.cost, &next_state);
  }
  // Compact models have arcs for all labels; those that are no words cost an infinity.
  if (!std::isinf(costs.cost)) walk.nbest->Insert(label, costs);
}

bool NextWordPredictor::InsertCached(int32_t state, float offset, const Walk& walk) const {
  const auto* const predictions = cache_.Find(state);
  // A list as long as the n-best list is enough: with 20 words wanted and 5 of the cached 20
  // already in, the other 15 fill the remaining places. A shorter list could hide words of the
  // model.
  if (predictions == nullptr ||
      static_cast<int64_t>(predictions->size()) < walk.nbest->capacity()) {
    return false;
  }
  for (const auto& [label, cost] : *predictions) {
    if (!walk.nbest->Contains(label)) Insert(label, cost + offset, walk);
  }
  return true;
}

int32_t NextWordPredictor::InsertWords(int32_t state, const Walk& walk, float* offset,
                                       uint32_t* work) const {
  // Held back until the loop ends, because words on arcs after the back-off arc still belong to
  // this state and must not pay for backing off.
  float backoff = 0;
  int32_t next_state = kNoStateId;
  // Where a word leads is not asked: in compact models that is slow to find out.
  constexpr auto kFlags = kArcOLabelValue | kArcWeightValue;
  ::fst::ArcIterator<StdFst> arcs(main_lm(), state);
  arcs.SetFlags(kFlags, kArcValueFlags);
  for (; !arcs.Done(); arcs.Next()) {
    ++*work;
    const ::fst::StdArc& arc = arcs.Value();
    if (arc.olabel == 0) {
      backoff = backoff_cost_ + arc.weight.Value();
      arcs.SetFlags(kArcNextStateValue, kArcValueFlags);
      next_state = arcs.Value().nextstate;
      arcs.SetFlags(kFlags, kArcValueFlags);
    } else if (!walk.nbest->Contains(arc.olabel) && IsValidPrediction(arc.olabel)) {
      Insert(arc.olabel, *offset + arc.weight.Value(), walk);
    }
  }
  *offset += backoff;
  return next_state;
}

void NextWordPredictor::AddDynamicLmCandidates(const std::vector<int32_t>& labels,
                                               bool at_sentence_start, int32_t dynamic_state,
                                               Nbest* nbest) {
  const speech_decoder::RescoringComponents* const components = rescoring();
  if (components == nullptr) return;
  const auto add = [&](int32_t label) {
    // A word that the user has just entered may have no symbol yet.
    if (word_symbols().Find(label).empty()) return;
    float cost = user_word_cost_;
    // A copy, so that each label is scored from the same context state.
    int32_t state = dynamic_state;
    if (!RescoreLabel(*components, label, &state, &cost)) return;
    nbest->Insert(label, {cost, cost, -1, -1});
  };
  // Without a context that the user's model accepts, every extra word is tried. The costs that
  // come with the predictions go unused, as add prices each label from user_word_cost_.
  if (rescoring_model()->CheckContext(labels, at_sentence_start)) {
    for (const auto& [label, cost] :
         rescoring_model()->PredictNextWords(labels, at_sentence_start)) {
      add(label);
    }
  } else if (extra_word_symbols() != nullptr) {
    for (::fst::SymbolTableIterator it(*extra_word_symbols()); !it.Done(); it.Next()) {
      if (it.Value() != 0) add(it.Value());
    }
  }
}

std::vector<int32_t> NextWordPredictor::WordsToLabels(const std::vector<std::string>& words) {
  std::vector<int32_t> labels;
  for (const std::string& word : words) {
    // Empty strings vanish, while an unknown word keeps its place as -1, so that its neighbours
    // don't seem adjacent.
    if (!word.empty()) labels.push_back(WordToLabel(word));
  }
  return labels;
}

int32_t NextWordPredictor::WordToLabel(const std::string& word) const {
  return word_symbols().Find(word);
}

CompoundNextWordPredictor::CompoundNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::PredictionParams& params,
    std::unique_ptr<const SubwordRewriter> rewriter)
    : NextWordPredictor(parts, params), rewriter_(std::move(rewriter)) {}

bool CompoundNextWordPredictor::IsValidPrediction(int32_t label) const {
  return rewriter_->decoder().DecodeBindingTypes(word_symbols().Find(label)) == BindingTypes(0, 0);
}

int32_t CompoundNextWordPredictor::WordToLabel(const std::string& word) const {
  const int32_t label =
      word_symbols().Find(rewriter_->decoder().EncodeBindingTypes(word, BindingTypes(0, 0)));
  // The symbol found is checked again, since a word that itself contains a marker could name a
  // piece of a compound.
  return label != ::fst::kNoSymbol && IsValidPrediction(label) ? label : -1;
}

}  // namespace decoder
}  // namespace keyboard
