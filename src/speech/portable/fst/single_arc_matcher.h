#ifndef SPEECH_PORTABLE_FST_SINGLE_ARC_MATCHER_H_
#define SPEECH_PORTABLE_FST_SINGLE_ARC_MATCHER_H_

#include <fst/fst.h>
#include <fst/matcher.h>

#include <cstdint>
#include <utility>

namespace speech {

// The base of matchers for FSTs in which at most one arc of a state fits a label. Label 0 also
// finds the loop that stands for staying in the state, and finds it first.
template <class A>
class SingleArcMatcher : public fst::MatcherBase<A> {
 public:
  using typename fst::MatcherBase<A>::Label;
  using typename fst::MatcherBase<A>::StateId;

  fst::MatchType Type(bool) const override { return match_type_; }
  uint64_t Properties(uint64_t properties) const override { return properties; }

  void SetState(StateId s) override {
    if (s == loop_.nextstate) return;
    loop_.nextstate = s;
    EnterState(s);
  }
  bool Find(Label label) override {
    at_loop_ = label == 0;
    found_ = FindArc(at_loop_ ? fst::kNoLabel : label, &arc_);
    return at_loop_ || found_;
  }
  bool Done() const override { return !at_loop_ && !found_; }
  const A& Value() const override { return at_loop_ ? loop_ : arc_; }
  void Next() override { (at_loop_ ? at_loop_ : found_) = false; }

 protected:
  explicit SingleArcMatcher(fst::MatchType match_type)
      : match_type_(match_type), loop_(fst::kNoLabel, 0, A::Weight::One(), fst::kNoStateId) {
    if (match_type_ == fst::MATCH_OUTPUT) std::swap(loop_.ilabel, loop_.olabel);
  }

  virtual void EnterState(StateId s) = 0;
  // The arc of the current state with a label, or the one without a label for -1.
  virtual bool FindArc(Label label, A* arc) = 0;

  const fst::MatchType match_type_;

 private:
  A arc_;
  A loop_;
  bool found_ = false;
  bool at_loop_ = false;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_SINGLE_ARC_MATCHER_H_
