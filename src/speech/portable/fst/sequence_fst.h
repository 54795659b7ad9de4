/*
 * Turns a range of labels into a chain of states that FST algorithms such as composition can read.
 * SequenceFst makes one arc for each label and gives the vector to a SequenceFstImpl, which
 * answers questions about a state by looking for its arc. Arc iterators and SequenceFstMatcher
 * point straight into that vector, so it must stay unchanged and outlive them.
 */
#ifndef SPEECH_PORTABLE_FST_SEQUENCE_FST_H_
#define SPEECH_PORTABLE_FST_SEQUENCE_FST_H_

#include <fst/expanded-fst.h>
#include <fst/fst.h>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

#include "speech/portable/fst/single_arc_matcher.h"

namespace speech {

template <class A>
class SequenceFstMatcher;

namespace internal {

// Makes the arc that accepts a label.
template <class A>
struct LabelToAcceptorArc {
  // Both sides carry the same label at no cost, so composing with the chain adds nothing to the
  // weights of the other FST.
  A operator()(typename A::Label label, typename A::StateId next_state) const {
    return A(label, label, A::Weight::One(), next_state);
  }
};

template <class A>
class SequenceFstImpl : public fst::internal::FstImpl<A> {
 public:
  using Arc = A;
  using StateId = typename A::StateId;
  using Weight = typename A::Weight;

  explicit SequenceFstImpl(std::vector<A> arcs) : arcs_(std::move(arcs)) {
    this->SetType("sequence_fst");
    // Declared without a check. They hold because a state has at most one arc and that arc leads
    // to the next state, so an arc maker must use the next state it is given. Being an acceptor is
    // not declared, since an arc maker may choose two different labels.
    this->SetProperties(fst::kExpanded | fst::kIDeterministic | fst::kODeterministic |
                        fst::kILabelSorted | fst::kOLabelSorted | fst::kAcyclic |
                        fst::kInitialAcyclic | fst::kTopSorted | fst::kAccessible |
                        fst::kCoAccessible | fst::kString);
  }

  StateId Start() const { return 0; }
  // Having no arc is what marks the final state. For an empty sequence that is state 0, which is
  // then both start and final.
  Weight Final(StateId s) const { return ArcOf(s) ? Weight::Zero() : Weight::One(); }
  size_t NumArcs(StateId s) const { return ArcOf(s) ? 1 : 0; }
  size_t NumInputEpsilons(StateId s) const { return ArcOf(s) && ArcOf(s)->ilabel == 0; }
  size_t NumOutputEpsilons(StateId s) const { return ArcOf(s) && ArcOf(s)->olabel == 0; }
  StateId NumStates() const { return arcs_.size() + 1; }

  // The only arc of a state; null for the last one.
  const A* ArcOf(StateId s) const {
    // The cast turns a negative state such as -1 into a huge number, so it gives null as well.
    return static_cast<size_t>(s) < arcs_.size() ? &arcs_[s] : nullptr;
  }

 private:
  const std::vector<A> arcs_;
};

}  // namespace internal

// The acceptor of one sequence of labels: state i has the arc of the i-th label to state i + 1, the
// last state is final. Copies share it, also between threads.
template <class A>
class SequenceFst : public fst::ImplToExpandedFst<internal::SequenceFstImpl<A>> {
 public:
  using Impl = internal::SequenceFstImpl<A>;
  using typename fst::ImplToExpandedFst<Impl>::StateId;

  // The arc maker is called with a label and the number of the next state, and may set weights or
  // output labels of its own.
  template <class Iterator, class ArcFn = internal::LabelToAcceptorArc<A>>
  SequenceFst(Iterator begin, Iterator end, const ArcFn& make_arc = ArcFn())
      : fst::ImplToExpandedFst<Impl>(std::make_shared<Impl>(MakeArcs(begin, end, make_arc))) {}
  SequenceFst(const SequenceFst&) = default;

  // No state or arc is computed on demand, so a safe copy needs nothing extra.
  SequenceFst* Copy(bool /*safe*/ = false) const override { return new SequenceFst(*this); }

  void InitStateIterator(fst::StateIteratorData<A>* data) const override {
    // Without a base iterator the library counts the states from 0 to nstates - 1 itself.
    data->base = nullptr;
    data->nstates = this->NumStates();
  }
  void InitArcIterator(StateId s, fst::ArcIteratorData<A>* data) const override {
    // Without a base iterator the library walks the array directly. The last state gives a null
    // array of length 0.
    data->base = nullptr;
    data->arcs = ArcOf(s);
    data->narcs = this->NumArcs(s);
    data->ref_count = nullptr;
  }
  // The caller owns the matcher.
  fst::MatcherBase<A>* InitMatcher(fst::MatchType match_type) const override {
    return new SequenceFstMatcher<A>(*this, match_type);
  }

  const A* ArcOf(StateId s) const { return this->GetImpl()->ArcOf(s); }

 private:
  template <class Iterator, class ArcFn>
  static std::vector<A> MakeArcs(Iterator begin, Iterator end, const ArcFn& make_arc) {
    std::vector<A> arcs;
    // The size is taken before the arc is added, so the first label leads to state 1.
    for (; begin != end; ++begin) arcs.push_back(make_arc(*begin, arcs.size() + 1));
    return arcs;
  }
};

// Matches on input labels, or for MATCH_OUTPUT on output labels.
template <class A>
class SequenceFstMatcher : public SingleArcMatcher<A> {
 public:
  using typename SingleArcMatcher<A>::Label;
  using typename SingleArcMatcher<A>::StateId;

  SequenceFstMatcher(const SequenceFst<A>& fst, fst::MatchType match_type)
      : SingleArcMatcher<A>(match_type), fst_(fst) {}

  // The copy has no current state: SetState must come before Find.
  SequenceFstMatcher* Copy(bool /*safe*/ = false) const override {
    return new SequenceFstMatcher(fst_, this->match_type_);
  }
  const SequenceFst<A>& GetFst() const override { return fst_; }

 private:
  // SetState calls this only when the state changes, so repeated lookups in one state reuse the
  // pointer.
  void EnterState(StateId s) override { state_arc_ = fst_.ArcOf(s); }
  bool FindArc(Label label, A* arc) override {
    if (state_arc_ == nullptr) return false;
    *arc = *state_arc_;
    // The base class asks for kNoLabel when it wants the arc with label 0, after offering its own
    // loop. The arc is filled in even when the label does not fit; the result tells whether it
    // counts.
    return (this->match_type_ == fst::MATCH_OUTPUT ? arc->olabel : arc->ilabel) ==
           (label == fst::kNoLabel ? 0 : label);
  }

  // A copy of its own keeps the arcs alive that state_arc_ points to.
  const SequenceFst<A> fst_;
  const A* state_arc_ = nullptr;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_SEQUENCE_FST_H_
