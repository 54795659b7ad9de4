/*
 * Builds a word lattice and cuts it back to the paths within a beam of the best. The search runs
 * backwards from the end states, over arcs stored at their destination, and takes the state with
 * the lowest path cost from a heap. Prune keeps the states that the search marked, so the ends
 * must have been added before it runs.
 */
#include "speech/decoder2/internal/word_lattice_construction.h"

#include <algorithm>

namespace speech_decoder {

void WordLatticeSearch::AddEnd(WordLatticeState* state, float to_end) {
  // The negated comparison also turns away a NaN.
  if (!(to_end < state->to_end)) return;
  state->to_end = to_end;
  // An older, dearer entry of the same state stays in the heap; FindNext skips it once the state
  // is marked.
  queue_.push_back({state->costs.total + to_end, state});
  std::push_heap(queue_.begin(), queue_.end());
}

bool WordLatticeSearch::AddBestEnd(WordLatticeState* state) {
  if (state->marked) return false;
  // Makes the whole path cost 0 at this end: a total of 12.5 gets -12.5. Limits are thus relative
  // to the best path.
  state->to_end = -state->costs.total;
  state->marked = true;
  found_.push_back(state);
  return true;
}

const std::vector<WordLatticeState*>& WordLatticeSearch::FindStates(float limit) {
  // found_ is both result and work list. It grows inside the loop, so it is walked by index, and
  // the heap is asked only when no found state is left to expand.
  for (size_t next = 0; next < found_.size() || FindNext(); ++next) {
    const WordLatticeState& state = *found_[next];
    for (const WordLatticeArc& arc : state.arcs) {
      if (!arc.source->marked && PathCost(arc, state) < limit) {
        AddEnd(arc.source, state.to_end + arc.costs.total);
      }
    }
  }
  return found_;
}

bool WordLatticeSearch::FindNext() {
  while (!queue_.empty()) {
    WordLatticeState* const state = queue_.front().state;
    std::pop_heap(queue_.begin(), queue_.end());
    queue_.pop_back();
    if (state->marked) continue;
    state->marked = true;
    found_.push_back(state);
    return true;
  }
  return false;
}

void WordLatticeSearch::Clear(bool keep_marks) {
  for (WordLatticeState* state : found_) {
    state->to_end = WordLatticeState().to_end;
    state->marked = keep_marks;
  }
  found_.clear();
}

WordLatticeState* WordLatticeConstruction::AddState(int32_t frame, const LatticeCosts& costs) {
  WordLatticeState* const state = states_.New(frame);
  // Size already counts the new state, so 1 means that the pool was empty before.
  state->is_start = states_.Size() == 1;
  state->costs = costs;
  return state;
}

void WordLatticeConstruction::AddArc(int32_t ilabel, int32_t olabel, const LatticeCosts& costs,
                                     WordLatticeState* dest, WordLatticeState* source) {
  if (dest->is_start) return;  // would only lead in a circle
  dest->arcs.push_back({source, use_input_labels_ ? ilabel : olabel, olabel, costs});
}

void WordLatticeConstruction::Prune(float beam) {
  beam = std::max(beam, kMinLatticeBeam);
  for (WordLatticeState* state : active_.FindStates(beam)) {
    const auto is_too_costly = [&](const WordLatticeArc& arc) {
      // An arc from an unmarked source must go, because Sweep frees that state and the pointer
      // would dangle.
      return !arc.source->marked || !(WordLatticeSearch::PathCost(arc, *state) < beam);
    };
    state->arcs.erase(std::remove_if(state->arcs.begin(), state->arcs.end(), is_too_costly),
                      state->arcs.end());
  }
  // Sweep still needs the marks to tell which states to keep.
  active_.Clear(/*keep_marks=*/true);
  states_.Sweep();
}

}  // namespace speech_decoder
