#include "speech/decoder2/internal/word_lattice_generator.h"

#include <fst/determinize.h>
#include <fst/minimize.h>
#include <fst/prune.h>
#include <fst/rmepsilon.h>
#include <fst/vector-fst.h>

#include <cstdint>

#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/portable/fst/lattice_duration_arc.h"

namespace speech_decoder {
namespace {

using fst::StdLatticeArc;
using fst::StdLatticeWeight;
using speech::LatticeDurationArc;

constexpr int32_t kOpen = -2;  // the number of a state whose predecessors are being numbered
constexpr float kFineDelta = 1e-6f;
constexpr float kCoarseDelta = 1.0f / 1024;

void SetWeight(const LatticeCosts& costs, int32_t start, int32_t end, StdLatticeWeight* weight) {
  *weight = StdLatticeWeight(costs.input(), costs.graph, start, end);
}
void SetWeight(const LatticeCosts& costs, int32_t start, int32_t end,
               LatticeDurationArc::Weight* weight) {
  *weight = LatticeDurationArc::Weight(costs.input(), costs.graph, end - start);
}

template <typename Arc>
void CleanUp(const WordLatticeBacktraceParams& params, const typename Arc::Weight& threshold,
             fst::VectorFst<Arc>* lattice) {
  if (params.remove_epsilon()) {
    fst::RmEpsilon(lattice, /*connect=*/true, threshold, fst::kNoStateId, kFineDelta);
  } else if (params.prune()) {
    fst::Prune(lattice, threshold, fst::kNoStateId, kCoarseDelta);
  }
  if (!params.determinize()) return;
  fst::VectorFst<Arc> determinised;
  fst::Determinize(*lattice, &determinised,
                   fst::DeterminizeOptions<Arc>(kCoarseDelta, threshold, 4 * lattice->NumStates(),
                                                0, fst::DETERMINIZE_FUNCTIONAL));
  *lattice = std::move(determinised);
  if (params.minimize()) {
    fst::Minimize(lattice, static_cast<fst::MutableFst<Arc>*>(nullptr), kFineDelta);
  }
}

}  // namespace

WordLatticeGenerator::~WordLatticeGenerator() {
  for (State* state : states_) state->number = -1;
}

void WordLatticeGenerator::AddFinal(State* state, const LatticeCosts& costs) {
  NumberStates(state);
  finals_.emplace_back(state, costs);
}

void WordLatticeGenerator::NumberStates(State* last) {
  if (last->number >= 0) return;
  // Each state on the way down with the number of its arcs that were not followed yet.
  std::vector<std::pair<State*, size_t>> open;
  const auto enter = [&open](State* state) {
    state->number = kOpen;
    open.emplace_back(state, state->arcs.size());
  };
  enter(last);
  while (!open.empty()) {
    State* const state = open.back().first;
    if (open.back().second == 0) {
      state->number = static_cast<int32_t>(states_.size());
      states_.push_back(state);
      open.pop_back();
      continue;
    }
    State* const source = state->arcs[--open.back().second].source;
    if (source->number == -1) enter(source);
  }
}

template <typename Arc>
bool WordLatticeGenerator::Build(fst::MutableFst<Arc>* lattice) const {
  typename Arc::Weight weight;
  bool has_start = false;
  for (const State* state : states_) has_start |= state->is_start;
  if (!has_start) {
    LOG(ERROR) << "no start state found";
    return false;
  }
  lattice->DeleteStates();
  lattice->AddStates(states_.size());
  for (const State* state : states_) {
    if (state->is_start) lattice->SetStart(state->number);
    for (auto arc = state->arcs.rbegin(); arc != state->arcs.rend(); ++arc) {
      if (arc->source->number >= state->number) continue;  // closes a circle of steps without time
      SetWeight(arc->costs, arc->source->frame, state->frame, &weight);
      lattice->AddArc(arc->source->number, Arc(arc->ilabel, arc->olabel, weight, state->number));
    }
  }
  for (const auto& final : finals_) {
    SetWeight(final.second, 0, 0, &weight);
    lattice->SetFinal(final.first->number, weight);
  }
  return true;
}

bool WordLatticeGenerator::Finish(const WordLatticeBacktraceParams& params, float lattice_beam,
                                  fst::MutableFst<StdLatticeArc>* lattice) const {
  const float beam = params.has_final_beam() ? params.final_beam() : lattice_beam;
  if (!params.preserve_time() || !(params.remove_epsilon() || params.determinize())) {
    fst::VectorFst<StdLatticeArc> timeless;
    if (!Build(&timeless)) return false;
    CleanUp(params, StdLatticeWeight(0, beam), &timeless);
    *lattice = timeless;
    return true;
  }
  if (params.minimize()) {
    LOG(ERROR) << "Applying minimization to a DurationLatticeFst is not recommended";
  }
  fst::VectorFst<LatticeDurationArc> timed;
  if (!Build(&timed)) return false;
  CleanUp(params, LatticeDurationArc::Weight(beam, 0, 0), &timed);
  speech::ConvertToFrames(timed, lattice);
  return true;
}

bool WordLatticeGenerator::FinishAsIs(fst::MutableFst<StdLatticeArc>* lattice) const {
  return Build(lattice);
}

}  // namespace speech_decoder
