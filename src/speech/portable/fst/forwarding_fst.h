/*
 * Passes the questions of the FST interface on to an owned FST, so that a derived class needs to
 * override only what it changes. Copy is left to the derived class, and as the pointer cannot be
 * shared, a copy needs an F of its own. Overrides must agree with each other: changed arcs concern
 * the counts and the properties as well as the iterator.
 */
#ifndef SPEECH_PORTABLE_FST_FORWARDING_FST_H_
#define SPEECH_PORTABLE_FST_FORWARDING_FST_H_

#include <fst/expanded-fst.h>
#include <fst/fst.h>

#include <memory>
#include <string>
#include <utility>

namespace speech {

// Shows an FST that it owns. Derived classes change some of its answers, and cannot be written.
template <class F>
class ForwardingFst : public fst::ExpandedFst<typename F::Arc> {
 public:
  using Arc = typename F::Arc;
  using StateId = typename Arc::StateId;
  using Weight = typename Arc::Weight;

  StateId Start() const override { return fst_->Start(); }
  Weight Final(StateId s) const override { return fst_->Final(s); }
  size_t NumArcs(StateId s) const override { return fst_->NumArcs(s); }
  size_t NumInputEpsilons(StateId s) const override { return fst_->NumInputEpsilons(s); }
  size_t NumOutputEpsilons(StateId s) const override { return fst_->NumOutputEpsilons(s); }
  // CountStates also works if F is not an expanded FST; it then walks over the states.
  StateId NumStates() const override { return fst::CountStates(*fst_); }
  uint64_t Properties(uint64_t mask, bool test) const override {
    // Library code may take kMutable as leave to cast to MutableFst, which this class is not.
    return fst_->Properties(mask, test) & ~fst::kMutable;
  }
  const std::string& Type() const override { return fst_->Type(); }
  const fst::SymbolTable* InputSymbols() const override { return fst_->InputSymbols(); }
  const fst::SymbolTable* OutputSymbols() const override { return fst_->OutputSymbols(); }
  void InitStateIterator(fst::StateIteratorData<Arc>* data) const override {
    fst_->InitStateIterator(data);
  }
  void InitArcIterator(StateId s, fst::ArcIteratorData<Arc>* data) const override {
    fst_->InitArcIterator(s, data);
  }
  // The matcher comes from the wrapped FST and knows nothing of what a derived class overrides.
  fst::MatcherBase<Arc>* InitMatcher(fst::MatchType match_type) const override {
    return fst_->InitMatcher(match_type);
  }

 protected:
  // `fst` must not be null, since every answer dereferences it.
  explicit ForwardingFst(std::unique_ptr<const F> fst) : fst_(std::move(fst)) {}

  const F& wrapped() const { return *fst_; }

 private:
  const std::unique_ptr<const F> fst_;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_FORWARDING_FST_H_
