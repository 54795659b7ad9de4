/*
 * Walks NgramFstState over small models and checks which state a list of words leads to and what
 * the way there costs. The first test uses a bigram model built from counts and runs once for each
 * value of the flag output. The second uses tiny FSTs made by hand that cannot be walked properly.
 */
#include "speech/portable/fst/ngram_fst_state.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <numeric>
#include <vector>

#include "testing/word-counts.h"

namespace speech {
namespace {

TEST(NgramFstStateTest, WalksWordsAndBacksOff) {
  const auto& words = fixtures::SmallWordCounts();
  std::vector<int32_t> labels(words.size());
  // Words are numbered from 1, since label 0 marks the back-off arcs.
  std::iota(labels.begin(), labels.end(), 1);
  const auto lm = fixtures::BuildBigramModel(words, fixtures::SmallPairCounts(), labels);
  constexpr int32_t the = 1, good = 5, night = 12;
  for (bool output : {false, true}) {
    NgramFstState state(lm, output);
    ASSERT_TRUE(state.IsValid());
    const int32_t after_good = state.GetState({good}, true);
    EXPECT_GT(after_good, 1);

    // The walk begins in state 0 with from_unigram, else in the start state 1. Label 0 in a
    // context is passed over. The unknown 9999 costs only the back-off of 2.869 to state 0, where
    // good then costs 2.773 instead of the 0.992 from state 1.
    const struct {
      std::vector<int32_t> context;
      bool from_unigram;
      int32_t state;
      float cost;
    } kCases[] = {
        {{}, true, 0, 0},
        {{}, false, 1, 0},
        {{0, good, 0}, false, after_good, 0.992f},
        {{good, night}, false, 0, 0.992f + 0.981f},
        {{the}, false, 0, 4.255f},
        {{-1}, true, 0, 0},
        {{-1}, false, 0, 2.869f},  // the back-off of the start state alone
        {{9999, good}, false, after_good, 2.869f + 2.773f},
    };
    for (const auto& c : kCases) {
      // No case expects a negative cost, so a cost that is never written fails the check.
      float cost = -1;
      EXPECT_EQ(state.GetState(c.context, c.from_unigram, &cost), c.state);
      EXPECT_NEAR(cost, c.cost, 0.002);
      EXPECT_EQ(state.Clone()->GetState(c.context, c.from_unigram), c.state);
    }
  }
}

TEST(NgramFstStateTest, RefusesUnfitModels) {
  fst::StdVectorFst lm;
  EXPECT_FALSE(NgramFstState(lm, false).IsValid());  // no start state

  lm.AddState();
  lm.AddState();
  lm.SetStart(0);
  lm.AddArc(0, fst::StdArc(0, 0, 0, 1));
  // The unigram state is the one that the start state backs off to, here 1.
  EXPECT_EQ(NgramFstState(lm, false).GetState({}, true), 1);
  lm.AddArc(1, fst::StdArc(0, 0, 0, 0));  // backs off for ever
  EXPECT_EQ(NgramFstState(lm, false).GetState({5}, true), -1);

  fst::StdVectorFst unsorted;
  unsorted.AddState();
  unsorted.SetStart(0);
  // Label 2 comes before label 1, so the walk must fail although an arc for label 1 exists.
  unsorted.AddArc(0, fst::StdArc(2, 2, 0, 0));
  unsorted.AddArc(0, fst::StdArc(1, 1, 0, 0));
  EXPECT_EQ(NgramFstState(unsorted, true).GetState({1}, true), -1);
}

}  // namespace
}  // namespace speech
