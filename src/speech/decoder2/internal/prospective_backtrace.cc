/*
 * Wraps a word lattice backtrace and keeps with a trace the set of graph states that its cheapest
 * history makes likely. The wrapped object does the lattice work; StartTrace and Extend then look
 * up the set by language model state, and IsProspective tests a graph state against it. The sets
 * belong to the reachability cache, so MarkActive must reach every live trace before Sweep drops
 * the unmarked sets.
 */
#include "speech/decoder2/internal/prospective_backtrace.h"

#include <algorithm>
#include <memory>

#include "base/logging.h"
#include "speech/decoder2/fst_search_options.h"

namespace speech_decoder {
namespace {

std::unique_ptr<Backtrace> Make(const FstSearchOptions& options) {
  return std::make_unique<ProspectiveBacktrace>(options.rescoring, options.reachability,
                                                options.decoder_graph_info);
}

const bool kRegistered = RegisterBacktrace(FstSearchParams::PROSPECTIVE_WORD_LATTICE, &Make);

}  // namespace

ProspectiveBacktrace::ProspectiveBacktrace(const RescoringComponents* rescoring,
                                           ProspectiveReachability* reachability,
                                           const DecoderGraphInfo* decoder_graph)
    : decoder_graph_(CHECK_NOTNULL(decoder_graph)),
      lattice_(CHECK_NOTNULL(rescoring)),
      reachability_(CHECK_NOTNULL(reachability)) {}

Trace* ProspectiveBacktrace::StartTrace(int32_t state) {
  // The cast relies on lattice_ making a RescoredTrace behind each Trace pointer it returns.
  auto* const trace = static_cast<ProspectiveTrace*>(lattice_.StartTrace(state));
  CHECK(trace->HasLatticeStates());
  CHECK_EQ(1u, trace->histories.size());
  trace->prospective = reachability_->Lookup(trace->histories.front().lm_state);
  return trace;
}

Trace* ProspectiveBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel,
                                    float arc_weight, float cost, int32_t frame) {
  using History = RescoredWordLatticeBacktrace::History;
  auto* const trace = static_cast<ProspectiveTrace*>(
      lattice_.Extend(prev, existing, ilabel, olabel, arc_weight, cost, frame));
  if (!trace->HasLatticeStates()) {
    // There are no lattice states to rank here, so the trace copies its predecessor's pointer,
    // which may be null.
    trace->prospective = trace->predecessor->prospective;
    return trace;
  }
  // The list must not be empty, as the result is dereferenced; among equal costs the first history
  // wins.
  const auto best = std::min_element(trace->histories.begin(), trace->histories.end(),
                                     [](const History& a, const History& b) {
                                       return a.state->costs.total < b.state->costs.total;
                                     });
  trace->prospective = reachability_->Lookup(best->lm_state);
  return trace;
}

void ProspectiveBacktrace::MarkActive(Trace* trace) {
  // Traces to come take the set of the predecessor, which may have changed since.
  for (const auto* used = static_cast<ProspectiveTrace*>(trace); used != nullptr;
       used = used->predecessor) {
    // Traces can share a set, so a mark found here does not prove that the rest of the chain was
    // visited. The walk therefore goes on to its start.
    if (used->prospective != nullptr) used->prospective->in_use = true;
  }
  lattice_.MarkActive(trace);
}

void ProspectiveBacktrace::Sweep(float beam) {
  lattice_.Sweep(beam);
  reachability_->ReleaseUnused();
}

void ProspectiveBacktrace::Clear() {
  lattice_.Clear();
  reachability_->ClearCache();
}

bool ProspectiveBacktrace::UsesProspectivePruning() const {
  return decoder_graph_->HasLmStates() && reachability_->enabled();
}

bool ProspectiveBacktrace::IsProspective(const Trace* trace, int32_t state) const {
  const ProspectiveSet* const set = static_cast<const ProspectiveTrace*>(trace)->prospective;
  // This also happens when the lookup is switched off; UsesProspectivePruning tells that case
  // apart.
  if (set == nullptr) return false;
  const int32_t component = decoder_graph_->ComponentStates(state).first;
  // Component state 0 is never prospective. With the set {3, 7, 9}, 7 is and 5 is not; the search
  // needs the sorted order that FindStates makes.
  return component != 0 && std::binary_search(set->states.begin(), set->states.end(), component);
}

}  // namespace speech_decoder
