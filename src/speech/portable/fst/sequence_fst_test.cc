/*
 * Compares SequenceFst with the same chain built as a VectorFst, then steps its matcher through
 * ordinary, empty and final cases. MutableStartFst is tested by composing a sequence with a model
 * whose costs reveal the state it started from.
 */
#include "speech/portable/fst/sequence_fst.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include "speech/portable/fst/mutable_start_fst.h"

namespace speech {
namespace {

using fst::StdArc;

// Collects the input labels of all matches in a state. The loop shows up as -1 and must stay in
// the state; a real arc must lead to the next one.
std::vector<int> Matches(fst::MatcherBase<StdArc>* matcher, int state, int label) {
  std::vector<int> labels;
  matcher->SetState(state);
  const bool found = matcher->Find(label);
  // Find must agree with Done before the first Next.
  EXPECT_EQ(found, !matcher->Done());
  for (; !matcher->Done(); matcher->Next()) {
    labels.push_back(matcher->Value().ilabel);
    EXPECT_EQ(matcher->Value().nextstate, labels.back() == fst::kNoLabel ? state : state + 1);
  }
  return labels;
}

TEST(SequenceFstTest, AcceptsItsLabels) {
  const std::vector<int32_t> labels = {7, 0, 3, 3};
  const SequenceFst<StdArc> sequence(labels.begin(), labels.end());
  fst::StdVectorFst expected;
  for (int i = 0; i <= 4; ++i) expected.AddState();
  expected.SetStart(0);
  for (int i = 0; i < 4; ++i) expected.AddArc(i, StdArc(labels[i], labels[i], 0, i + 1));
  expected.SetFinal(4, 0);
  EXPECT_TRUE(fst::Equal(sequence, expected));
  // Checks the declared properties against the real states and arcs.
  EXPECT_TRUE(fst::Verify(sequence));
  EXPECT_EQ(sequence.NumInputEpsilons(1), 1u);

  const std::unique_ptr<fst::MatcherBase<StdArc>> matcher(sequence.InitMatcher(fst::MATCH_INPUT));
  EXPECT_EQ(Matches(matcher.get(), 0, 7), std::vector<int>{7});
  EXPECT_EQ(Matches(matcher.get(), 0, 3), std::vector<int>{});
  // Label 0 finds the loop first and then the arc labelled 0, while -1 asks for that arc alone.
  // The last state has no arc, so only the loop is left there.
  EXPECT_EQ(Matches(matcher.get(), 1, 0), (std::vector<int>{-1, 0}));
  EXPECT_EQ(Matches(matcher.get(), 1, -1), std::vector<int>{0});
  EXPECT_EQ(Matches(matcher.get(), 4, 3), std::vector<int>{});
  EXPECT_EQ(Matches(matcher.get(), 4, 0), std::vector<int>{-1});

  // An empty range still gives one state, both start and final.
  const SequenceFst<StdArc> empty(labels.begin(), labels.begin());
  EXPECT_EQ(empty.NumStates(), 1);
  EXPECT_EQ(empty.Final(empty.Start()), StdArc::Weight::One());
}

// A model that counts letters from two states on: from state 1 with a cost of 1 each, else of 5.
TEST(MutableStartFstTest, StartsInTheGivenState) {
  fst::StdVectorFst model;
  model.AddStates(2);
  model.SetStart(0);
  for (int s = 0; s < 2; ++s) {
    model.SetFinal(s, 0);
    // Each arc returns to its own state, so the start decides the cost of the whole path.
    for (int label = 1; label < 9; ++label) model.AddArc(s, StdArc(label, label, 5 - 4 * s, s));
  }
  const std::vector<int32_t> labels = {7, 0, 3, 3};
  const SequenceFst<StdArc> sequence(labels.begin(), labels.end());
  const auto cost = [&](const fst::Fst<StdArc>& fst) {
    fst::StdVectorFst best;
    fst::ShortestPath(fst::StdComposeFst(sequence, fst), &best);
    return fst::ShortestDistance(best).Value();
  };
  const MutableStartFst<StdArc> same(model);
  const MutableStartFst<StdArc> moved(model, 1);
  // The label 0 consumes nothing in the model, so three labels count: 3 * 5 = 15 from state 0 and
  // 3 * 1 = 3 from state 1.
  EXPECT_EQ(cost(same), 15);
  EXPECT_EQ(cost(moved), 3);
  const std::unique_ptr<fst::Fst<StdArc>> copy(moved.Copy(true));
  EXPECT_EQ(cost(*copy), 3);
  EXPECT_EQ(model.Properties(fst::kExpanded | fst::kMutable, false),
            fst::kExpanded | fst::kMutable);
  // The wrapper must not pass on these two bits of the model, because the library casts an FST by
  // them.
  EXPECT_EQ(moved.Properties(fst::kExpanded | fst::kMutable, false), 0u);
}

}  // namespace
}  // namespace speech
