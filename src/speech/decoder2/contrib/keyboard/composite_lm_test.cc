/*
 * Compares a composite language model with an FST in which the same models are spliced together by
 * hand. The first test builds that FST state by state and checks arcs, final weights, epsilon
 * counts and matcher results against it. The second adds a word to the last model and follows when
 * the composite and a matcher made earlier take notice.
 */
#include "speech/decoder2/contrib/keyboard/composite_lm.h"

#include <fst/equal.h>
#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include "speech/portable/fst/ngram_fst_state.h"
#include "testing/keyboard-model.h"

namespace fst {
namespace {

// Entered at state 0 and left from state 1, with one word on the way.
StdVectorFst OneWordModel(int label) {
  StdVectorFst lm;
  lm.AddStates(2);
  lm.SetStart(0);
  lm.AddArc(0, StdArc(label, label, 0.5, 1));
  return lm;
}

class CompositeLmTest : public ::testing::Test {
 protected:
  const fixtures::KeyboardModel model_ =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const StdVectorFst first_ = OneWordModel(100);
  // Not const like first_, because LastModelMayGrow adds a state and an arc to it. GoogleTest
  // makes a new fixture for each test, so the change stays there.
  StdVectorFst second_ = OneWordModel(200);
};

TEST_F(CompositeLmTest, EqualsTheModelsSplicedTogether) {
  EXPECT_TRUE(Equal(*model_.lm, StdVectorFst(CompositeLmFst(*model_.lm, {}))));

  const int n = model_.lm->NumStates();
  StdVectorFst spliced;
  // With n main states, first_ takes n and n + 1, and second_ takes n + 2 and n + 3. The two entry
  // arcs go in before state 0's own arcs, as Equal compares arcs in order.
  spliced.AddStates(n + 4);
  spliced.SetStart(model_.lm->Start());
  spliced.AddArc(0, StdArc(0, 0, 0, n));
  spliced.AddArc(0, StdArc(0, 0, 0, n + 2));
  for (int s = 0; s < n; ++s) {
    for (ArcIterator<StdConstFst> it(*model_.lm, s); !it.Done(); it.Next()) {
      spliced.AddArc(s, it.Value());
    }
    spliced.SetFinal(s, model_.lm->Final(s));
  }
  spliced.AddArc(n, StdArc(100, 100, 0.5, n + 1));
  spliced.AddArc(n + 1, StdArc(0, 0, 0, 0));
  spliced.AddArc(n + 2, StdArc(200, 200, 0.5, n + 3));
  spliced.AddArc(n + 3, StdArc(0, 0, 0, 0));

  const CompositeLmFst composite(*model_.lm, {&first_, &second_});
  EXPECT_TRUE(Equal(spliced, StdVectorFst(composite)));
  const std::unique_ptr<const CompositeLmFst> copy(composite.Copy(true));
  for (int s = 0; s < n + 4; ++s) {
    EXPECT_EQ(copy->NumArcs(s), spliced.NumArcs(s)) << s;
    EXPECT_EQ(copy->NumInputEpsilons(s), spliced.NumInputEpsilons(s)) << s;
  }

  // The matcher finds the same arcs as the library's does.
  for (MatchType type : {MATCH_INPUT, MATCH_OUTPUT}) {
    const std::unique_ptr<MatcherBase<StdArc>> matcher(composite.InitMatcher(type));
    SortedMatcher<StdVectorFst> expected(spliced, type);
    EXPECT_EQ(matcher->Type(true), type);
    for (int s = 0; s < n + 4; ++s) {
      matcher->SetState(s);
      expected.SetState(s);
      for (int label = -1; label < 202; ++label) {
        // A matcher answers label 0 with an implicit self-loop. The real epsilon arcs are asked
        // for with -1, which stays in the range.
        if (label == 0) continue;
        ASSERT_EQ(matcher->Find(label), expected.Find(label)) << s << " " << label;
        for (; !expected.Done(); expected.Next(), matcher->Next()) {
          ASSERT_FALSE(matcher->Done());
          EXPECT_EQ(matcher->Value().nextstate, expected.Value().nextstate);
          EXPECT_EQ(matcher->Value().olabel, expected.Value().olabel);
        }
        EXPECT_TRUE(matcher->Done());
      }
    }
  }
}

TEST_F(CompositeLmTest, LastModelMayGrow) {
  const CompositeLmFst composite(*model_.lm, {&first_, &second_});
  CompositeLmFstMatcher matcher(composite, MATCH_INPUT);
  // Component 0 is the main model, so 2 is second_. As the last one it can grow without shifting
  // the state numbers of the others.
  const int entry = composite.Offset(2);
  const int added = second_.AddState();
  second_.AddArc(0, StdArc(201, 201, 0.25, added));

  EXPECT_EQ(composite.NumStates(), entry + 3);
  EXPECT_EQ(composite.ComponentOf(entry + added), 2);
  // The composite counts the new state at once, but the matcher does not find the new arc until it
  // is rebuilt.
  matcher.SetState(entry);
  EXPECT_FALSE(matcher.Find(201));
  matcher.SetState(entry + added);
  EXPECT_FALSE(matcher.Find(201));
  matcher.RebuildComponentMatchers();
  matcher.SetState(entry);
  ASSERT_TRUE(matcher.Find(201));
  EXPECT_EQ(matcher.Value().nextstate, entry + added);
}

}  // namespace
}  // namespace fst
