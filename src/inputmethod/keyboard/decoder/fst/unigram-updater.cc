#include "inputmethod/keyboard/decoder/fst/unigram-updater.h"

#include <limits>

#include "base/logging.h"
#include "speech/portable/fst/ngram_fst_state.h"

namespace keyboard {
namespace decoder {
namespace {

namespace nlp_fst = ::fst;
using ::fst::StdArc;

StdArc Adjusted(StdArc arc, const UnigramAdjustments& adjustments) {
  const auto found = adjustments.find(arc.olabel);
  if (found != adjustments.end()) arc.weight = arc.weight.Value() + found->second;
  return arc;
}

class AdjustingArcIterator : public ::fst::ArcIteratorBase<StdArc> {
 public:
  AdjustingArcIterator(const ::fst::Fst<StdArc>& fst, int32_t state,
                       const UnigramAdjustments* adjustments)
      : arcs_(fst, state), adjustments_(adjustments) {}

  bool Done() const override { return arcs_.Done(); }
  const StdArc& Value() const override {
    if ((flags_ & ::fst::kArcWeightValue) == 0) return arcs_.Value();
    return arc_ = Adjusted(arcs_.Value(), *adjustments_);
  }
  void Next() override { arcs_.Next(); }
  size_t Position() const override { return arcs_.Position(); }
  void Reset() override { arcs_.Reset(); }
  void Seek(size_t position) override { arcs_.Seek(position); }
  uint8_t Flags() const override { return flags_; }
  void SetFlags(uint8_t flags, uint8_t mask) override {
    flags_ = (flags_ & ~mask) | (flags & mask);
    // The weight depends on the output label.
    const bool needs_label = (flags_ & ::fst::kArcWeightValue) != 0;
    arcs_.SetFlags(flags_ | (needs_label ? ::fst::kArcOLabelValue : 0),
                   mask | ::fst::kArcOLabelValue);
  }

 private:
  ::fst::ArcIterator<::fst::Fst<StdArc>> arcs_;
  const UnigramAdjustments* const adjustments_;
  uint8_t flags_ = ::fst::kArcValueFlags;
  mutable StdArc arc_;
};

}  // namespace

TweakUnigramFst* TweakUnigramFst::Copy(bool safe) const {
  return new TweakUnigramFst(std::unique_ptr<const ::fst::Fst<Arc>>(wrapped().Copy(safe)),
                             unigram_state_, adjustments_);
}

void TweakUnigramFst::InitArcIterator(StateId s, ::fst::ArcIteratorData<Arc>* data) const {
  if (s == unigram_state_) {
    data->base = new AdjustingArcIterator(wrapped(), s, adjustments_);
  } else {
    wrapped().InitArcIterator(s, data);
  }
}

::fst::MatcherBase<StdArc>* TweakUnigramFst::InitMatcher(::fst::MatchType match_type) const {
  return new TweakUnigramFstMatcher(*this, match_type);
}

TweakUnigramFstMatcher::TweakUnigramFstMatcher(const TweakUnigramFst& fst,
                                               ::fst::MatchType match_type)
    : fst_(fst.Copy()), matcher_(fst_->wrapped(), match_type) {}

TweakUnigramFstMatcher::TweakUnigramFstMatcher(const TweakUnigramFstMatcher& other, bool safe)
    : fst_(other.fst_->Copy(safe)), matcher_(other.matcher_, safe) {}

void TweakUnigramFstMatcher::SetState(StateId s) {
  at_unigram_state_ = s == fst_->unigram_state_;
  matcher_.SetState(s);
}

const StdArc& TweakUnigramFstMatcher::Value() const {
  if (!at_unigram_state_) return matcher_.Value();
  return arc_ = Adjusted(matcher_.Value(), *fst_->adjustments_);
}

UnigramUpdater::UnigramUpdater(const ::fst::Fst<StdArc>& lm, float fixed_adjustment,
                               float threshold, int32_t max_count)
    : fixed_adjustment_(fixed_adjustment),
      threshold_(threshold),
      max_count_(max_count),
      lm_(lm.Copy(/*safe=*/true)),
      unigram_state_(speech::NgramFstState(*lm_, /*match_output=*/false).unigram_state()),
      fst_(std::unique_ptr<const ::fst::Fst<StdArc>>(lm_->Copy()), unigram_state_, &adjustments_),
      matcher_(lm_.get(), ::fst::MATCH_INPUT) {
  CHECK(unigram_state_ != nlp_fst::kNoStateId);
  matcher_.SetState(unigram_state_);
}

float UnigramUpdater::UnigramCost(int32_t label) {
  return label > 0 && matcher_.Find(label) ? matcher_.Value().weight.Value()
                                           : std::numeric_limits<float>::infinity();
}

bool UnigramUpdater::Add(int32_t label) {
  if (max_count_ <= 0 || adjustments_.contains(label)) return false;
  const float cost = UnigramCost(label);
  if (!(cost >= threshold_) || cost == std::numeric_limits<float>::infinity()) return false;
  if (static_cast<int32_t>(words_.size()) >= max_count_) {
    const auto costliest = std::prev(words_.end());
    if (costliest->first <= cost) return false;
    adjustments_.erase(costliest->second);
    words_.erase(costliest);
  }
  adjustments_[label] = fixed_adjustment_ != 0 ? fixed_adjustment_ : threshold_ - cost;
  words_.emplace(cost, label);
  return true;
}

bool UnigramUpdater::Remove(int32_t label) {
  if (adjustments_.erase(label) == 0) return false;
  words_.erase({UnigramCost(label), label});
  return true;
}

}  // namespace decoder
}  // namespace keyboard
