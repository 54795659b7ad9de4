#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_UNIGRAM_UPDATER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_UNIGRAM_UPDATER_H_

#include <fst/fst.h>
#include <fst/matcher.h>

#include <cstdint>
#include <memory>
#include <set>
#include <utility>

#include "absl/container/flat_hash_map.h"
#include "speech/portable/fst/forwarding_fst.h"

namespace keyboard {
namespace decoder {

// What is added to the cost of a word, by label.
using UnigramAdjustments = absl::flat_hash_map<int32_t, float>;

// A language model in which some words cost more or less where no history is known: on the arcs of
// its unigram state.
class TweakUnigramFst : public speech::ForwardingFst<::fst::Fst<::fst::StdArc>> {
 public:
  // The adjustments are shared with all copies and must outlive them. They may change while nothing
  // reads arcs.
  TweakUnigramFst(std::unique_ptr<const ::fst::Fst<::fst::StdArc>> fst, int32_t unigram_state,
                  const UnigramAdjustments* adjustments)
      : ForwardingFst(std::move(fst)), unigram_state_(unigram_state), adjustments_(adjustments) {}

  TweakUnigramFst* Copy(bool safe = false) const override;
  void InitArcIterator(StateId s, ::fst::ArcIteratorData<Arc>* data) const override;
  ::fst::MatcherBase<Arc>* InitMatcher(::fst::MatchType match_type) const override;

 private:
  friend class TweakUnigramFstMatcher;

  const int32_t unigram_state_;
  const UnigramAdjustments* const adjustments_;
};

// Matches one side of an adjusted model.
class TweakUnigramFstMatcher : public ::fst::MatcherBase<::fst::StdArc> {
 public:
  TweakUnigramFstMatcher(const TweakUnigramFst& fst, ::fst::MatchType match_type);

  TweakUnigramFstMatcher* Copy(bool safe = false) const override {
    return new TweakUnigramFstMatcher(*this, safe);
  }
  ::fst::MatchType Type(bool test) const override { return matcher_.Type(test); }
  void SetState(StateId s) override;
  bool Find(Label label) override { return matcher_.Find(label); }
  bool Done() const override { return matcher_.Done(); }
  const Arc& Value() const override;
  void Next() override { matcher_.Next(); }
  const TweakUnigramFst& GetFst() const override { return *fst_; }
  uint64_t Properties(uint64_t properties) const override {
    return matcher_.Properties(properties);
  }
  uint32_t Flags() const override { return matcher_.Flags(); }
  Weight Final(StateId s) const override { return matcher_.Final(s); }
  ssize_t Priority(StateId s) override { return matcher_.Priority(s); }

 private:
  TweakUnigramFstMatcher(const TweakUnigramFstMatcher& other, bool safe);

  const std::unique_ptr<const TweakUnigramFst> fst_;
  ::fst::Matcher<::fst::Fst<Arc>> matcher_;  // of the model without adjustments
  bool at_unigram_state_ = false;
  mutable Arc arc_;
};

// Makes rare words cheaper at run time, the most frequent of those that ask for it: up to a number
// of words, the costliest one has to go for a cheaper one.
class UnigramUpdater {
 public:
  // Words from the cost `threshold` up are adjusted by `fixed_adjustment`, or down to the threshold
  // when that is 0. The language model needs a unigram state.
  UnigramUpdater(const ::fst::Fst<::fst::StdArc>& lm, float fixed_adjustment, float threshold,
                 int32_t max_count);

  // True when the word is adjusted now and was not before.
  bool Add(int32_t label);
  // True when the word was adjusted.
  bool Remove(int32_t label);

  // The language model with the adjustments; must not outlive the updater.
  const TweakUnigramFst& fst() const { return fst_; }

 private:
  float UnigramCost(int32_t label);

  const float fixed_adjustment_;
  const float threshold_;
  const int32_t max_count_;
  UnigramAdjustments adjustments_;
  std::set<std::pair<float, int32_t>> words_;  // the adjusted ones, by their cost before
  const std::unique_ptr<const ::fst::Fst<::fst::StdArc>> lm_;
  const int32_t unigram_state_;
  const TweakUnigramFst fst_;
  ::fst::Matcher<::fst::Fst<::fst::StdArc>> matcher_;  // without adjustments, at the unigram state
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_UNIGRAM_UPDATER_H_
