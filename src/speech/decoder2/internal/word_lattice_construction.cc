#include "speech/decoder2/internal/word_lattice_construction.h"

#include <algorithm>

namespace speech_decoder {

WordLatticeConstruction::State* WordLatticeConstruction::AddState(int32_t frame,
                                                                  const LatticeCosts& costs) {
  State* const state = states_.New(frame);
  state->is_start = states_.Size() == 1;
  state->costs = costs;
  return state;
}

void WordLatticeConstruction::AddArc(int32_t ilabel, int32_t olabel, const LatticeCosts& costs,
                                     State* dest, State* source) {
  if (dest->is_start) return;  // would only lead in a circle
  dest->arcs.push_back({source, use_input_labels_ ? ilabel : olabel, olabel, costs});
}

void WordLatticeConstruction::MarkActive(State* state) {
  state->to_active = -state->costs.total;
  queue_.push_back({0, state});
  std::push_heap(queue_.begin(), queue_.end());
}

void WordLatticeConstruction::Prune(float beam) {
  // Rounding must not cost the best paths, whatever beam a model asks for.
  constexpr float kMinBeam = 0.01f;
  beam = std::max(beam, kMinBeam);

  FindCostsToActive(beam);
  for (State* state : settled_) {
    const auto is_too_costly = [&](const Arc& arc) {
      return !arc.source->marked ||
             arc.source->costs.total + arc.costs.total + state->to_active >= beam;
    };
    state->arcs.erase(std::remove_if(state->arcs.begin(), state->arcs.end(), is_too_costly),
                      state->arcs.end());
  }
  for (State* state : settled_) state->to_active = State().to_active;
  settled_.clear();
  states_.Sweep();
}

void WordLatticeConstruction::FindCostsToActive(float beam) {
  while (!queue_.empty()) {
    State* const state = queue_.front().state;
    std::pop_heap(queue_.begin(), queue_.end());
    queue_.pop_back();
    if (state->marked) continue;
    state->marked = true;
    settled_.push_back(state);
    for (const Arc& arc : state->arcs) {
      State* const source = arc.source;
      const float to_active = state->to_active + arc.costs.total;
      const float cost = to_active + source->costs.total;
      if (source->marked || !(to_active < source->to_active) || !(cost < beam)) continue;
      source->to_active = to_active;
      queue_.push_back({cost, source});
      std::push_heap(queue_.begin(), queue_.end());
    }
  }
}

}  // namespace speech_decoder
