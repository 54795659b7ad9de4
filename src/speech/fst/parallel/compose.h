#ifndef SPEECH_FST_PARALLEL_COMPOSE_H_
#define SPEECH_FST_PARALLEL_COMPOSE_H_

#include <fst/fst.h>
#include <fst/matcher.h>

#include <algorithm>
#include <cstdint>
#include <utility>
#include <vector>

#include "base/logging.h"

namespace fst {

// Expands single states of the composition of two FSTs, as ComposeFst does, but keeps none of them.
// The state table numbers them.
template <typename Filter, typename StateTable>
class ComposeExpander {
 public:
  using Arc = typename Filter::Arc;
  using Weight = typename Arc::Weight;
  using Matcher1 = typename Filter::Matcher1;
  using Matcher2 = typename Filter::Matcher2;
  using FilterState = typename Filter::FilterState;
  using StateTuple = typename StateTable::StateTuple;

  // Takes the matchers over; both FSTs must outlive it.
  template <typename M1, typename M2>
  ComposeExpander(const Fst<Arc>& fst1, const Fst<Arc>& fst2, M1* matcher1, M2* matcher2,
                  int32_t table_init_size)
      : state_table_(table_init_size),
        filter_(fst1, fst2, matcher1, matcher2),
        matcher1_(filter_.GetMatcher1()),
        matcher2_(filter_.GetMatcher2()),
        fst1_(matcher1_->GetFst()),
        fst2_(matcher2_->GetFst()),
        match_type_(FindMatchType()) {
    if (fst1_.Start() == kNoStateId || fst2_.Start() == kNoStateId) return;
    start_ = state_table_.FindState(StateTuple(fst1_.Start(), fst2_.Start(), filter_.Start()));
  }

  int32_t Start() const { return start_; }
  // MATCH_NONE: nothing can be expanded.
  MatchType match_type() const { return match_type_; }
  StateTable& state_table() { return state_table_; }
  const StateTable& state_table() const { return state_table_; }

  // Replaces `arcs` by the arcs of a state and returns its final weight.
  Weight Expand(int32_t state, std::vector<Arc>* arcs) {
    const StateTuple tuple = state_table_.Tuple(state);
    const int32_t s1 = tuple.StateId1(), s2 = tuple.StateId2();
    arcs->clear();
    filter_.SetState(s1, s2, tuple.GetFilterState());
    const Weight final_weight = FinalWeight(s1, s2);
    if (MatchesOnSecond(s1, s2)) {
      ExpandArcs<true>(matcher2_, s2, fst1_, s1, arcs);
    } else {
      ExpandArcs<false>(matcher1_, s1, fst2_, s2, arcs);
    }
    return final_weight;
  }

 private:
  // Prefers what is cheap to find out.
  MatchType FindMatchType() {
    const bool first = matcher1_->Type(false) == MATCH_OUTPUT;
    const bool second = matcher2_->Type(false) == MATCH_INPUT;
    if (first && second) return MATCH_BOTH;
    if (first) return MATCH_OUTPUT;
    if (second) return MATCH_INPUT;
    if (matcher1_->Type(true) == MATCH_OUTPUT) return MATCH_OUTPUT;
    if (matcher2_->Type(true) == MATCH_INPUT) return MATCH_INPUT;
    LOG(ERROR) << "ComposeFst: 1st argument cannot match on output labels and 2nd argument cannot "
                  "match on input labels (sort?).";
    return MATCH_NONE;
  }

  bool MatchesOnSecond(int32_t s1, int32_t s2) {
    if (match_type_ != MATCH_BOTH) return match_type_ == MATCH_INPUT;
    const auto priority1 = matcher1_->Priority(s1);
    if (priority1 == kRequirePriority) return false;
    const auto priority2 = matcher2_->Priority(s2);
    return priority2 == kRequirePriority || priority1 <= priority2;
  }

  Weight FinalWeight(int32_t s1, int32_t s2) const {
    Weight final1 = matcher1_->Final(s1);
    if (final1 == Weight::Zero()) return final1;
    Weight final2 = matcher2_->Final(s2);
    if (final2 == Weight::Zero()) return final2;
    filter_.FilterFinal(&final1, &final2);
    return Times(final1, final2);
  }

  // Looks the arcs of `state` up at the state `matched` of the matcher's FST, which is the second
  // one or else the first.
  template <bool match_second, typename Matcher>
  void ExpandArcs(Matcher* matcher, int32_t matched, const Fst<Arc>& fst, int32_t state,
                  std::vector<Arc>* arcs) {
    matcher->SetState(matched);
    // Staying here while the other one takes an arc without label.
    MatchArc<match_second>(
        matcher,
        Arc(match_second ? 0 : kNoLabel, match_second ? kNoLabel : 0, Weight::One(), state), arcs);
    for (ArcIterator<Fst<Arc>> it(fst, state); !it.Done(); it.Next()) {
      MatchArc<match_second>(matcher, it.Value(), arcs);
    }
  }

  template <bool match_second, typename Matcher>
  void MatchArc(Matcher* matcher, const Arc& arc, std::vector<Arc>* arcs) {
    if (!matcher->Find(match_second ? arc.olabel : arc.ilabel)) return;
    for (; !matcher->Done(); matcher->Next()) {
      Arc arc1 = arc, arc2 = matcher->Value();
      if (!match_second) std::swap(arc1, arc2);
      const FilterState filter_state = filter_.FilterArc(&arc1, &arc2);
      if (filter_state == FilterState::NoState()) continue;
      const int32_t next =
          state_table_.FindState(StateTuple(arc1.nextstate, arc2.nextstate, filter_state));
      arcs->emplace_back(arc1.ilabel, arc2.olabel, Times(arc1.weight, arc2.weight), next);
    }
  }

  StateTable state_table_;
  Filter filter_;
  Matcher1* const matcher1_;
  Matcher2* const matcher2_;
  const Fst<Arc>& fst1_;
  const Fst<Arc>& fst2_;
  const MatchType match_type_;
  int32_t start_ = kNoStateId;
};

// The states of an ExpanderFst: the cache store has those expanded so far.
template <typename Expander, typename CacheStore>
class ExpanderFstImpl : public internal::FstImpl<typename Expander::Arc> {
 public:
  using Arc = typename Expander::Arc;
  using Weight = typename Arc::Weight;

  template <typename... Args>
  explicit ExpanderFstImpl(Args&&... args) : expander_(std::forward<Args>(args)...) {
    this->SetType("expander");
  }

  int32_t Start() const { return expander_.Start(); }
  Weight Final(int32_t s) { return GetState(s)->final_weight; }
  size_t NumArcs(int32_t s) { return GetState(s)->num_arcs; }
  size_t NumInputEpsilons(int32_t s) { return CountEpsilons(s, &Arc::ilabel); }
  size_t NumOutputEpsilons(int32_t s) { return CountEpsilons(s, &Arc::olabel); }

  void InitArcIterator(int32_t s, ArcIteratorData<Arc>* data) {
    const auto* state = GetState(s);
    data->base = nullptr;
    data->arcs = state->arcs.get();
    data->narcs = state->num_arcs;
    data->ref_count = nullptr;
  }

  const auto* GetState(int32_t s) {
    const auto* found = cache_.Find(s);
    if (found != nullptr) return found;
    const Weight final_weight = expander_.Expand(s, &arcs_);
    return cache_.Insert(s, arcs_, final_weight);
  }

  Expander& expander() { return expander_; }
  CacheStore& cache() { return cache_; }

 private:
  size_t CountEpsilons(int32_t s, typename Arc::Label Arc::*label) {
    const auto* state = GetState(s);
    return std::count_if(state->arcs.get(), state->arcs.get() + state->num_arcs,
                         [label](const Arc& arc) { return arc.*label == 0; });
  }

  Expander expander_;
  CacheStore cache_;
  std::vector<Arc> arcs_;  // of the state being expanded
};

// An FST whose states an expander makes when they are first looked at. Arc iterators hand out the
// cached arcs themselves: they are valid until the cache is trimmed. Copies share everything.
template <typename Expander, typename CacheStore>
class ExpanderFst : public ImplToFst<ExpanderFstImpl<Expander, CacheStore>> {
 public:
  using Impl = ExpanderFstImpl<Expander, CacheStore>;
  using Arc = typename Expander::Arc;

  explicit ExpanderFst(std::shared_ptr<Impl> impl) : ImplToFst<Impl>(std::move(impl)) {}
  ExpanderFst(const ExpanderFst& other, bool /*safe*/ = false) : ImplToFst<Impl>(other) {}

  ExpanderFst* Copy(bool safe = false) const override { return new ExpanderFst(*this, safe); }
  void InitArcIterator(int32_t s, ArcIteratorData<Arc>* data) const override {
    this->GetMutableImpl()->InitArcIterator(s, data);
  }
  void InitStateIterator(StateIteratorData<Arc>* data) const override {
    data->base = new ExpanderStateIterator(this->GetMutableImpl());
  }

  Expander& expander() const { return this->GetMutableImpl()->expander(); }
  CacheStore& cache() const { return this->GetMutableImpl()->cache(); }

 private:
  // Expands each state it passes, which may add further ones behind.
  class ExpanderStateIterator : public StateIteratorBase<Arc> {
   public:
    explicit ExpanderStateIterator(Impl* impl) : impl_(impl) {}
    bool Done() const final { return state_ >= impl_->expander().state_table().Size(); }
    int32_t Value() const final { return state_; }
    void Next() final {
      if (state_ == num_expanded_) {
        impl_->GetState(state_);
        ++num_expanded_;
      }
      ++state_;
    }
    void Reset() final { state_ = 0; }

   private:
    Impl* const impl_;
    int32_t state_ = 0;
    int32_t num_expanded_ = 0;
  };
};

}  // namespace fst

#endif  // SPEECH_FST_PARALLEL_COMPOSE_H_
