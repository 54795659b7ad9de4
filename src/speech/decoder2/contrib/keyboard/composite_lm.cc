#include "speech/decoder2/contrib/keyboard/composite_lm.h"

#include "base/logging.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace fst {
namespace {

// What every composite is, and what it is when all its components are.
constexpr uint64 kOwnProperties =
    kExpanded | kEpsilons | kIEpsilons | kOEpsilons | kCyclic | kNotTopSorted;
constexpr uint64 kSharedProperties =
    kAcceptor | kILabelSorted | kOLabelSorted | kWeighted | kAccessible | kCoAccessible;

// An additional model is entered at its state 0 and left from its state 1.
constexpr int kExitState = 1;

StdArc Epsilon(int nextstate) { return StdArc(0, 0, StdArc::Weight::One(), nextstate); }

const ExpandedFst<StdArc>* CopyExpanded(const Fst<StdArc>& fst) {
  CHECK(fst.Properties(kExpanded, false)) << "main LM of type " << fst.Type();
  return static_cast<const ExpandedFst<StdArc>*>(fst.Copy(true));
}

}  // namespace

CompositeLmFstImpl::CompositeLmFstImpl(
    const Fst<StdArc>& main_lm, const std::vector<const ExpandedFst<StdArc>*>& additional_lms)
    : main_lm_(CopyExpanded(main_lm)),
      components_{main_lm_.get()},
      unigram_state_(speech::NgramFstState(main_lm, true).GetState({}, true)),
      return_arc_(Epsilon(unigram_state_)) {
  components_.insert(components_.end(), additional_lms.begin(), additional_lms.end());
  uint64 shared = kSharedProperties;
  StateId end = 0;
  for (const ExpandedFst<StdArc>* fst : components_) {
    CHECK(fst != nullptr);
    const StateId num_states = fst->NumStates();
    if (fst != main_lm_.get() && num_states > 0) entry_arcs_.push_back(Epsilon(end));
    end += num_states;
    ends_.push_back(end);
    shared &= fst->Properties(kSharedProperties, false);
    if (fst->Properties(kError, false)) SetProperties(kError, kError);
  }
  SetType("composite_lm");
  SetProperties(kOwnProperties | shared);
}

CompositeLmFstImpl::CompositeLmFstImpl(const CompositeLmFstImpl& other)
    : FstImpl(other),
      main_lm_(CopyExpanded(*other.main_lm_)),
      components_(other.components_),
      ends_(other.ends_),
      entry_arcs_(other.entry_arcs_),
      unigram_state_(other.unigram_state_),
      return_arc_(other.return_arc_) {
  components_[0] = main_lm_.get();
}

int CompositeLmFstImpl::ComponentOf(StateId s) const {
  const int last = components_.size() - 1;  // owns all that follow
  int i = 0;
  while (i < last && ends_[i] <= s) ++i;
  return i;
}

absl::Span<const StdArc> CompositeLmFstImpl::ExtraArcs(StateId s, int component) const {
  if (unigram_state_ == kNoStateId) return {};
  if (s == unigram_state_) return entry_arcs_;
  if (component > 0 && s - Offset(component) == kExitState) return {&return_arc_, 1};
  return {};
}

StdArc::Weight CompositeLmFstImpl::Final(StateId s) const {
  const int i = ComponentOf(s);
  return components_[i]->Final(s - Offset(i));
}

size_t CompositeLmFstImpl::NumArcs(StateId s) const {
  const int i = ComponentOf(s);
  return components_[i]->NumArcs(s - Offset(i)) + ExtraArcs(s, i).size();
}

size_t CompositeLmFstImpl::NumInputEpsilons(StateId s) const {
  const int i = ComponentOf(s);
  return components_[i]->NumInputEpsilons(s - Offset(i)) + ExtraArcs(s, i).size();
}

size_t CompositeLmFstImpl::NumOutputEpsilons(StateId s) const {
  const int i = ComponentOf(s);
  return components_[i]->NumOutputEpsilons(s - Offset(i)) + ExtraArcs(s, i).size();
}

StdArc::StateId CompositeLmFstImpl::NumStates() const {
  const int last = components_.size() - 1;
  return last == 0 ? ends_[0] : Offset(last) + components_[last]->NumStates();
}

void CompositeLmFstImpl::InitStateIterator(StateIteratorData<StdArc>* data) const {
  data->base = nullptr;
  data->nstates = NumStates();
}

CompositeLmFst::CompositeLmFst(const Fst<StdArc>& main_lm,
                               const std::vector<const ExpandedFst<StdArc>*>& additional_lms)
    : ImplToExpandedFst(std::make_shared<CompositeLmFstImpl>(main_lm, additional_lms)) {}

void CompositeLmFst::InitArcIterator(StateId s, ArcIteratorData<StdArc>* data) const {
  const int i = ComponentOf(s);
  if (i == 0 && GetImpl()->ExtraArcs(s, i).empty()) {
    main_lm().InitArcIterator(s, data);
  } else {
    data->base = new ArcIterator<CompositeLmFst>(*this, s);
  }
}

int CompositeLmFst::FindAdditional(const ExpandedFst<StdArc>* fst) const {
  for (int i = 1; i < NumComponents(); ++i) {
    if (&component(i) == fst) return i;
  }
  return -1;
}

MatcherBase<StdArc>* CompositeLmFst::InitMatcher(MatchType match_type) const {
  return new CompositeLmFstMatcher(*this, match_type);
}

CompositeLmFstMatcher::CompositeLmFstMatcher(const CompositeLmFst& fst, MatchType match_type)
    : fst_(fst.Copy()), match_type_(match_type) {
  for (int i = 0; i < fst_->NumComponents(); ++i) {
    matchers_.push_back(std::make_unique<ComponentMatcher>(fst_->component(i), match_type));
  }
  current_ = matchers_[0].get();
}

CompositeLmFstMatcher::CompositeLmFstMatcher(const CompositeLmFstMatcher& other, bool safe)
    : fst_(other.fst_->Copy(safe)), match_type_(other.match_type_) {
  for (const auto& matcher : other.matchers_) matchers_.emplace_back(matcher->Copy(safe));
  current_ = matchers_[0].get();
}

void CompositeLmFstMatcher::RebuildMatcher(int component) {
  matchers_[component] =
      std::make_unique<ComponentMatcher>(fst_->component(component), match_type_);
}

void CompositeLmFstMatcher::RebuildComponentMatchers() {
  for (int i = 1; i < fst_->NumComponents(); ++i) RebuildMatcher(i);
  state_ = kNoStateId;
  current_ = matchers_[0].get();
}

void CompositeLmFstMatcher::SetState(StateId s) {
  if (s == state_) return;
  state_ = s;
  const int i = fst_->ComponentOf(s);
  offset_ = fst_->Offset(i);
  // An arc may have led to a state that its component has only had for a while.
  if (i > 0 && s - offset_ >= CountStates(matchers_[i]->GetFst())) RebuildMatcher(i);
  current_ = matchers_[i].get();
  current_->SetState(s - offset_);
  extra_arcs_ = fst_->GetImpl()->ExtraArcs(s, i);
  extra_pos_ = extra_arcs_.size();
}

bool CompositeLmFstMatcher::Find(Label label) {
  const bool wants_extra = label == kNoLabel && !extra_arcs_.empty();
  extra_pos_ = wants_extra ? 0 : extra_arcs_.size();
  return current_->Find(label) || wants_extra;
}

const StdArc& CompositeLmFstMatcher::Value() const {
  if (extra_pos_ < extra_arcs_.size()) return extra_arcs_[extra_pos_];
  if (offset_ == 0) return current_->Value();
  arc_ = current_->Value();
  arc_.nextstate += offset_;
  return arc_;
}

void CompositeLmFstMatcher::Next() {
  if (extra_pos_ < extra_arcs_.size()) {
    ++extra_pos_;
  } else {
    current_->Next();
  }
}

ArcIterator<CompositeLmFst>::ArcIterator(const CompositeLmFst& fst, StateId s)
    : ArcIterator(*fst.GetImpl(), s, fst.ComponentOf(s)) {}

ArcIterator<CompositeLmFst>::ArcIterator(const CompositeLmFstImpl& impl, StateId s, int component)
    : extra_arcs_(impl.ExtraArcs(s, component)),
      offset_(impl.Offset(component)),
      arcs_(impl.component(component), s - offset_) {}

const StdArc& ArcIterator<CompositeLmFst>::Value() const {
  if (position_ < extra_arcs_.size()) return extra_arcs_[position_];
  if (offset_ == 0) return arcs_.Value();
  arc_ = arcs_.Value();
  arc_.nextstate += offset_;
  return arc_;
}

void ArcIterator<CompositeLmFst>::Next() {
  if (position_ >= extra_arcs_.size()) arcs_.Next();
  ++position_;
}

void ArcIterator<CompositeLmFst>::Seek(size_t position) {
  position_ = position;
  arcs_.Seek(position > extra_arcs_.size() ? position - extra_arcs_.size() : 0);
}

}  // namespace fst
