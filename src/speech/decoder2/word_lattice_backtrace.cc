/*
 * Records all word paths of the search in a lattice while each trace keeps only its best
 * predecessor. A trace reached without a word shares the lattice state of its predecessor, and
 * GiveOwnState splits it off once paths may meet there. Extend adds the states and arcs, and
 * CreateLattice hands the states of the final traces to a generator. Initialize must run first, as
 * it makes the construction that the other methods use.
 */
#include "speech/decoder2/word_lattice_backtrace.h"

#include "speech/decoder2/internal/word_lattice_generator.h"

namespace speech_decoder {
namespace {

std::unique_ptr<Backtrace> Make(const FstSearchOptions&) {
  return std::make_unique<WordLatticeBacktrace>();
}

const bool kRegistered = RegisterBacktrace(FstSearchParams::WORD_LATTICE, &Make);

}  // namespace

void WordLatticeBacktrace::Initialize(const FstSearchParams& params) {
  params_ = params.GetExtension(WordLatticeBacktraceParams::id);
  traces_.Clear();
  construction_ = std::make_unique<WordLatticeConstruction>(params_.use_input_labels());
}

Trace* WordLatticeBacktrace::StartTrace(int32_t /*state*/) {
  WordTrace* const trace = traces_.New(0);
  trace->lattice_state = construction_->AddState(0, {});
  trace->has_own_state = true;
  return trace;
}

// The new state hangs on the shared one by an arc without labels that carries the cost gathered
// since: a shared state at 4 and a trace at 6 give an arc of 2. Repeated calls change nothing.
void WordLatticeBacktrace::GiveOwnState(WordTrace* trace) {
  if (trace->has_own_state) return;
  WordLatticeState* const shared = trace->lattice_state;
  const LatticeCosts costs = {trace->cost, trace->graph_cost};
  trace->lattice_state = construction_->AddState(trace->frame, costs);
  trace->has_own_state = true;
  construction_->AddArc(0, 0, costs - shared->costs, trace->lattice_state, shared);
}

Trace* WordLatticeBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel,
                                    float arc_weight, float cost, int32_t frame) {
  auto* const from = static_cast<WordTrace*>(prev);
  auto* trace = static_cast<WordTrace*>(existing);
  // Another history may still reach `from` in this frame and must then lead on to here as well.
  if (from->frame == frame) GiveOwnState(from);
  const LatticeCosts costs = {cost, prev->graph_cost + arc_weight};
  const bool is_word = olabel != 0 || (ilabel != 0 && params_.use_input_labels());

  if (trace != nullptr) {
    // A second path arrives, so the trace can no longer stand on the state of the first. This must
    // precede the cost update below, because the linking arc is computed from the first path's
    // costs.
    GiveOwnState(trace);
  } else {
    trace = traces_.New(frame);
    trace->has_own_state = is_word;
    trace->lattice_state = is_word ? construction_->AddState(frame, costs) : from->lattice_state;
  }
  if (trace->has_own_state) {
    // Measured from the state of `from`, not from its trace, to include steps without a state.
    // With the state at 4, a silent step to 6 and a word reaching 9, the arc costs 5.
    construction_->AddArc(ilabel, olabel, costs - from->lattice_state->costs, trace->lattice_state,
                          from->lattice_state);
  }
  if (trace->cost > cost) {
    trace->cost = cost;
    trace->graph_cost = costs.graph;
    trace->prev = prev;
    trace->ilabel = ilabel;
    trace->olabel = olabel;
    // The state follows its cheapest path, as later arcs are measured from its costs. A shared
    // state belongs to the predecessor and is left alone.
    if (trace->has_own_state) trace->lattice_state->costs = costs;
  }
  return trace;
}

bool WordLatticeBacktrace::CreateLattice(const std::vector<Trace*>& finals,
                                         fst::MutableFst<fst::StdLatticeArc>* lattice) {
  if (finals.empty() || traces_.Size() == 0) return false;
  WordLatticeGenerator generator;
  for (Trace* final : finals) {
    auto* const trace = static_cast<WordTrace*>(final);
    // With a state of its own, the trace has no gathered cost left over that AddFinal would need
    // to be told.
    GiveOwnState(trace);
    generator.AddFinal(trace->lattice_state);
  }
  return generator.Finish(params_, lattice_beam(), lattice);
}

void WordLatticeBacktrace::MarkActive(Trace* trace) {
  traces_.Mark(trace);
  construction_->MarkActive(static_cast<WordTrace*>(trace)->lattice_state);
}

void WordLatticeBacktrace::Sweep(float beam) {
  traces_.Sweep();
  construction_->Prune(beam);
}

void WordLatticeBacktrace::Clear() {
  traces_.Clear();
  construction_->Clear();
}

}  // namespace speech_decoder
