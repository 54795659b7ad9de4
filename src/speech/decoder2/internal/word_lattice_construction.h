#ifndef SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_
#define SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_

#include <cstdint>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "speech/decoder2/costs.h"
#include "speech/decoder2/internal/trace_pool.h"

namespace speech_decoder {

// Rounding must not cost the best path, whatever lattice beam a model asks for.
constexpr float kMinLatticeBeam = 0.01f;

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

struct WordLatticeState;

struct WordLatticeArc {
  WordLatticeState* source;
  int32_t ilabel;
  int32_t olabel;
  LatticeCosts costs;
};

// Arcs lead backward: each state has those by which it is reached.
struct WordLatticeState {
  int32_t frame = 0;
  bool marked = false;         // reached by the running WordLatticeSearch
  bool is_start = false;       // nothing leads here
  int32_t number = -1;         // in the FST that is being generated
  float to_end = kImpossible;  // the cost of the best way from here to an end of the running search
  LatticeCosts costs;          // of the best path to here
  absl::InlinedVector<WordLatticeArc, 1> arcs;  // the oldest first
};

// Finds what lies on the good paths to some states, in the order of their costs. It touches nothing
// else, so that its time depends on what it finds and not on the size of the lattice.
class WordLatticeSearch {
 public:
  // `to_end`: what ending there costs.
  void AddEnd(WordLatticeState* state, float to_end);
  // An end whose best path counts as the best of all; to be added before any other end. False when
  // it is there already.
  bool AddBestEnd(WordLatticeState* state);

  // Marks the states on paths that cost less than `limit` and returns them.
  const std::vector<WordLatticeState*>& FindStates(float limit);

  // The cost of the best path through an arc of a marked state.
  static float PathCost(const WordLatticeArc& arc, const WordLatticeState& dest) {
    return arc.source->costs.total + arc.costs.total + dest.to_end;
  }

  // Leaves the states as they were; `keep_marks`: but for their marks.
  void Clear(bool keep_marks);

 private:
  struct QueueEntry {
    float cost;
    WordLatticeState* state;

    friend bool operator<(const QueueEntry& a, const QueueEntry& b) { return a.cost > b.cost; }
  };

  bool FindNext();

  std::vector<QueueEntry> queue_;  // a heap; may hold states that were marked since
  std::vector<WordLatticeState*> found_;
};

// A lattice of words that grows while the search runs.
//
// The search itself keeps one token where several meet, but the user wants to see more than the
// best text. So each word that a token finishes becomes a state here, with an arc back to the word
// before it, and where tokens meet the state gets an arc for each of them: whatever lies behind is
// shared. Every path from a last word back to the start is one possible text, and thousands of
// texts take a few hundred states.
//
// Most of them lead nowhere soon. A pruning starts from the histories that are still alive, walks
// back along the cheapest paths first, and drops what it does not reach and every way that costs
// more than the beam beyond the best one. At the end `WordLatticeGenerator` turns what is left
// around, into an FST from the start to the last words.
//
// Belongs to one backtrace.
class WordLatticeConstruction {
 public:
  explicit WordLatticeConstruction(bool use_input_labels) : use_input_labels_(use_input_labels) {}

  // The first state after Clear is the start.
  WordLatticeState* AddState(int32_t frame, const LatticeCosts& costs);

  // Without input labels in the lattice both are the output label.
  void AddArc(int32_t ilabel, int32_t olabel, const LatticeCosts& costs, WordLatticeState* dest,
              WordLatticeState* source);

  // The next pruning keeps this state and the ways to it. False when that was clear already.
  bool MarkActive(WordLatticeState* state) { return active_.AddBestEnd(state); }
  // Drops every path that costs `beam` more than the best one to the same active state.
  void Prune(float beam);

  void Clear() { states_.Clear(); }
  int32_t NumStates() const { return states_.Size(); }

 private:
  const bool use_input_labels_;
  TracePool<WordLatticeState> states_;
  WordLatticeSearch active_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_WORD_LATTICE_CONSTRUCTION_H_
