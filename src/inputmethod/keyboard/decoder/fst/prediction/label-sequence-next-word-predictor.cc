/*
 * Finds next words in a language model whose arcs carry pieces of words, so that a word is a
 * sequence of labels. WalkLm starts at the state of the context and backs off state by state; at
 * each one Search goes depth first through unfinished words, and full results are cached by start
 * state. PredictFromLm and AddDynamicLmCandidates fill a heap with words, rescored when there is a
 * rescoring model. SubwordNextWordPredictor is the case where words are spelled character by
 * character and closed by an end label.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/label-sequence-next-word-predictor.h"

#include <cmath>
#include <map>
#include <utility>

#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/prediction-rescoring.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::kNoStateId;

constexpr int32_t kMaxCachedStates = 1000;

// No sound model backs off as often, or spells as long a word.
constexpr int kMaxBackOffs = 100;
constexpr size_t kMaxWordLength = 500;

}  // namespace

LabelSequenceNextWordPredictor::LabelSequenceNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::PredictionParams& params,
    std::unique_ptr<speech::NgramFstState> lm_state,
    std::unique_ptr<const WordLabelSequenceMapping> mapping,
    const fst::PrecomputedPredictionsData& precomputed_predictions)
    : BaseNextWordPredictor(parts, std::move(lm_state)),
      weight_discounter_(parts.weight_discounter),
      mapping_(std::move(mapping)),
      cache_(kMaxCachedStates),
      backoff_cost_(params.backoff_cost()) {
  // Grouped by state first, so that the cache gets one list for each state even if the data names
  // it twice.
  std::map<int32_t, PredictionCache<LabelSequence>::Predictions> predictions;
  for (const fst::PredictionsForState& state : precomputed_predictions.predictions_for_state()) {
    for (const fst::Prediction& p : state.prediction()) {
      if (std::isinf(p.cost())) continue;  // the model forbids the word
      predictions[state.state()].emplace_back(LabelSequence(p.label().begin(), p.label().end()),
                                              p.cost());
    }
  }
  for (const auto& [state, list] : predictions) cache_.Insert(state, list);
  // Comes after the loaded lists are in the cache: a start state with enough words is answered at
  // once, another is searched now rather than at the first prediction.
  for (const bool at_sentence_start : {false, true}) {
    WalkLm({}, at_sentence_start, kNumPrecomputedPredictions);
  }
}

fst::PrecomputedPredictionsData LabelSequenceNextWordPredictor::GetPrecomputedPredictionsData() {
  fst::PrecomputedPredictionsData data;
  for (const bool at_sentence_start : {false, true}) {
    fst::PredictionsForState* const state = data.add_predictions_for_state();
    // The same key as in WalkLm; under another state the list would not be found again after
    // loading.
    state->set_state(lm_state()->GetState({}, !at_sentence_start));
    const Nbest nbest = WalkLm({}, at_sentence_start, kNumPrecomputedPredictions);
    for (const auto& [labels, costs] : nbest.BestFirst()) {
      fst::Prediction* const prediction = state->add_prediction();
      prediction->mutable_label()->Add(labels.begin(), labels.end());
      prediction->set_cost(costs.cost);
    }
  }
  return data;
}

void LabelSequenceNextWordPredictor::PredictFromLm(const std::vector<int32_t>& labels,
                                                   bool at_sentence_start, int32_t dynamic_state,
                                                   Nbest* nbest) {
  const Timer timer;
  const Nbest found = WalkLm(labels, at_sentence_start, nbest->capacity());
  for (const auto& [word, costs] : found.BestFirst()) {
    float cost = costs.cost;
    // The cost found contains the discount, which RescoreWord adds after rescoring, so it is taken
    // out first: 4 with a discount of -1 is rescored as 5.
    if (rescoring() != nullptr) cost = RescoreWord(word, dynamic_state, cost - Discount(word));
    nbest->Insert(word, {cost, cost, -1, -1});
  }
  VLOG(2) << "PredictFromLm took " << timer.ElapsedMilliseconds() << " ms";
}

LabelSequenceNextWordPredictor::Nbest LabelSequenceNextWordPredictor::WalkLm(
    const std::vector<int32_t>& labels, bool at_sentence_start, int32_t capacity) {
  Nbest nbest(capacity);
  if (capacity <= 0) return nbest;
  const int32_t start = lm_state()->GetState(labels, !at_sentence_start);
  const int32_t unigram_state = lm_state()->unigram_state();
  // What the back-offs so far have cost. Once it exceeds the worst word of a full list, going
  // further down is given up.
  float offset = 0;
  int32_t state = start;
  for (int i = 0; state != kNoStateId && i <= kMaxBackOffs; ++i) {
    if (nbest.Full() && offset > nbest.Top().second.cost) break;
    // The list of the unigram state holds the penalty that follows, and stays the dearer for it.
    if (InsertCached(state, offset, &nbest)) {
      // At the start state the cached list is the whole answer. Further down it already covers the
      // back-offs below its state, so the walk ends, but the merged result is still to be stored.
      if (state == start) return nbest;
      break;
    }
    // A walk that begins at the unigram state pays here what others pay in BackOff on the way
    // down.
    if (state == start && state == unigram_state) offset += backoff_cost_;
    AddPredictionsFromState(state, {}, {offset, offset, -1, -1}, &nbest);
    BackOff(&state, &offset);
  }

  // A shorter list would be turned down by InsertCached for the same capacity. The costs count
  // from `start`, so a later walk that arrives here can add its own offset.
  if (nbest.Full()) {
    PredictionCache<LabelSequence>::Predictions predictions;
    for (const auto& [word, costs] : nbest.BestFirst()) predictions.emplace_back(word, costs.cost);
    cache_.Insert(start, predictions);
  }
  return nbest;
}

// A list longer than needed will do, but one of 3 words cannot serve a request for 5, which is
// then searched.
bool LabelSequenceNextWordPredictor::InsertCached(int32_t state, float offset, Nbest* nbest) {
  const auto* const predictions = cache_.Lookup(state);
  if (predictions == nullptr || static_cast<int64_t>(predictions->size()) < nbest->capacity()) {
    return false;
  }
  for (const auto& [labels, cost] : *predictions) {
    nbest->Insert(labels, {cost + offset, cost + offset, -1, -1});
  }
  return true;
}

// Without an arc of label 0 the state becomes kNoStateId, which ends the loop in WalkLm. Of
// several such arcs the last counts.
void LabelSequenceNextWordPredictor::BackOff(int32_t* state, float* offset) const {
  int32_t next_state = kNoStateId;
  float cost = 0;
  for (::fst::ArcIterator<StdFst> arcs(main_lm(), *state); !arcs.Done(); arcs.Next()) {
    const ::fst::StdArc& arc = arcs.Value();
    if (arc.olabel != 0) continue;
    cost = backoff_cost_ + arc.weight.Value();
    next_state = arc.nextstate;
  }
  *state = next_state;
  *offset += cost;
}

void LabelSequenceNextWordPredictor::AddPredictionsFromState(int32_t state,
                                                             const LabelSequence& prefix,
                                                             const NbestRecord& costs,
                                                             Nbest* nbest) const {
  AddPredictionsFromState(state, prefix, costs, WeightDiscounter::Cursor(weight_discounter_),
                          nbest);
}

void LabelSequenceNextWordPredictor::AddPredictionsFromState(
    int32_t state, const LabelSequence& prefix, const NbestRecord& costs,
    const WeightDiscounter::Cursor& discounts, Nbest* nbest) const {
  if (nbest->capacity() <= 0) return;
  LabelSequence labels = prefix;
  Search(state, costs, discounts, &labels, nbest);
}

// Extends the unfinished word in `prefix` by each arc in turn and leaves it as it was. A branch is
// cut once it costs as much as the worst word of a full heap: with 6 the worst, a prefix at 6 is
// given up. This loses nothing only while no further step lowers the cost.
void LabelSequenceNextWordPredictor::Search(int32_t state, const NbestRecord& costs,
                                            const WeightDiscounter::Cursor& discounts,
                                            LabelSequence* prefix, Nbest* nbest) const {
  using Kind = WordLabelSequenceMapping::Kind;
  if (nbest->Full() && costs.cost >= nbest->Top().second.cost) return;
  if (prefix->size() >= kMaxWordLength) return;
  // One slot for this depth, rewritten for each arc; deeper calls take off what they put on.
  prefix->push_back(0);
  for (::fst::ArcIterator<StdFst> arcs(main_lm(), state); !arcs.Done(); arcs.Next()) {
    const ::fst::StdArc& arc = arcs.Value();
    prefix->back() = arc.olabel;
    const Kind kind = mapping_->Classify(*prefix);
    // With SubwordWordLabelSequenceMapping this skips back-off arcs, so a word is spelled without
    // backing off in the middle.
    if (kind == Kind::kNoWord) continue;
    WeightDiscounter::Cursor next_discounts = discounts;
    next_discounts.Descend(arc.olabel);
    // The discounts added along a word must sum to its Discount(), since PredictFromLm subtracts
    // that.
    const float cost = arc.weight.Value() + next_discounts.Value();
    const NbestRecord next_costs = {costs.cost + cost, costs.graph_cost + cost, costs.token_index,
                                    costs.next_state};
    if (std::isinf(next_costs.cost)) continue;  // the model forbids the word
    if (kind == Kind::kWord) {
      nbest->Insert(*prefix, next_costs);
    } else {
      Search(arc.nextstate, next_costs, next_discounts, prefix, nbest);
    }
  }
  prefix->pop_back();
}

float LabelSequenceNextWordPredictor::Discount(const LabelSequence& labels) const {
  return weight_discounter_ == nullptr
             ? 0
             : weight_discounter_->Discount(std::string(labels.begin(), labels.end()));
}

// `cost` must come without the discount, and rescoring() must not be null; the callers check the
// latter.
float LabelSequenceNextWordPredictor::RescoreWord(const LabelSequence& labels,
                                                  int32_t dynamic_state, float cost) const {
  return Discount(labels) + RescoreSequence(*rescoring(), labels, dynamic_state, cost);
}

void LabelSequenceNextWordPredictor::AddDynamicLmCandidates(const std::vector<int32_t>& labels,
                                                            bool at_sentence_start,
                                                            int32_t dynamic_state, Nbest* nbest) {
  if (rescoring() == nullptr || !rescoring_model()->CheckContext(labels, at_sentence_start)) return;
  // The user's model only names the words here. Its scores are not used; each word is priced by
  // its labels and then rescored like those from the language model.
  for (const auto& [label, unused] :
       rescoring_model()->PredictNextWords(labels, at_sentence_start)) {
    const std::string word = word_symbols().Find(label);
    LabelSequence sequence;
    // A word that cannot be spelled has no labels.
    if (word.empty() || !mapping_->WordToLabels(word, &sequence) || sequence.empty()) continue;
    const float cost =
        RescoreWord(sequence, dynamic_state, CandidateCost(sequence, labels, at_sentence_start));
    if (std::isinf(cost)) continue;
    nbest->Insert(sequence, {cost, cost, -1, -1});
  }
}

std::vector<int32_t> LabelSequenceNextWordPredictor::WordsToLabels(
    const std::vector<std::string>& words) {
  LabelSequence labels;
  for (const std::string& word : words) {
    // A word the mapping refuses cuts the context: only the words after it remain.
    if (!mapping_->WordToLabels(word, &labels)) labels.clear();
  }
  return labels;
}

// The last label is enough, as Search has already found each shorter prefix unfinished.
SubwordWordLabelSequenceMapping::Kind SubwordWordLabelSequenceMapping::Classify(
    const LabelSequence& labels) const {
  if (labels.empty()) return Kind::kUnfinished;
  if (labels.back() == 0) return Kind::kNoWord;
  return labels.back() == word_end_label_ ? Kind::kWord : Kind::kUnfinished;
}

std::string SubwordWordLabelSequenceMapping::LabelsToWord(const LabelSequence& labels) const {
  std::string word;
  for (const int32_t label : labels) {
    if (label != word_end_label_) word += word_symbols_.Find(label);
  }
  return word;
}

// Appends to `labels`: "to" becomes the labels of "t" and "o" and then the end label. An empty
// word adds nothing, not even the end label.
bool SubwordWordLabelSequenceMapping::WordToLabels(std::string_view word,
                                                   LabelSequence* labels) const {
  const size_t size = labels->size();
  for (const absl::string_view c :
       absl::StrSplit(Sv(word), Utf8FixedLengthDelimiter(1), absl::SkipEmpty())) {
    const int32_t label = word_symbols_.Find(std::string(c));
    if (label == ::fst::kNoSymbol) {
      // Takes back the characters of this word but keeps the words before it. As true is returned,
      // WordsToLabels passes over the word instead of clearing the context.
      labels->resize(size);
      return true;
    }
    labels->push_back(label);
  }
  if (labels->size() > size) labels->push_back(word_end_label_);
  return true;
}

// The base constructor already walks the language model, before `word_state_` and
// `word_end_label_` are set, so it is handed a state object and a mapping of its own.
SubwordNextWordPredictor::SubwordNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::FstModelParams& params,
    const fst::PrecomputedPredictionsData& precomputed_predictions)
    : LabelSequenceNextWordPredictor(
          parts, params.prediction_params(),
          std::make_unique<SubwordLmFstState>(*parts.main_lm, /*match_output=*/true),
          std::make_unique<SubwordWordLabelSequenceMapping>(
              parts.word_symbols, parts.word_symbols->Find(params.word_terminator_symbol())),
          precomputed_predictions),
      word_state_(*parts.main_lm, /*match_output=*/true),
      word_end_label_(parts.word_symbols->Find(params.word_terminator_symbol())) {}

WordPredictions SubwordNextWordPredictor::PredictLabels(const std::vector<int32_t>& labels,
                                                        bool at_sentence_start,
                                                        int32_t num_predictions) {
  WordPredictions predictions =
      LabelSequenceNextWordPredictor::PredictLabels(labels, at_sentence_start, num_predictions);
  // Forgets the words that were spelled to it.
  if (rescoring() != nullptr) rescoring()->lm()->Reset();
  return predictions;
}

// Walks the word, end label included, from the state the context leads to. The result contains no
// discount, as RescoreWord requires.
float SubwordNextWordPredictor::CandidateCost(const LabelSequence& word,
                                              const std::vector<int32_t>& labels,
                                              bool at_sentence_start) {
  const int32_t context_state = word_state_.GetState(labels, !at_sentence_start);
  return word_state_.Walk(word, context_state).second;
}

}  // namespace decoder
}  // namespace keyboard
