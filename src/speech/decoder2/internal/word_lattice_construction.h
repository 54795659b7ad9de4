#ifndef SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_
#define SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_

#include <cstdint>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "speech/decoder2/internal/trace_pool.h"

namespace speech_decoder {

// The cost of a path or of a part of one.
struct LatticeCosts {
  float total = 0;
  float graph = 0;  // the part of it that arc weights make up
  float input() const { return total - graph; }

  friend LatticeCosts operator+(const LatticeCosts& a, const LatticeCosts& b) {
    return {a.total + b.total, a.graph + b.graph};
  }
  friend LatticeCosts operator-(const LatticeCosts& a, const LatticeCosts& b) {
    return {a.total - b.total, a.graph - b.graph};
  }
};

// A lattice that grows while the search runs. Arcs lead backward: each state has those by which it
// is reached. A pruning keeps what the live histories need. Belongs to one backtrace.
class WordLatticeConstruction {
 public:
  struct State;
  struct Arc {
    State* source;
    int32_t ilabel;
    int32_t olabel;
    LatticeCosts costs;
  };
  struct State {
    int32_t frame = 0;
    bool marked = false;      // by the running pruning
    bool is_start = false;    // nothing leads here
    int32_t number = -1;      // in the lattice that is being generated
    float to_active = 1e20f;  // the cost from here to the nearest active state, less its own
    LatticeCosts costs;       // of the best path to here
    absl::InlinedVector<Arc, 1> arcs;  // the oldest first
  };

  explicit WordLatticeConstruction(bool use_input_labels) : use_input_labels_(use_input_labels) {}

  // The first state after Clear is the start.
  State* AddState(int32_t frame, const LatticeCosts& costs);

  // Without input labels in the lattice both are the output label.
  void AddArc(int32_t ilabel, int32_t olabel, const LatticeCosts& costs, State* dest,
              State* source);

  // The next pruning keeps this state and the ways to it.
  void MarkActive(State* state);
  // Drops every path that costs `beam` more than the best one to the same active state.
  void Prune(float beam);

  void Clear() { states_.Clear(); }
  int32_t NumStates() const { return states_.Size(); }

 private:
  struct QueueEntry {
    float cost;  // of the best path through the state, against the best one to its active state
    State* state;

    friend bool operator<(const QueueEntry& a, const QueueEntry& b) { return a.cost > b.cost; }
  };

  void FindCostsToActive(float beam);

  const bool use_input_labels_;
  TracePool<State> states_;
  std::vector<QueueEntry> queue_;  // a heap; may hold states that were settled since
  std::vector<State*> settled_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_
