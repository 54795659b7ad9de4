/*
 * Finds the state of a language model, and the cost to get there, for a context given as pieces of
 * words. Walk() follows one arc per piece and treats a state with a back-off arc as the end of a
 * word. If a piece has no arc, the whole word is read again from the back-off state of where it
 * began.
 */
#include "inputmethod/keyboard/decoder/fst/context/subword-lm-fst-state.h"

#include <limits>

namespace keyboard {
namespace decoder {
namespace {

constexpr float kInfinity = std::numeric_limits<float>::infinity();

// No sound model backs off as often for one word.
constexpr int kMaxBackOffs = 100;

}  // namespace

std::unique_ptr<speech::NgramFstState> SubwordLmFstState::Clone() const {
  return std::unique_ptr<NgramFstState>(new SubwordLmFstState(*this));
}

int32_t SubwordLmFstState::GetState(const std::vector<int32_t>& context, bool from_unigram,
                                    float* cost) {
  const auto [state, total] = Walk(context, from_unigram ? unigram_state() : fst().Start());
  if (cost != nullptr) *cost = total;
  return state;
}

std::pair<int32_t, float> SubwordLmFstState::Walk(const std::vector<int32_t>& labels,
                                                  int32_t start_state) {
  if (!IsValid() || start_state == ::fst::kNoStateId) return {::fst::kNoStateId, kInfinity};
  int32_t state = start_state;
  float word_cost = 0;
  // Where the current word began, and the cost up to there.
  int32_t word_state = start_state;
  size_t word_begin = 0;
  float cost = 0;
  int back_offs = 0;
  for (size_t i = 0; i < labels.size();) {
    if (labels[i] == 0) {
      ++i;
      continue;
    }
    // -1 would find the back-off arc.
    const ::fst::StdArc* arc = labels[i] == ::fst::kNoLabel ? nullptr : FindArc(state, labels[i]);
    if (arc != nullptr) {
      word_cost += arc->weight.Value();
      state = arc->nextstate;
      ++i;
      if (FindBackOff(state) == nullptr) continue;
      cost += word_cost;
      word_state = state;
      word_begin = i;
      back_offs = 0;
    } else {
      // The cost of the pieces read so far is dropped. If "a" costs 1 and "b" has no arc, only the
      // back-off cost is added, and "a" is read again.
      arc = FindBackOff(word_state);
      if (arc == nullptr || ++back_offs > kMaxBackOffs) return {unigram_state(), kInfinity};
      cost += arc->weight.Value();
      state = word_state = arc->nextstate;
      i = word_begin;
    }
    word_cost = 0;
  }
  return {state, cost + word_cost};
}

}  // namespace decoder
}  // namespace keyboard
