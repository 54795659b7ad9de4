/*
 * Extends the traces of a search by one arc at a time and builds the lattice along with them.
 * Extend finds the trace that holds the histories, and either defers a step without a label or
 * sends each history through TakeStep, which rescores the word, looks for a place and adds a state
 * and an arc. TakeBestCosts then copies the cheapest history's costs to the trace, which is what
 * the search sees. Initialize must come first, as it creates the lattice under construction;
 * before a Sweep, MarkActive must be called for the traces to keep.
 */
#include "speech/decoder2/rescored_word_lattice_backtrace.h"

#include <algorithm>

#include "base/logging.h"
#include "speech/decoder2/fst_search_options.h"
#include "speech/decoder2/internal/word_lattice_generator.h"
#include "speech/decoder2/rescoring/rescoring_components.h"

namespace speech_decoder {
namespace {

std::unique_ptr<Backtrace> Make(const FstSearchOptions& options) {
  return std::make_unique<RescoredWordLatticeBacktrace>(options.rescoring);
}

// Registers the factory while static objects are initialised; the constant exists for that effect.
const bool kRegistered = RegisterBacktrace(FstSearchParams::RESCORED_WORD_LATTICE, &Make);

}  // namespace

void RescoredWordLatticeBacktrace::Initialize(const FstSearchParams& params) {
  // With a limit of 0, FindPlace would look for the worst of no histories and read past the end.
  CHECK_GT(params.num_word_tokens(), 0);
  num_word_tokens_ = params.num_word_tokens();
  params_ = params.GetExtension(WordLatticeBacktraceParams::id);
  traces_.Clear();
  construction_ = std::make_unique<WordLatticeConstruction>(params_.use_input_labels());
}

Trace* RescoredWordLatticeBacktrace::StartTrace(int32_t /*state*/) {
  RescoredTrace* const trace = traces_.New(0);
  const int32_t lm_state = rescoring_ == nullptr ? 0 : rescoring_->lm()->ContextState();
  // The hash of no words is 0, and nothing has been paid yet.
  trace->histories.push_back({construction_->AddState(0, {}), 0, lm_state, 0});
  return trace;
}

Trace* RescoredWordLatticeBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel,
                                            int32_t olabel, float arc_weight, float cost,
                                            int32_t frame) {
  CHECK(prev != nullptr);
  auto* const from = static_cast<RescoredTrace*>(prev);
  auto* trace = static_cast<RescoredTrace*>(existing);
  if (trace == from) return trace;  // a circle makes nothing better

  // One step back is enough: `predecessor` is only ever set to a trace with its own histories, and
  // such a trace never goes back to sharing.
  RescoredTrace* const source = from->HasLatticeStates() ? from : from->predecessor;
  CHECK(source->HasLatticeStates());
  // Going on would also add places to the very histories that the loop below reads.
  if (trace == source) return trace;  // a circle of several steps, all but the last without words
  const LatticeCosts step_costs = {cost - prev->cost, arc_weight};
  // Counts from the histories of `source`, not from `prev`: if 3 was paid since the predecessor
  // and this arc costs 1, the step costs 4.
  const Step step = {ilabel, olabel, from->since_predecessor + step_costs};

  // With input labels in the lattice, a key needs an arc of its own, so its histories cannot be
  // shared.
  const bool has_label = olabel != 0 || (ilabel != 0 && params_.use_input_labels());
  if (trace != nullptr) {
    // The same shared histories at no lower cost bring nothing but changes made to them since. A
    // lower cost or another source needs separate histories, as both ways may have to stay.
    if (trace->predecessor == source && !has_label && !(cost < trace->cost)) {
      trace->has_news = trace->version != source->version;  // it shares them
      trace->version = source->version;
      return trace;
    }
    GiveOwnHistories(trace);
  } else {
    trace = traces_.New(frame);
    if (!has_label) {
      trace->predecessor = source;
      trace->since_predecessor = step.costs;
      trace->version = source->version;
      trace->cost = cost;
      trace->graph_cost = prev->graph_cost + arc_weight;
      trace->prev = prev;
      trace->ilabel = ilabel;
      trace->olabel = olabel;
      return trace;
    }
  }

  if (trace->histories.empty()) trace->histories.reserve(source->histories.size());
  for (const History& history : source->histories) TakeStep(history, step, trace);
  // The `cost` passed in is not stored here, since rescoring may have changed it. `prev` and the
  // labels follow only when the trace became cheaper, so they describe its best way.
  if (TakeBestCosts(trace)) {
    trace->prev = prev;
    trace->ilabel = ilabel;
    trace->olabel = olabel;
  }
  return trace;
}

bool RescoredWordLatticeBacktrace::TakeBestCosts(RescoredTrace* trace) {
  // Kept for the comparison at the end; the loop only ever lowers the trace's cost.
  const float cost = trace->cost;
  for (const History& history : trace->histories) {
    if (!(history.state->costs.total < trace->cost)) continue;
    trace->cost = history.state->costs.total;
    trace->graph_cost = history.state->costs.graph;
  }
  return trace->cost < cost;
}

void RescoredWordLatticeBacktrace::GiveOwnHistories(RescoredTrace* trace) {
  if (trace->HasLatticeStates()) return;
  const RescoredTrace* const source = trace->predecessor;
  // Turns the deferred costs into one step without labels. They must be copied before the reset
  // below, or they would be lost.
  const Step step = {0, 0, trace->since_predecessor};
  trace->predecessor = nullptr;
  trace->since_predecessor = {};
  trace->histories.reserve(source->histories.size());
  for (const History& history : source->histories) TakeStep(history, step, trace);
  TakeBestCosts(trace);  // better histories may have reached `source` since
}

void RescoredWordLatticeBacktrace::TakeStep(const History& from, const Step& step,
                                            RescoredTrace* trace) {
  LatticeCosts costs = from.state->costs + step.costs;
  History next = {nullptr, from.words, from.lm_state, from.word_graph_cost + step.costs.graph};
  if (step.olabel != 0) {
    // Depends on the order, so 5 6 and 6 5 differ; overflow simply wraps in unsigned arithmetic.
    // Sequences with equal hashes count as the same history.
    next.words = from.words * 0x9E3779B97F4A7C15u + step.olabel;
    next.lm_state = Rescore(from, step, &costs);
    next.word_graph_cost = 0;
  }

  // Comes before any change to the lattice, so a refused history leaves no state or arc behind.
  History* const place = FindPlace(next.words, costs, trace);
  if (place == nullptr) return;
  // A cheaper way to the same words reuses their state, which gains a second arc. A history that
  // displaces other words needs a new state, as later ones may already continue from the old one.
  const bool is_known = place->state != nullptr && place->words == next.words;
  next.state = is_known ? place->state : construction_->AddState(trace->frame, costs);
  next.state->costs = costs;
  // The arc carries the difference between the two states, which includes what rescoring changed.
  construction_->AddArc(step.ilabel, step.olabel, costs - from.state->costs, next.state,
                        from.state);
  *place = next;
  ++trace->version;
  trace->has_news = true;
}

int32_t RescoredWordLatticeBacktrace::Rescore(const History& from, const Step& step,
                                              LatticeCosts* costs) const {
  if (rescoring_ == nullptr) return 0;
  // The graph may have charged a part of the word on the way to its label.
  const float found_cost = from.word_graph_cost + step.costs.graph;
  // The graph's share is already in `costs`, so only the difference is added. If 0.75 was charged
  // early and 1.25 with the label, the model is given 2; a mixed cost of 3 raises total and graph
  // cost by 1 each.
  float graph_cost = found_cost;
  int32_t next_state;
  // An unknown word keeps the graph's cost, and the model starts afresh after it.
  if (!rescoring_->Rescore(from.lm_state, step.olabel, &graph_cost, &next_state)) {
    return rescoring_->lm()->InitialState();
  }
  *costs = *costs + LatticeCosts{graph_cost - found_cost, graph_cost - found_cost};
  return next_state;
}

RescoredWordLatticeBacktrace::History* RescoredWordLatticeBacktrace::FindPlace(
    uint64_t words, const LatticeCosts& costs, RescoredTrace* trace) {
  Histories& histories = trace->histories;
  auto place = std::find_if(histories.begin(), histories.end(),
                            [&](const History& h) { return h.words == words; });
  if (place == histories.end()) {
    // The new place has no state yet, by which TakeStep recognises it.
    if (histories.size() < num_word_tokens_) return &histories.emplace_back();
    place = std::max_element(histories.begin(), histories.end(),
                             [](const History& a, const History& b) {
                               return a.state->costs.total < b.state->costs.total;
                             });
  }
  // A tie keeps what is there. With two places at 3 and 5, a newcomer at 4 replaces the 5, and one
  // at 5 is refused.
  return costs.total < place->state->costs.total ? &*place : nullptr;
}

bool RescoredWordLatticeBacktrace::CreateLattice(const std::vector<Trace*>& finals,
                                                 fst::MutableFst<fst::StdLatticeArc>* lattice) {
  if (finals.empty() || traces_.Size() == 0) return false;
  WordLatticeGenerator generator;
  for (Trace* final : finals) {
    auto* const trace = static_cast<RescoredTrace*>(final);
    // Histories that are still shared lack the costs since the predecessor, so the final trace
    // first gets states that include them.
    GiveOwnHistories(trace);
    for (const History& history : trace->histories) generator.AddFinal(history.state);
  }
  return generator.Finish(params_, lattice_beam(), lattice);
}

void RescoredWordLatticeBacktrace::MarkActive(Trace* trace) {
  traces_.Mark(trace);
  auto* marked = static_cast<RescoredTrace*>(trace);
  if (!marked->HasLatticeStates()) {
    marked = marked->predecessor;
    traces_.Mark(marked);  // a better way to a trace in between may have left it out
  }
  for (const History& history : marked->histories) {
    if (!construction_->MarkActive(history.state)) return;  // another trace shares them
  }
}

void RescoredWordLatticeBacktrace::Sweep(float beam) {
  // Drops the unmarked traces first, then lets the lattice prune its states by the beam.
  traces_.Sweep();
  construction_->Prune(beam);
}

void RescoredWordLatticeBacktrace::Clear() {
  traces_.Clear();
  construction_->Clear();
  // The model's states were held by the traces just cleared, so it may forget them now.
  if (rescoring_ != nullptr) rescoring_->lm()->Reset();
}

}  // namespace speech_decoder
