#include "speech/portable/fst/compact/compact_lm_fst.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <vector>

#include "speech/portable/fst/ngram_fst_state.h"
#include "testing/compact-fst-checks.h"

namespace speech {
namespace {

using fst::StdArc;

constexpr int kNumWords = 60;

// A trigram model over the labels 1 to 60 without 7; labels from 41 on are unigrams only.
fst::StdVectorFst RandomModel(bool has_final_weights) {
  std::mt19937 random(1);
  const auto cost = [&random] { return random() % 1000 / 100.0f; };
  std::map<std::vector<int>, int> contexts = {{{}, 0}, {{0}, 1}};  // {0}: the start
  for (int i = 0; i < 150; ++i) {
    std::vector<int> context = {1 + static_cast<int>(random() % 40)};
    if (context[0] == 7) continue;
    contexts.emplace(context, contexts.size());
    const int second = context[0];
    context[0] = 1 + random() % 40;
    if (i % 3 == 0 || context[0] == 7) continue;
    context.push_back(second);
    contexts.emplace(context, contexts.size());
  }
  fst::StdVectorFst model;
  model.AddStates(contexts.size());
  model.SetStart(1);
  // The predictions of a state must include the contexts that begin with its own.
  std::map<int, std::map<int, StdArc>> arcs;
  const auto next_state = [&contexts](std::vector<int> history, int word) {
    for (history.push_back(word); contexts.count(history) == 0;) history.erase(history.begin());
    return contexts.at(history);
  };
  for (const auto& [context, state] : contexts) {
    model.SetFinal(state, has_final_weights && state != 2 ? cost()
                          : has_final_weights             ? INFINITY
                                                          : 0);
    if (!context.empty()) {
      const std::vector<int> shorter(context.begin() + 1, context.end());
      arcs[state][0] = StdArc(0, 0, cost(), contexts.at(shorter));
    }
    const int num_words = context.empty() ? kNumWords : 8;
    for (int i = 1; i <= num_words; ++i) {
      const int word = context.empty() ? i : 1 + random() % 40;
      if (word == 7) continue;
      arcs[state][word] = StdArc(word, word, cost(), next_state(context, word));
    }
    if (context.size() == 2) {
      const std::vector<int> first = {context[0]};
      if (contexts.count(first) == 0) continue;
      arcs[contexts.at(first)][context[1]] = StdArc(context[1], context[1], cost(), state);
    }
  }
  for (const auto& [state, by_label] : arcs) {
    for (const auto& [label, arc] : by_label) model.AddArc(state, arc);
  }
  fst::Connect(&model);
  return model;
}

TEST(CompactLmFstTest, KeepsCostsOfWordSequences) {
  for (const bool has_final_weights : {false, true}) {
    const fst::StdVectorFst model = RandomModel(has_final_weights);
    const CompactLmFst built(model);
    ASSERT_EQ(built.Properties(fst::kError, false), 0u);
    const auto mapped = fixtures::MapFst(fixtures::FileOf(built));
    ASSERT_NE(mapped, nullptr);
    EXPECT_EQ(mapped->Type(), "compact_lm");
    EXPECT_TRUE(fst::Equal(built, *mapped));
    fixtures::ExpectMatcherFindsArcs(*mapped, kNumWords);
    EXPECT_EQ(built.NumStates(), model.NumStates());
    EXPECT_EQ(built.NumArcs(0), static_cast<size_t>(kNumWords));

    constexpr float kHalfStep = 10.0f / 253 / 2 + 1e-3f;
    NgramFstState expected(model, false), actual(*mapped, false);
    std::mt19937 random(2);
    for (int i = 0; i < 1000; ++i) {
      int expected_state = model.Start(), actual_state = mapped->Start();
      for (int k = 0; k < 5; ++k) {
        const int word = 1 + random() % (kNumWords + 2);
        float expected_cost = 0, actual_cost = 0;
        expected_state = expected.NextState(word, expected_state, &expected_cost);
        actual_state = actual.NextState(word, actual_state, &actual_cost);
        ASSERT_NEAR(actual_cost, expected_cost, 3 * kHalfStep);
        const float final_cost = model.Final(expected_state).Value();
        if (std::isinf(final_cost)) {
          ASSERT_EQ(mapped->Final(actual_state), StdArc::Weight::Zero());
        } else {
          ASSERT_NEAR(mapped->Final(actual_state).Value(), final_cost, kHalfStep);
        }
      }
    }
  }
}

TEST(CompactLmFstTest, HasRoomForTheCheapestWords) {
  constexpr int kWords = 66000;
  fst::StdVectorFst model;
  model.AddStates(kWords + 2);
  model.SetStart(1);
  model.SetFinal(0, 0);
  for (int s = 1; s < kWords + 2; ++s) {
    model.SetFinal(s, 0);
    model.AddArc(s, StdArc(0, 0, 1, 0));
  }
  for (int word = 1; word <= kWords; ++word) {  // dearer and dearer
    model.AddArc(0, StdArc(word, word, word * 253.0f / kWords, word + 1));
  }
  const CompactLmFst compact(model);
  EXPECT_EQ(compact.NumStates(), 65534 + 2);
  fst::ArcIterator<fst::StdFst> arcs(compact, 0);
  arcs.Seek(65534 - 1);
  EXPECT_NE(arcs.Value().nextstate, 0);
  arcs.Next();
  EXPECT_EQ(arcs.Value().nextstate, 0);
  EXPECT_EQ(arcs.Value().weight.Value(), 251);
}

TEST(CompactLmFstTest, RefusesUnfitModelsAndDamagedFiles) {
  fst::StdVectorFst circle;
  circle.AddStates(2);
  circle.SetStart(0);
  circle.AddArc(0, StdArc(0, 0, 0, 1));
  circle.AddArc(1, StdArc(0, 0, 0, 0));
  EXPECT_NE(CompactLmFst(circle).Properties(fst::kError, false), 0u);

  fixtures::ExpectDamageIsHarmless(fixtures::FileOf(CompactLmFst(RandomModel(true))));
}

}  // namespace
}  // namespace speech
