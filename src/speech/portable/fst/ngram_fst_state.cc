/*
 * Follows word sequences through a back-off language model held as an FST. The constructor copies
 * the model, builds a matcher on it and backs off from the start state until no back-off arc is
 * left, which gives the unigram state. GetState passes labels on to NextState, and Advance below
 * it backs off until a state has an arc for the label. The lookups all move the one matcher, so an
 * arc has to be used before the next lookup.
 */
#include "speech/portable/fst/ngram_fst_state.h"

#include <limits>

#include "base/logging.h"

namespace speech {
namespace {

using Matcher = fst::MatcherBase<fst::StdArc>;

// Tells when a chain of states has closed into a circle, as only a damaged model's can: it
// remembers a state for twice as many steps each time.
class CircleDetector {
 public:
  explicit CircleDetector(int32_t start) : remembered_(start) {}
  bool Closed(int32_t state) {
    if (state == remembered_) return true;
    // In a chain A, B, C, B, the first step replaces A by B, and two steps later B comes round
    // again. Doubling the limit lets it outgrow the circle, with just one state stored.
    if (++steps_ == limit_) {
      remembered_ = state;
      steps_ = 0;
      limit_ *= 2;
    }
    return false;
  }

 private:
  int32_t remembered_;
  int64_t steps_ = 0;
  int64_t limit_ = 1;
};

std::unique_ptr<Matcher> MakeMatcher(const fst::Fst<fst::StdArc>& lm_fst, fst::MatchType type) {
  std::unique_ptr<Matcher> matcher(lm_fst.InitMatcher(type));
  if (matcher == nullptr) {
    matcher = std::make_unique<fst::SortedMatcher<fst::Fst<fst::StdArc>>>(lm_fst, type);
  }
  // Passing true makes the matcher test whether the labels are sorted, which its search by label
  // requires.
  if (matcher->Type(true) != type) {
    LOG(ERROR) << "Cannot create matcher";
    return nullptr;
  }
  return matcher;
}

}  // namespace

NgramFstState::NgramFstState(const fst::Fst<fst::StdArc>& lm_fst, bool match_output)
    : fst_(CHECK_NOTNULL(lm_fst.Copy(true))),
      matcher_(MakeMatcher(*fst_, match_output ? fst::MATCH_OUTPUT : fst::MATCH_INPUT)) {
  if (matcher_ == nullptr) return;
  int32_t state = fst_->Start();
  if (state != fst::kNoStateId) {
    CircleDetector circle(state);
    while (BackOff(&state, nullptr)) {
      if (circle.Closed(state)) {
        state = fst::kNoStateId;
        break;
      }
    }
  }
  if (state == fst::kNoStateId) LOG(ERROR) << "Unigram state not found";
  unigram_state_ = state;
}

NgramFstState::NgramFstState(const NgramFstState& other)
    : fst_(other.fst_->Copy(true)),
      matcher_(other.matcher_ == nullptr ? nullptr : other.matcher_->Copy(true)),
      unigram_state_(other.unigram_state_) {}

std::unique_ptr<NgramFstState> NgramFstState::Clone() const {
  return std::unique_ptr<NgramFstState>(new NgramFstState(*this));
}

const fst::StdArc* NgramFstState::FindArc(int32_t state, int32_t label) {
  matcher_->SetState(state);
  return matcher_->Find(label) ? &matcher_->Value() : nullptr;
}

const fst::StdArc* NgramFstState::FindBackOff(int32_t state) {
  // kNoLabel asks for real arcs with label 0 on the matched side, leaving out the implicit loop
  // that label 0 itself would match. The other side may still carry a word, hence the comparison
  // of both labels below.
  if (FindArc(state, fst::kNoLabel) == nullptr) return nullptr;
  for (; !matcher_->Done(); matcher_->Next()) {
    const fst::StdArc& arc = matcher_->Value();
    if (arc.ilabel == arc.olabel) return &arc;
  }
  return nullptr;
}

bool NgramFstState::BackOff(int32_t* state, float* cost) {
  const fst::StdArc* const arc = FindBackOff(*state);
  if (arc == nullptr) return false;
  if (cost != nullptr) *cost += arc->weight.Value();
  *state = arc->nextstate;
  return true;
}

bool NgramFstState::Advance(int32_t label, int32_t* state, float* cost) {
  CircleDetector circle(*state);
  const fst::StdArc* arc;
  while ((arc = FindArc(*state, label)) == nullptr) {
    // Back-off weights add up on the way: one back-off of 0.5 and then a word arc of 2 raise the
    // cost by 2.5.
    if (!BackOff(state, cost) || circle.Closed(*state)) return false;
  }
  if (cost != nullptr) *cost += arc->weight.Value();
  *state = arc->nextstate;
  return true;
}

int32_t NgramFstState::NextState(int32_t label, int32_t state, float* cost) {
  // `state` is a copy, so how far a failed search backed off is dropped, but its back-off weights
  // remain in `cost`.
  return Advance(label, &state, cost) ? state : unigram_state_;
}

int32_t NgramFstState::GetState(const std::vector<int32_t>& context, bool from_unigram,
                                float* cost) {
  // Comes before the validity check so that an invalid object also leaves a defined cost.
  if (cost != nullptr) *cost = 0;
  if (unigram_state_ == fst::kNoStateId) return fst::kNoStateId;
  int32_t state = from_unigram ? unigram_state_ : fst_->Start();
  for (int32_t label : context) {
    if (label == 0) continue;
    // -1 would match the back-off arc; the smallest number is no word's label.
    if (label == fst::kNoLabel) label = std::numeric_limits<int32_t>::min();
    state = NextState(label, state, cost);
  }
  return state;
}

}  // namespace speech
