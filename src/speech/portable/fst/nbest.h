#ifndef SPEECH_PORTABLE_FST_NBEST_H_
#define SPEECH_PORTABLE_FST_NBEST_H_

#include <fst/dfs-visit.h>
#include <fst/expanded-fst.h>
#include <fst/topsort.h>
#include <fst/vector-fst.h>

#include <algorithm>
#include <cstdint>
#include <limits>
#include <memory>
#include <numeric>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"

namespace fst {
namespace internal {

// Searches the lattice best first. A partial path is a candidate; of those that end in one state
// with the same output labels only the best one is followed. The costs from each state to the end
// are known beforehand, so the search goes straight for the next path.
template <class A>
class NbestFstImpl : public VectorFstImpl<VectorState<A>> {
 public:
  using Base = VectorFstImpl<VectorState<A>>;

  // False when the lattice is cyclic.
  bool Init(const Fst<A>& lattice);
  bool AddNextPath(std::vector<A>* arcs);

 private:
  static constexpr int32_t kNone = -1;
  static constexpr float kInfinity = std::numeric_limits<float>::infinity();
  // A route has to be better by more than this to replace one that was found before.
  static constexpr float kTolerance = 1.0f / 1024;

  struct Candidate {
    int32_t parent;  // the candidate that this one goes on from
    int32_t output;  // the sequence of its output labels
    int32_t state;   // where it ends; kNone: past the end of the lattice
    const A* arc;    // the last one; null at the beginning and past the end
    float priority;  // the cost of the best whole path that begins like this
    bool taken;
  };
  struct QueueEntry {
    float priority;
    int32_t candidate;

    // Of equally good ones the newest comes first: there can be more of them than memory holds, and
    // it is the one that is nearly at the end.
    friend bool operator<(const QueueEntry& a, const QueueEntry& b) {
      return a.priority != b.priority ? a.priority > b.priority : a.candidate < b.candidate;
    }
  };

  // The states, each before those that it leads to; false when there is a cycle.
  bool FindOrder(std::vector<int32_t>* order) const;
  bool ComputeCostsToEnd();
  void Expand(int32_t index);
  void Relax(const Candidate& candidate);
  int32_t Extend(int32_t output, int32_t label) {
    return label == 0
               ? output
               : outputs_.try_emplace({output, label}, static_cast<int32_t>(outputs_.size()) + 1)
                     .first->second;
  }
  void AddPath(int32_t end, std::vector<A>* arcs);

  VectorFst<A> input_;
  std::vector<float> costs_to_end_;  // by state
  std::vector<Candidate> candidates_;
  std::vector<QueueEntry> queue_;  // a heap; may hold candidates that were taken since
  absl::flat_hash_map<std::pair<int32_t, int32_t>, int32_t> index_;    // by output and state
  absl::flat_hash_map<std::pair<int32_t, int32_t>, int32_t> outputs_;  // a sequence and one label
};

template <class A>
bool NbestFstImpl<A>::Init(const Fst<A>& lattice) {
  const auto* vector = dynamic_cast<const VectorFst<A>*>(&lattice);
  input_ = vector != nullptr ? *vector : VectorFst<A>(lattice);  // shares the states if it can
  this->SetInputSymbols(lattice.InputSymbols());
  this->SetOutputSymbols(lattice.OutputSymbols());
  if (input_.Start() == kNoStateId) return true;
  if (!ComputeCostsToEnd()) {
    LOG(ERROR) << "TopSort failed due to cyclic FST. Cannot initialize NBestFst.";
    return false;
  }
  const float best = costs_to_end_[input_.Start()];
  if (!(best < kInfinity)) return true;
  candidates_.push_back({kNone, 0, input_.Start(), nullptr, best, true});
  Expand(0);
  this->SetStart(this->AddState());
  return true;
}

template <class A>
bool NbestFstImpl<A>::FindOrder(std::vector<int32_t>* order) const {
  order->resize(input_.NumStates());
  if (input_.Properties(kTopSorted, /*test=*/false) != 0) {  // as the search makes its lattices
    std::iota(order->begin(), order->end(), 0);
    return true;
  }
  std::vector<typename A::StateId> positions;
  bool acyclic = true;
  TopOrderVisitor<A> visitor(&positions, &acyclic);
  DfsVisit(input_, &visitor);
  if (!acyclic) return false;
  for (size_t s = 0; s < positions.size(); ++s) (*order)[positions[s]] = static_cast<int32_t>(s);
  return true;
}

template <class A>
bool NbestFstImpl<A>::ComputeCostsToEnd() {
  std::vector<int32_t> order;
  if (!FindOrder(&order)) return false;
  costs_to_end_.assign(order.size(), kInfinity);
  for (auto s = order.rbegin(); s != order.rend(); ++s) {
    float cost = input_.Final(*s).Value();
    for (ArcIterator<VectorFst<A>> arcs(input_, *s); !arcs.Done(); arcs.Next()) {
      const A& arc = arcs.Value();
      cost = std::min(cost, arc.weight.Value() + costs_to_end_[arc.nextstate]);
    }
    costs_to_end_[*s] = cost;
  }
  return true;
}

template <class A>
void NbestFstImpl<A>::Expand(int32_t index) {
  const Candidate from = candidates_[index];
  // What a step costs more than the best one: exactly 0 for that, so that rounding errors along a
  // path do not let shorter ones overtake it.
  const auto priority = [&](float cost_to_end) {
    return from.priority + (cost_to_end - costs_to_end_[from.state]);
  };
  for (ArcIterator<VectorFst<A>> arcs(input_, from.state); !arcs.Done(); arcs.Next()) {
    const A& arc = arcs.Value();
    const float rest = costs_to_end_[arc.nextstate];
    if (!(rest < kInfinity)) continue;
    Relax({index, Extend(from.output, arc.olabel), arc.nextstate, &arc,
           priority(arc.weight.Value() + rest), false});
  }
  const float end = input_.Final(from.state).Value();
  if (end < kInfinity) Relax({index, from.output, kNone, nullptr, priority(end), false});
}

template <class A>
void NbestFstImpl<A>::Relax(const Candidate& candidate) {
  const auto found = index_.try_emplace({candidate.output, candidate.state},
                                        static_cast<int32_t>(candidates_.size()));
  const int32_t index = found.first->second;
  if (found.second) {
    candidates_.push_back(candidate);
  } else {
    Candidate& known = candidates_[index];
    if (known.taken || !(candidate.priority + kTolerance < known.priority)) return;
    known = candidate;
  }
  queue_.push_back({candidate.priority, index});
  std::push_heap(queue_.begin(), queue_.end());
}

template <class A>
bool NbestFstImpl<A>::AddNextPath(std::vector<A>* arcs) {
  if (arcs != nullptr) arcs->clear();
  while (!queue_.empty()) {
    const int32_t index = queue_.front().candidate;
    std::pop_heap(queue_.begin(), queue_.end());
    queue_.pop_back();
    if (candidates_[index].taken) continue;
    candidates_[index].taken = true;
    if (candidates_[index].state != kNone) {
      Expand(index);
    } else if (candidates_[index].parent != 0) {  // a path without arcs would hide all later ones
      AddPath(index, arcs);
      return true;
    }
  }
  return false;
}

template <class A>
void NbestFstImpl<A>::AddPath(int32_t end, std::vector<A>* arcs) {
  std::vector<const A*> path;
  const int32_t last = candidates_[end].parent;
  for (int32_t i = last; i != 0; i = candidates_[i].parent) path.push_back(candidates_[i].arc);
  std::reverse(path.begin(), path.end());

  auto state = this->Start();
  for (const A* arc : path) {
    const auto next = this->AddState();
    this->AddArc(state, A(arc->ilabel, arc->olabel, arc->weight, next));
    state = next;
  }
  const typename A::Weight weight = input_.Final(candidates_[last].state);
  this->SetFinal(state, weight);
  if (arcs == nullptr) return;
  for (const A* arc : path) arcs->push_back(*arc);
  arcs->push_back(A(0, 0, weight, input_.NumStates()));
}

}  // namespace internal

// The best paths of a lattice without cycles, found one at a time, the cheapest first. Of the paths
// with the same output labels only the best one counts. The paths found so far make up the FST: the
// i-th arc of the start state begins the i-th path, which then has no branches.
template <class A>
class NbestFst : public ImplToExpandedFst<internal::NbestFstImpl<A>> {
 public:
  using Arc = A;
  using Impl = internal::NbestFstImpl<A>;

  // Without any path yet. Null, after an ERROR line, when the lattice is cyclic.
  static std::unique_ptr<NbestFst> SafeCreateNbest(const Fst<A>& lattice) {
    auto impl = std::make_shared<Impl>();
    if (!impl->Init(lattice)) {
      LOG(ERROR) << "Unable to init NBestFstImpl.";
      return nullptr;
    }
    return std::unique_ptr<NbestFst>(new NbestFst(std::move(impl)));
  }

  // Finds one more path; false when there is none. `arcs`, which may be null, then holds the arcs
  // of the lattice that the path takes and a last one, without labels, with its final weight.
  bool AddNextPath(std::vector<A>* arcs = nullptr) {
    return this->GetMutableImpl()->AddNextPath(arcs);
  }

  NbestFst* Copy(bool safe = false) const override {
    CHECK(!safe) << "An n-best FST cannot be copied for another thread";
    return new NbestFst(this->GetSharedImpl());
  }
  void InitStateIterator(StateIteratorData<A>* data) const override {
    this->GetImpl()->InitStateIterator(data);
  }
  void InitArcIterator(typename A::StateId s, ArcIteratorData<A>* data) const override {
    this->GetImpl()->InitArcIterator(s, data);
  }

 private:
  explicit NbestFst(std::shared_ptr<Impl> impl) : ImplToExpandedFst<Impl>(std::move(impl)) {}
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_NBEST_H_
