/*
 * Predicts the next word with an n-gram model whose labels are pieces of words, so that a word is
 * a path from a segment that begins it to one that ends it. The context comes as a lattice:
 * FindContextStates turns it into model states with their costs, and AddPredictionsFromState
 * searches from each for the cheapest complete words. Lower costs are better throughout. One cache
 * keeps finished predictions by state, another the arcs of a state, and both live across calls.
 * The user's own models take part by changing costs during the search and by adding whole words
 * after it.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/bise-subword-next-word-predictor.h"

#include <algorithm>
#include <limits>
#include <queue>

#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "base/strings.h"
#include "inputmethod/keyboard/decoder/fst/prediction/base-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/prediction-rescoring.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "speech/decoder2/costs.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::kArcNextStateValue;
using ::fst::kArcOLabelValue;
using ::fst::kArcValueFlags;
using ::fst::kArcWeightValue;
using ::fst::kNoStateId;
using ::fst::StdArc;

// Given to each of the two caches, `predictions_` and `arcs_`.
constexpr int32_t kMaxCachedStates = 1000;
constexpr size_t kMaxArcs = 50;  // that are followed from one state
using speech_decoder::kImpossible;
// Stands in for the measured work when predictions without context are stored, as the highest
// value that the cache can be told.
constexpr uint32_t kKeepForever = std::numeric_limits<uint32_t>::max();

// No sound model backs off as often for one segment.
constexpr int32_t kMaxBackOffs = 100;

}  // namespace

// Null when the model lacks one of the states that predictions without context need. The unigram
// state is known only once the constructor has run, hence the second check. `parts.main_lm` must
// be set, as it is read here first.
std::unique_ptr<BiseSubwordNextWordPredictor> MakeBiseSubwordNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::FstModelParams& params,
    const fst::PrecomputedPredictionsData& precomputed_predictions) {
  if (fst::FindBackOffOfStart(*parts.main_lm) == kNoStateId) return nullptr;
  std::unique_ptr<BiseSubwordNextWordPredictor> predictor(
      new BiseSubwordNextWordPredictor(parts, params));
  if (predictor->unigram_state_ == kNoStateId) return nullptr;
  predictor->LoadPrecomputedPredictions(precomputed_predictions);
  return predictor;
}

// Members are initialized in the order of their declaration in the class, not of this list. The
// contexts and `lm_state_` use the model and symbols, and the two states use `lm_state_`, so these
// must keep their order there. A negative number of pieces counts as 0, which leaves only words of
// a single segment to a search without a prefix.
BiseSubwordNextWordPredictor::BiseSubwordNextWordPredictor(const NextWordPredictorParts& parts,
                                                           const fst::FstModelParams& params)
    : user_word_cost_(params.prediction_params().user_word_cost()),
      backoff_cost_(params.prediction_params().backoff_cost()),
      main_lm_(*CHECK_NOTNULL(parts.main_lm)),
      lm_symbols_(*CHECK_NOTNULL(parts.word_symbols)),
      bise_symbols_(*CHECK_NOTNULL(parts.bise_symbols)),
      rescoring_model_(parts.rescoring_model),
      rescoring_(rescoring_model_ == nullptr ? nullptr : rescoring_model_->components()),
      max_segments_(std::max(params.max_predicted_pieces(), 0)),
      context_(fst::BiseSubwordContext::Mode::kContext, &lm_symbols_, &main_lm_, params, nullptr),
      word_context_(&lm_symbols_, main_lm_, nullptr),
      lm_state_(main_lm_, /*match_output=*/false),
      start_state_(lm_state_.GetState({}, /*from_unigram=*/false)),
      unigram_state_(lm_state_.unigram_state()),
      unknown_label_(lm_symbols_.Find(lm::kUnknownText)),
      predictions_(kMaxCachedStates),
      arcs_(kMaxCachedStates) {}

// The cast makes the division one of floating-point numbers: without any lookup it yields NaN,
// where integers would divide by zero.
BiseSubwordNextWordPredictor::~BiseSubwordNextWordPredictor() {
  const auto ratio = [](const CacheCounters& c) { return static_cast<double>(c.hits) / c.lookups; };
  VLOG(1) << "Cache hit rate = " << prediction_counters_.hits << "/" << prediction_counters_.lookups
          << " = " << ratio(prediction_counters_);
  VLOG(1) << "Subword Cache hit rate = " << arc_counters_.hits << "/" << arc_counters_.lookups
          << " = " << ratio(arc_counters_);
}

// Runs before the first request. State numbers in the data belong to the language model it was
// made with, so it fits no other.
void BiseSubwordNextWordPredictor::LoadPrecomputedPredictions(
    const fst::PrecomputedPredictionsData& predictions) {
  for (const fst::PredictionsForState& state : predictions.predictions_for_state()) {
    for (const fst::Prediction& p : state.prediction()) {
      predictions_.Pin(state.state())
          ->emplace_back(LabelSequence(p.label().begin(), p.label().end()), p.cost());
    }
  }
  // A start state with 20 pinned predictions is answered from the cache at once. One without any
  // is searched now and stored, so that the first request need not wait for it.
  for (const bool at_sentence_start : {true, false}) {
    Nbest nbest(kNumPrecomputedPredictions);
    PredictWithoutContext(at_sentence_start, nullptr, 0, &nbest);
  }
}

// The counterpart of LoadPrecomputedPredictions. Passing no rescoring keeps the user's own models
// out of the costs, so the data depends on the language model and its parameters alone.
fst::PrecomputedPredictionsData BiseSubwordNextWordPredictor::GetPrecomputedPredictionsData() {
  fst::PrecomputedPredictionsData data;
  for (const bool at_sentence_start : {true, false}) {
    fst::PredictionsForState* const state = data.add_predictions_for_state();
    state->set_state(at_sentence_start ? start_state_ : unigram_state_);
    Nbest nbest(kNumPrecomputedPredictions);
    PredictWithoutContext(at_sentence_start, nullptr, 0, &nbest);
    for (const auto& [labels, costs] : nbest.BestFirst()) {
      fst::Prediction* const prediction = state->add_prediction();
      prediction->mutable_label()->Add(labels.begin(), labels.end());
      prediction->set_cost(costs.cost);
    }
  }
  return data;
}

// Joins the words into one text, because `context_` finds the segments itself. This overwrites the
// text that an earlier call left there.
WordPredictions BiseSubwordNextWordPredictor::Predict(const std::vector<std::string>& words,
                                                      int32_t num_predictions) {
  context_.SetText(StdSv(absl::StrJoin(words, " ")));
  return Predict(&context_, num_predictions);
}

WordPredictions BiseSubwordNextWordPredictor::Predict(fst::WordContextInterface* context,
                                                      int32_t num_predictions) {
  // Reads the same text a second time, as whole words: the user's own models know word labels,
  // while the lattice of `context` holds segments.
  word_context_.SetText(context->text());
  const std::vector<int32_t>& history = word_context_.labels();
  const bool starts_sentence = word_context_.at_sentence_start();
  const int32_t dynamic_state =
      rescoring_model_ == nullptr ? 0 : rescoring_model_->ContextState(history, starts_sentence);
  Nbest nbest(num_predictions);
  PredictFromLattice(context->lattice(), context->at_sentence_start(), dynamic_state, &nbest);
  // A `rescoring_` that is not null implies a `rescoring_model_`, from which it was taken, so this
  // one test covers both.
  if (rescoring_ != nullptr && rescoring_model_->CheckContext(history, starts_sentence)) {
    AddDynamicLmCandidates(history, starts_sentence, dynamic_state, &nbest);
  }
  return ToWords(nbest);
}

// Different segments can spell the same word. As the list comes best first, the first spelling
// seen is the cheapest and later ones are dropped, so fewer words than asked for may come back.
WordPredictions BiseSubwordNextWordPredictor::ToWords(const Nbest& nbest) const {
  WordPredictions words;
  StringSet seen;
  for (const auto& [labels, costs] : nbest.BestFirst()) {
    std::string text;
    for (const int32_t label : labels) {
      // A label that is no segment is a whole word, put in by AddDynamicLmCandidates, and has its
      // text in the other symbol table.
      text += bise_symbols_.IsSegment(label) ? bise_symbols_.SubwordText(label)
                                             : lm_symbols_.Find(label);
    }
    if (text == lm::kUnknownText) {
      VLOG(3) << "Removing unk from nbest list";
    } else if (seen.insert(text).second) {
      words.emplace_back(std::move(text), costs.cost);
    }
  }
  return words;
}

// Searches without the user's own models, so that what is stored does not depend on the history;
// InsertCached brings in their say when it reads the entry. The search starts at cost 0, hence the
// offset 0 for storing.
void BiseSubwordNextWordPredictor::PredictWithoutContext(
    bool at_sentence_start, const speech_decoder::RescoringComponents* rescoring,
    int32_t dynamic_state, Nbest* nbest) {
  const int32_t state = at_sentence_start ? start_state_ : unigram_state_;
  if (InsertCached(state, rescoring, dynamic_state, 0, nbest)) return;
  AddPredictionsFromState(state, {}, /*rescore=*/false, dynamic_state, {}, nbest);
  StorePredictions(state, 0, kKeepForever, *nbest);
}

void BiseSubwordNextWordPredictor::PredictFromLattice(const ::fst::StdVectorFst& lattice,
                                                      bool at_sentence_start, int32_t dynamic_state,
                                                      Nbest* nbest) {
  if (nbest->capacity() <= 0) return;
  // With fewer than two states there are no segments to follow, so the prediction starts from the
  // sentence start or the unigram state.
  if (lattice.NumStates() < 2) {
    PredictWithoutContext(at_sentence_start, rescoring_, dynamic_state, nbest);
    return;
  }
  for (const auto& [cost, state] : FindContextStates(lattice, at_sentence_start)) {
    // The states come cheapest first, so the rest can be skipped too. If the worst prediction kept
    // costs 8, a state that already costs 8 is taken to have nothing better to offer.
    if (nbest->Full() && cost >= nbest->Top().second.cost) return;
    if (InsertCached(state, rescoring_, dynamic_state, cost, nbest)) continue;
    // A heap of its own, so that what is stored for this state holds neither predictions from
    // other states nor gaps where those were cheaper.
    Nbest found(nbest->capacity());
    const uint32_t work = AddPredictionsFromState(state, {cost, cost, -1, -1}, /*rescore=*/true,
                                                  dynamic_state, {}, &found);
    // What the user's own models had a say in holds for this history alone.
    if (rescoring_ == nullptr) StorePredictions(state, cost, work, found);
    for (const auto& [labels, costs] : found.BestFirst()) nbest->Insert(labels, costs);
  }
}

std::vector<std::pair<float, int32_t>> BiseSubwordNextWordPredictor::FindContextStates(
    const ::fst::StdVectorFst& lattice, bool at_sentence_start) {
  // For each state of the lattice, whose arcs lead to later ones only, the cheapest way to each
  // state of the language model.
  std::vector<std::map<int32_t, float>> reached(lattice.NumStates());
  std::map<int32_t, float> ends;
  // Keeps one cost for each state: if state 7 is reached at 3.0 and later at 2.5, 2.5 remains.
  const auto reach = [](int32_t state, float cost, std::map<int32_t, float>* states) {
    const auto [entry, inserted] = states->emplace(state, cost);
    if (!inserted) entry->second = std::min(entry->second, cost);
  };
  reach(at_sentence_start ? start_state_ : unigram_state_, 0, &reached[lattice.Start()]);
  // Going by number works because arcs lead to later states only: when a state's turn comes, all
  // ways into it have been counted.
  for (int32_t from = 0; from < lattice.NumStates(); ++from) {
    for (const auto& [lm_state, lm_cost] : reached[from]) {
      if (lattice.Final(from) != StdArc::Weight::Zero()) reach(lm_state, lm_cost, &ends);
      for (::fst::ArcIterator<::fst::StdVectorFst> it(lattice, from); !it.Done(); it.Next()) {
        const StdArc& arc = it.Value();
        int32_t state = lm_state;
        float cost = lm_cost + arc.weight.Value();
        // An arc without a label costs its weight but leaves the language model where it is.
        // Otherwise Advance moves the state and adds to the cost, and a path that it refuses ends
        // here.
        if (arc.olabel != 0 && !lm_state_.Advance(arc.olabel, &state, &cost)) continue;
        reach(state, cost, &reached[arc.nextstate]);
      }
    }
  }

  std::vector<std::pair<float, int32_t>> states;
  // Cost stands first in the pair, so sorting puts the cheapest state in front, which
  // PredictFromLattice relies on to stop early. Equal costs go by state number.
  for (const auto& [state, cost] : ends) states.emplace_back(cost, state);
  std::sort(states.begin(), states.end());
  return states;
}

// A list shorter than the heap counts as a miss: with 3 stored and 5 wanted, a search may find
// more. `offset` is the cost of the context, added to each stored cost.
bool BiseSubwordNextWordPredictor::InsertCached(
    int32_t state, const speech_decoder::RescoringComponents* rescoring, int32_t dynamic_state,
    float offset, Nbest* nbest) {
  ++prediction_counters_.lookups;
  const auto* const predictions = predictions_.Find(state);
  if (predictions == nullptr || static_cast<int64_t>(predictions->size()) < nbest->capacity()) {
    return false;
  }
  ++prediction_counters_.hits;
  for (const auto& [labels, lm_cost] : *predictions) {
    const float cost = offset + (rescoring == nullptr
                                     ? lm_cost
                                     : RescoreSequence(*rescoring, labels, dynamic_state, lm_cost));
    nbest->Insert(labels, {cost, cost, -1, -1});
  }
  return true;
}

// Stores costs as seen from the state: a prediction at 9.5 from a context that cost 7 is kept as
// 2.5, and InsertCached can add the cost of another context to it. An entry that is already there
// stays as it is.
void BiseSubwordNextWordPredictor::StorePredictions(int32_t state, float offset, uint32_t work,
                                                    const Nbest& nbest) {
  if (nbest.Empty() || !predictions_.Admits(work) || predictions_.Find(state) != nullptr) return;
  std::vector<std::pair<LabelSequence, float>> predictions;
  for (const auto& [labels, costs] : nbest.BestFirst()) {
    predictions.emplace_back(labels, costs.graph_cost - offset);
  }
  predictions_.Insert(state, work, std::move(predictions));
}

// A best-first search that returns the number of arcs it looked at, by which the cache judges the
// result. With prefix arcs, each starts a path of its own that already has its first segment;
// otherwise there is one empty path at `state`.
uint32_t BiseSubwordNextWordPredictor::AddPredictionsFromState(int32_t state,
                                                               const NbestRecord& costs,
                                                               bool rescore, int32_t dynamic_state,
                                                               const PrefixSegments& prefix,
                                                               Nbest* nbest) {
  if (nbest->capacity() <= 0) return 0;
  const speech_decoder::RescoringComponents* const rescoring = rescore ? rescoring_ : nullptr;
  const auto is_dearer = [](const SearchEntry& a, const SearchEntry& b) { return a.cost > b.cost; };
  std::priority_queue<SearchEntry, std::vector<SearchEntry>, decltype(is_dearer)> queue(is_dearer);
  if (prefix.arcs.empty()) queue.push({{}, state, costs.graph_cost, dynamic_state, 0});
  for (const StdArc& arc : prefix.arcs) {
    SearchEntry entry = {{arc.olabel}, arc.nextstate, arc.weight.Value(), dynamic_state, 0};
    if (rescoring != nullptr) {
      // Rescoring works on the cost of this one label, so the cost of the context is added only
      // afterwards. The loop below keeps the same order.
      RescoreLabel(*rescoring, arc.olabel, &entry.dynamic_state, &entry.cost);
    }
    entry.cost += costs.graph_cost;
    queue.push(std::move(entry));
  }

  // What the caller's cost holds beyond the graph cost. It stays out of the queue and counts only
  // against the heap and in the final record.
  const float offset = costs.cost - costs.graph_cost;
  const auto cannot_enter = [nbest, offset](float cost) {
    // Written as a negation so that NaN is turned away too. With a full heap whose worst cost is 8
    // and an offset of 1, a path at 7.5 is out, while one at 7 may still enter.
    return !(cost < kImpossible) || (nbest->Full() && offset + cost > nbest->Top().second.cost);
  };
  uint32_t work = 0;
  ArcCache::List scratch;
  // The front of the queue is the cheapest path, so once it cannot enter, none behind it can.
  while (!queue.empty() && !cannot_enter(queue.top().cost)) {
    // A copy, since pop() destroys the entry that top() refers to.
    const SearchEntry open = queue.top();
    queue.pop();
    const ArcCache::List& arcs = FindArcs(open.state, &scratch);
    work += arcs.size();
    for (const ArcEntry& arc : arcs) {
      SearchEntry next = {open.labels, arc.next_state, arc.cost, open.dynamic_state, 0};
      if (arc.label == 0) {
        // Back-offs add no segment, so the limit on segments would not stop a circle of them. This
        // count does, and starts again at 0 with each segment.
        next.back_offs = open.back_offs + 1;
      } else {
        if (!CanFollow(arc.label, open.labels, prefix.is_word_start)) continue;
        next.labels.push_back(arc.label);
        if (rescoring != nullptr) {
          RescoreLabel(*rescoring, arc.label, &next.dynamic_state, &next.cost);
        }
      }
      next.cost += open.cost;
      if (cannot_enter(next.cost)) continue;
      // A segment that ends a word completes the path, which is not followed further. The token
      // index and next state are passed on from the caller's record unchanged.
      if (arc.label != 0 && bise_symbols_.IsEnd(arc.label)) {
        nbest->Insert(next.labels,
                      {offset + next.cost, next.cost, costs.token_index, costs.next_state});
      } else if (next.labels.size() < max_segments_ && next.back_offs <= kMaxBackOffs) {
        // With `max_segments_` at 3, an unfinished path of two segments goes on, but one of three
        // is dropped: a third segment has to end the word.
        queue.push(std::move(next));
      }
    }
  }
  return work;
}

bool BiseSubwordNextWordPredictor::CanFollow(int32_t label, const LabelSequence& labels,
                                             bool is_word_start) const {
  if (!bise_symbols_.IsSegment(label)) return false;
  // A beginning segment must come first in a word that starts here, and nowhere else. If the word
  // has already begun before this search, none may follow.
  if (bise_symbols_.IsBegin(label) != (is_word_start && labels.empty())) return false;
  // Matters for paths that a prefix has brought to the limit already: they may still take one
  // segment if it ends the word.
  return labels.size() < max_segments_ || bise_symbols_.IsEnd(label);
}

// The result lies in the cache or in `scratch`, so use it before the next call, which may
// overwrite `scratch`, and keep `scratch` alive as long.
const BiseSubwordNextWordPredictor::ArcCache::List& BiseSubwordNextWordPredictor::FindArcs(
    int32_t state, ArcCache::List* scratch) {
  ++arc_counters_.lookups;
  const ArcCache::List* const cached = arcs_.Find(state);
  if (cached != nullptr) {
    ++arc_counters_.hits;
    return *cached;
  }
  *scratch = ReadArcs(state);
  // Taken before the list is moved into the cache.
  const uint32_t size = scratch->size();
  return arcs_.Admits(size) ? *arcs_.Insert(state, size, std::move(*scratch)) : *scratch;
}

BiseSubwordNextWordPredictor::ArcCache::List BiseSubwordNextWordPredictor::ReadArcs(
    int32_t state) const {
  // Where an arc leads is slow to find out in compact models: until the best are chosen, its
  // position stands there.
  ArcCache::List arcs;
  ::fst::ArcIterator<StdFst> it(main_lm_, state);
  // Asks for labels and weights alone, which spares finding the next state of arcs that will be
  // dropped.
  it.SetFlags(kArcOLabelValue | kArcWeightValue, kArcValueFlags);
  for (; !it.Done(); it.Next()) {
    const StdArc& arc = it.Value();
    if (arc.olabel == unknown_label_) continue;
    // Backing off costs extra on top of the weight in the model, and the sum is what the choice
    // below goes by.
    const float penalty = arc.olabel == 0 ? backoff_cost_ : 0;
    arcs.push_back({arc.olabel, penalty + arc.weight.Value(), static_cast<int32_t>(it.Position())});
  }
  if (arcs.size() > kMaxArcs) {
    // Puts the 50 cheapest in front, in no particular order. `next_state` still holds the
    // position, which differs for each arc, so equal costs are settled the same way each time.
    std::nth_element(arcs.begin(), arcs.begin() + kMaxArcs, arcs.end(),
                     [](const ArcEntry& a, const ArcEntry& b) {
                       return std::tie(a.cost, a.next_state) < std::tie(b.cost, b.next_state);
                     });
    arcs.resize(kMaxArcs);
  }
  it.SetFlags(kArcNextStateValue, kArcValueFlags);
  for (ArcEntry& arc : arcs) {
    // Turns the position into the state that the arc leads to.
    it.Seek(arc.next_state);
    arc.next_state = it.Value().nextstate;
  }
  // A back-off to the same state would lead the search in a circle. This can be tested only now,
  // as `next_state` held a position before.
  const auto leads_back = [state](const ArcEntry& a) {
    return a.label == 0 && a.next_state == state;
  };
  arcs.erase(std::remove_if(arcs.begin(), arcs.end(), leads_back), arcs.end());
  return arcs;
}

// Call only with a rescoring model: both it and `rescoring_` are used without a check.
void BiseSubwordNextWordPredictor::AddDynamicLmCandidates(const std::vector<int32_t>& labels,
                                                          bool at_sentence_start,
                                                          int32_t dynamic_state,
                                                          Nbest* nbest) const {
  for (const auto& [label, unused] :
       rescoring_model_->PredictNextWords(labels, at_sentence_start)) {
    // A word that the user has just entered may have no symbol yet.
    if (lm_symbols_.Find(label).empty()) continue;
    // Each word starts from the same fixed cost and its own copy of the state, since RescoreLabel
    // changes both. A word for which it returns false is left out.
    float cost = user_word_cost_;
    int32_t state = dynamic_state;
    if (RescoreLabel(*rescoring_, label, &state, &cost)) {
      nbest->Insert({label}, {cost, cost, -1, -1});
    }
  }
}

}  // namespace decoder
}  // namespace keyboard
