#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_H_

#include <fst/expanded-fst.h>
#include <fst/matcher.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/types/span.h"

namespace fst {

// The states of a CompositeLmFst: those of each component follow one another, the main model's
// first.
class CompositeLmFstImpl : public internal::FstImpl<StdArc> {
 public:
  using Arc = StdArc;

  CompositeLmFstImpl(const Fst<StdArc>& main_lm,
                     const std::vector<const ExpandedFst<StdArc>*>& additional_lms);
  CompositeLmFstImpl(const CompositeLmFstImpl& other);

  StateId Start() const { return main_lm_->Start(); }
  Weight Final(StateId s) const;
  size_t NumArcs(StateId s) const;
  size_t NumInputEpsilons(StateId s) const;
  size_t NumOutputEpsilons(StateId s) const;
  StateId NumStates() const;
  void InitStateIterator(StateIteratorData<StdArc>* data) const;

  int NumComponents() const { return components_.size(); }
  const ExpandedFst<StdArc>& component(int i) const { return *components_[i]; }
  int ComponentOf(StateId s) const;
  StateId Offset(int component) const { return component == 0 ? 0 : ends_[component - 1]; }
  StateId unigram_state() const { return unigram_state_; }
  int NumEntryArcs() const { return entry_arcs_.size(); }

  // The arcs of a state that no component has; they come first.
  absl::Span<const StdArc> ExtraArcs(StateId s, int component) const;

 private:
  std::unique_ptr<const ExpandedFst<StdArc>> main_lm_;
  std::vector<const ExpandedFst<StdArc>*> components_;
  std::vector<StateId> ends_;  // of each component's states, as counted at construction
  std::vector<StdArc> entry_arcs_;
  StateId unigram_state_;
  StdArc return_arc_;
};

// One main n-gram model and any number of additional ones, read as a single model without copying
// their arcs. The unigram state of the main model has an arc without label to state 0 of every
// additional model, and state 1 of each of those has one back: its words may follow any history.
//
// The additional models must outlive it; the last one may still grow.
class CompositeLmFst : public ImplToExpandedFst<CompositeLmFstImpl, ExpandedFst<StdArc>> {
 public:
  // `main_lm` must be an ExpandedFst.
  CompositeLmFst(const Fst<StdArc>& main_lm,
                 const std::vector<const ExpandedFst<StdArc>*>& additional_lms);
  CompositeLmFst(const CompositeLmFst& other, bool safe = false) : ImplToExpandedFst(other, safe) {}
  CompositeLmFst& operator=(const CompositeLmFst&) = delete;

  CompositeLmFst* Copy(bool safe = false) const override { return new CompositeLmFst(*this, safe); }
  void InitStateIterator(StateIteratorData<StdArc>* data) const override {
    GetImpl()->InitStateIterator(data);
  }
  void InitArcIterator(StateId s, ArcIteratorData<StdArc>* data) const override;
  MatcherBase<StdArc>* InitMatcher(MatchType match_type) const override;

  // Component 0 is the main model.
  int NumComponents() const { return GetImpl()->NumComponents(); }
  const ExpandedFst<StdArc>& component(int i) const { return GetImpl()->component(i); }
  const ExpandedFst<StdArc>& main_lm() const { return component(0); }
  int ComponentOf(StateId s) const { return GetImpl()->ComponentOf(s); }
  // The state that state 0 of a component is here.
  StateId Offset(int component) const { return GetImpl()->Offset(component); }

  // The component that is this additional model; -1 for any other FST and null.
  int FindAdditional(const ExpandedFst<StdArc>* fst) const;

  StateId unigram_state() const { return GetImpl()->unigram_state(); }  // -1: none
  // How many arcs stand before the main model's own ones at the unigram state.
  int NumEntryArcs() const { return GetImpl()->NumEntryArcs(); }

 private:
  friend class CompositeLmFstMatcher;
  friend class ArcIterator<CompositeLmFst>;
};

// Matches one side of a composite model, each component with a matcher of its own.
class CompositeLmFstMatcher : public MatcherBase<StdArc> {
 public:
  CompositeLmFstMatcher(const CompositeLmFst& fst, MatchType match_type);

  CompositeLmFstMatcher* Copy(bool safe = false) const override {
    return new CompositeLmFstMatcher(*this, safe);
  }
  MatchType Type(bool test) const override { return current_->Type(test); }
  void SetState(StateId s) override;
  bool Find(Label label) override;
  bool Done() const override { return extra_pos_ >= extra_arcs_.size() && current_->Done(); }
  const StdArc& Value() const override;
  void Next() override;
  const CompositeLmFst& GetFst() const override { return *fst_; }
  uint64 Properties(uint64 properties) const override { return current_->Properties(properties); }

  // Makes the changes of the additional models since the last time visible.
  void RebuildComponentMatchers();

 private:
  using ComponentMatcher = Matcher<Fst<StdArc>>;

  CompositeLmFstMatcher(const CompositeLmFstMatcher& other, bool safe);
  void RebuildMatcher(int component);

  const std::unique_ptr<const CompositeLmFst> fst_;
  const MatchType match_type_;
  StateId state_ = kNoStateId;
  std::vector<std::unique_ptr<ComponentMatcher>> matchers_;
  ComponentMatcher* current_;  // of the component that holds the state
  absl::Span<const StdArc> extra_arcs_;
  size_t extra_pos_ = 0;
  StateId offset_ = 0;
  mutable StdArc arc_;
};

// Iterates over the extra arcs of a state, then over those of its component.
template <>
class ArcIterator<CompositeLmFst> : public ArcIteratorBase<StdArc> {
 public:
  using Arc = StdArc;
  using StateId = StdArc::StateId;

  ArcIterator(const CompositeLmFst& fst, StateId s);

  bool Done() const final { return position_ >= extra_arcs_.size() && arcs_.Done(); }
  const StdArc& Value() const final;
  void Next() final;
  size_t Position() const final { return position_; }
  void Reset() final { Seek(0); }
  void Seek(size_t position) final;
  uint8 Flags() const final { return arcs_.Flags(); }
  void SetFlags(uint8 flags, uint8 mask) final { arcs_.SetFlags(flags, mask); }

 private:
  ArcIterator(const CompositeLmFstImpl& impl, StateId s, int component);

  const absl::Span<const StdArc> extra_arcs_;
  const StateId offset_;
  size_t position_ = 0;
  ArcIterator<Fst<StdArc>> arcs_;
  mutable StdArc arc_;
};

}  // namespace fst

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_H_
