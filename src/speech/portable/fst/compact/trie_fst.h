#ifndef SPEECH_PORTABLE_FST_COMPACT_TRIE_FST_H_
#define SPEECH_PORTABLE_FST_COMPACT_TRIE_FST_H_

#include <fst/expanded-fst.h>
#include <fst/extensions/ngram/bitmap-index.h>
#include <fst/fst.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <utility>
#include <vector>

#include "speech/portable/fst/single_arc_matcher.h"

namespace speech {

// Bits that are appended one by one.
class BitString {
 public:
  void push_back(bool bit) {
    if (size_ % 64 == 0) words_.push_back(0);
    words_.back() |= uint64_t{bit} << size_ % 64;
    ++size_;
  }
  int64_t size() const { return size_; }
  const std::vector<uint64_t>& words() const { return words_; }

 private:
  std::vector<uint64_t> words_;
  int64_t size_ = 0;
};

// The children of a state in a trie whose shape is a sequence of bits in level order: "10", then
// for each state a 1 for each child and a 0. States are numbered in that order.
struct TrieChildren {
  TrieChildren(const fst::BitmapIndex& shape, int32_t s) {
    const std::pair<size_t, size_t> zeros = shape.Select0s(s);
    first = zeros.first - s;
    count = zeros.second - zeros.first - 1;
  }
  int32_t first;
  int32_t count;
};

inline int32_t TrieParent(const fst::BitmapIndex& shape, int32_t s) {
  return shape.Select1(s) - s - 1;
}

// An FST over the nodes of a trie of letters, used in place in its file. Copies share its data, and
// so may threads, but not an iterator or a matcher.
//
// Impl describes a state (`StateData`, with `num_arcs`), fills in the fields of the arc at a
// position that are asked for, and finds the position of the arc with a label, -1 when there is
// none.
template <class Impl>
class TrieFst : public fst::ImplToExpandedFst<Impl> {
  using Base = fst::ImplToExpandedFst<Impl>;

 public:
  using Arc = fst::StdArc;
  using StateId = Arc::StateId;

  TrieFst() : Base(std::make_shared<Impl>()) {}
  // An error is a property of the result.
  explicit TrieFst(const fst::Fst<Arc>& fst) : Base(std::make_shared<Impl>(fst)) {}
  explicit TrieFst(std::shared_ptr<Impl> impl) : Base(std::move(impl)) {}
  TrieFst(const TrieFst&) = default;

  TrieFst* Copy(bool /*safe*/ = false) const override { return new TrieFst(*this); }

  // Null after an ERROR line.
  static TrieFst* Read(std::istream& stream, const fst::FstReadOptions& options) {
    auto impl = std::make_shared<Impl>();
    return impl->Read(stream, options) ? new TrieFst(std::move(impl)) : nullptr;
  }
  bool Write(std::ostream& stream, const fst::FstWriteOptions& options) const override {
    return impl().Write(stream, options);
  }
  bool Write(const std::string& source) const override { return this->WriteFile(source); }

  void InitStateIterator(fst::StateIteratorData<Arc>* data) const override {
    data->base = nullptr;
    data->nstates = this->NumStates();
  }
  void InitArcIterator(StateId s, fst::ArcIteratorData<Arc>* data) const override;
  fst::MatcherBase<Arc>* InitMatcher(fst::MatchType match_type) const override;

  const Impl& impl() const { return *this->GetImpl(); }
};

}  // namespace speech

namespace fst {

template <class Impl>
class ArcIterator<speech::TrieFst<Impl>> : public ArcIteratorBase<StdArc> {
 public:
  using StateId = StdArc::StateId;

  ArcIterator(const speech::TrieFst<Impl>& fst, StateId s)
      : impl_(fst.impl()), state_(impl_.Describe(s)) {}

  bool Done() const override { return position_ >= static_cast<size_t>(state_.num_arcs); }
  const StdArc& Value() const override {
    const uint8_t wanted = flags_ & ~known_;
    if (wanted != 0) impl_.FillArc(state_, position_, wanted, &arc_);
    known_ |= wanted;
    return arc_;
  }
  void Next() override { Seek(position_ + 1); }
  size_t Position() const override { return position_; }
  void Reset() override { Seek(0); }
  void Seek(size_t position) override {
    position_ = position;
    known_ = 0;
  }
  uint8_t Flags() const override { return flags_; }
  void SetFlags(uint8_t flags, uint8_t mask) override {
    flags_ = (flags_ & ~mask) | (flags & mask & kArcValueFlags);
  }

 private:
  const Impl& impl_;
  const typename Impl::StateData state_;
  size_t position_ = 0;
  uint8_t flags_ = kArcValueFlags;
  mutable uint8_t known_ = 0;  // the fields of `arc_` that hold
  mutable StdArc arc_;
};

}  // namespace fst

namespace speech {

template <class Impl>
class TrieFstMatcher : public SingleArcMatcher<fst::StdArc> {
 public:
  TrieFstMatcher(const TrieFst<Impl>& fst, fst::MatchType match_type)
      : SingleArcMatcher(match_type), fst_(fst) {}

  TrieFstMatcher* Copy(bool /*safe*/ = false) const override {
    return new TrieFstMatcher(fst_, match_type_);
  }
  const TrieFst<Impl>& GetFst() const override { return fst_; }

 private:
  void EnterState(StateId s) override { state_ = fst_.impl().Describe(s); }
  bool FindArc(Label label, Arc* arc) override {
    const int64_t position = fst_.impl().FindArc(state_, label);
    if (position >= 0) fst_.impl().FillArc(state_, position, fst::kArcValueFlags, arc);
    return position >= 0;
  }

  const TrieFst<Impl> fst_;
  typename Impl::StateData state_;
};

template <class Impl>
void TrieFst<Impl>::InitArcIterator(StateId s, fst::ArcIteratorData<Arc>* data) const {
  data->base = new fst::ArcIterator<TrieFst>(*this, s);
}

template <class Impl>
fst::MatcherBase<fst::StdArc>* TrieFst<Impl>::InitMatcher(fst::MatchType match_type) const {
  return new TrieFstMatcher<Impl>(*this, match_type);
}

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_TRIE_FST_H_
