#ifndef SPEECH_PORTABLE_FST_MUTABLE_START_FST_H_
#define SPEECH_PORTABLE_FST_MUTABLE_START_FST_H_

#include <fst/fst.h>

#include <memory>
#include <utility>

#include "speech/portable/fst/forwarding_fst.h"

namespace speech {

// An FST that starts in another state, in practice a language model in the middle of a text. Shares
// the states of the FST that it is made from.
template <class A, class F = fst::Fst<A>>
class MutableStartFst : public ForwardingFst<F> {
 public:
  using typename ForwardingFst<F>::StateId;

  explicit MutableStartFst(const F& fst) : MutableStartFst(fst, fst.Start()) {}
  MutableStartFst(const F& fst, StateId start)
      : MutableStartFst(std::unique_ptr<const F>(fst.Copy()), start) {}

  StateId Start() const override { return start_; }
  uint64_t Properties(uint64_t mask, bool test) const override {
    return ForwardingFst<F>::Properties(mask, test) & ~fst::kExpanded;
  }
  MutableStartFst* Copy(bool safe = false) const override {
    return new MutableStartFst(std::unique_ptr<const F>(this->wrapped().Copy(safe)), start_);
  }

 private:
  MutableStartFst(std::unique_ptr<const F> fst, StateId start)
      : ForwardingFst<F>(std::move(fst)), start_(start) {}

  const StateId start_;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_MUTABLE_START_FST_H_
