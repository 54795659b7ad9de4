#ifndef SPEECH_PORTABLE_FST_SEQUENCE_FST_H_
#define SPEECH_PORTABLE_FST_SEQUENCE_FST_H_

#include <fst/expanded-fst.h>
#include <fst/fst.h>
#include <fst/matcher.h>

#include <cstdint>
#include <memory>
#include <utility>
#include <vector>

namespace speech {

template <class A>
class SequenceFstMatcher;

namespace internal {

// Makes the arc that accepts a label.
template <class A>
struct LabelToAcceptorArc {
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
    this->SetProperties(fst::kExpanded | fst::kIDeterministic | fst::kODeterministic |
                        fst::kILabelSorted | fst::kOLabelSorted | fst::kAcyclic |
                        fst::kInitialAcyclic | fst::kTopSorted | fst::kAccessible |
                        fst::kCoAccessible | fst::kString);
  }

  StateId Start() const { return 0; }
  Weight Final(StateId s) const { return ArcOf(s) ? Weight::Zero() : Weight::One(); }
  size_t NumArcs(StateId s) const { return ArcOf(s) ? 1 : 0; }
  size_t NumInputEpsilons(StateId s) const { return ArcOf(s) && ArcOf(s)->ilabel == 0; }
  size_t NumOutputEpsilons(StateId s) const { return ArcOf(s) && ArcOf(s)->olabel == 0; }
  StateId NumStates() const { return arcs_.size() + 1; }

  // The only arc of a state; null for the last one.
  const A* ArcOf(StateId s) const {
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

  template <class Iterator, class ArcFn = internal::LabelToAcceptorArc<A>>
  SequenceFst(Iterator begin, Iterator end, const ArcFn& make_arc = ArcFn())
      : fst::ImplToExpandedFst<Impl>(std::make_shared<Impl>(MakeArcs(begin, end, make_arc))) {}
  SequenceFst(const SequenceFst&) = default;

  SequenceFst* Copy(bool /*safe*/ = false) const override { return new SequenceFst(*this); }

  void InitStateIterator(fst::StateIteratorData<A>* data) const override {
    data->base = nullptr;
    data->nstates = this->NumStates();
  }
  void InitArcIterator(StateId s, fst::ArcIteratorData<A>* data) const override {
    data->base = nullptr;
    data->arcs = ArcOf(s);
    data->narcs = this->NumArcs(s);
    data->ref_count = nullptr;
  }
  fst::MatcherBase<A>* InitMatcher(fst::MatchType match_type) const override {
    return new SequenceFstMatcher<A>(*this, match_type);
  }

  const A* ArcOf(StateId s) const { return this->GetImpl()->ArcOf(s); }

 private:
  template <class Iterator, class ArcFn>
  static std::vector<A> MakeArcs(Iterator begin, Iterator end, const ArcFn& make_arc) {
    std::vector<A> arcs;
    for (; begin != end; ++begin) arcs.push_back(make_arc(*begin, arcs.size() + 1));
    return arcs;
  }
};

template <class A>
class SequenceFstMatcher : public fst::MatcherBase<A> {
 public:
  using typename fst::MatcherBase<A>::Label;
  using typename fst::MatcherBase<A>::StateId;
  using typename fst::MatcherBase<A>::Weight;

  // Matches on input labels, or for MATCH_OUTPUT on output labels.
  SequenceFstMatcher(const SequenceFst<A>& fst, fst::MatchType match_type)
      : fst_(fst),
        match_type_(match_type),
        loop_(fst::kNoLabel, 0, Weight::One(), fst::kNoStateId) {
    if (match_type_ == fst::MATCH_OUTPUT) std::swap(loop_.ilabel, loop_.olabel);
  }

  SequenceFstMatcher* Copy(bool /*safe*/ = false) const override {
    return new SequenceFstMatcher(fst_, match_type_);
  }
  fst::MatchType Type(bool) const override { return match_type_; }
  const SequenceFst<A>& GetFst() const override { return fst_; }
  uint64_t Properties(uint64_t properties) const override { return properties; }

  void SetState(StateId s) override {
    arc_ = fst_.ArcOf(s);
    loop_.nextstate = s;
    at_loop_ = at_arc_ = false;
  }
  bool Find(Label label) override {
    at_loop_ = label == 0;
    at_arc_ = arc_ != nullptr && (match_type_ == fst::MATCH_OUTPUT ? arc_->olabel : arc_->ilabel) ==
                                     (label == fst::kNoLabel ? 0 : label);
    return at_loop_ || at_arc_;
  }
  bool Done() const override { return !at_loop_ && !at_arc_; }
  const A& Value() const override { return at_loop_ ? loop_ : *arc_; }
  void Next() override { (at_loop_ ? at_loop_ : at_arc_) = false; }

 private:
  const SequenceFst<A> fst_;
  const fst::MatchType match_type_;
  const A* arc_ = nullptr;  // of the current state
  A loop_;                  // what stands for staying in the state
  bool at_loop_ = false;
  bool at_arc_ = false;  // after the loop
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_SEQUENCE_FST_H_
