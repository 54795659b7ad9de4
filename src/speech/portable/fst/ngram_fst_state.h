#ifndef SPEECH_PORTABLE_FST_NGRAM_FST_STATE_H_
#define SPEECH_PORTABLE_FST_NGRAM_FST_STATE_H_

#include <fst/fst.h>
#include <fst/matcher.h>

#include <cstdint>
#include <memory>
#include <vector>

namespace speech {

// Finds the state of a back-off n-gram model that a sequence of words leads to.
//
// A back-off arc is one without labels whose weight is the cost of backing off. The unigram state
// is where they end, starting from the model's start state.
//
// Looking up moves a matcher: one object serves one thread, and Clone makes one for another.
class NgramFstState {
 public:
  // Matches on the output labels of the model, or else on its input labels.
  NgramFstState(const fst::Fst<fst::StdArc>& lm_fst, bool match_output);
  virtual ~NgramFstState() = default;
  NgramFstState& operator=(const NgramFstState&) = delete;

  virtual std::unique_ptr<NgramFstState> Clone() const;

  // False when the model cannot be matched or has no unigram state.
  virtual bool IsValid() const { return unigram_state_ != fst::kNoStateId; }

  // Walks the words, oldest first, from the unigram state or else from the start state; -1 when not
  // valid. Words unknown to the model (-1 among them) lead to the unigram state, label 0 nowhere.
  // `cost`, unless null, receives the sum of the weights on the way.
  virtual int32_t GetState(const std::vector<int32_t>& context, bool from_unigram,
                           float* cost = nullptr);

  // One step of the walk; its weights are added to `cost`.
  int32_t NextState(int32_t label, int32_t state, float* cost = nullptr);
  // Steps on by a word in place. False when the model does not know it: `state` and `cost` then
  // tell how far it backed off.
  bool Advance(int32_t label, int32_t* state, float* cost = nullptr);

  // Require a valid object. The arc is null when the state has none, and lasts until the next call.
  const fst::StdArc* FindArc(int32_t state, int32_t label);
  const fst::StdArc* FindBackOff(int32_t state);

  int32_t unigram_state() const { return unigram_state_; }
  const fst::Fst<fst::StdArc>& fst() const { return *fst_; }

 protected:
  NgramFstState(const NgramFstState& other);

 private:
  // False when the state has no back-off arc.
  bool BackOff(int32_t* state, float* cost);

  const std::unique_ptr<const fst::Fst<fst::StdArc>> fst_;
  std::unique_ptr<fst::MatcherBase<fst::StdArc>> matcher_;
  int32_t unigram_state_ = fst::kNoStateId;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_NGRAM_FST_STATE_H_
