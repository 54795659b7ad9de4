/*
 * Compares the compact FST with the model it is built from: costs along random word sequences, the
 * choice of words when short labels run out, and the refusal of models and files that do not fit.
 */
#include "speech/portable/fst/compact/compact_lm_fst.h"

#include <gtest/gtest.h>

#include <cmath>
#include <cstring>
#include <random>

#include "speech/portable/fst/ngram_fst_state.h"
#include "testing/compact-fst-fixture.h"

namespace speech {
namespace {

using fixtures::kNumWords;
using fst::StdArc;

TEST(CompactLmFstTest, KeepsCostsOfWordSequences) {
  for (const bool has_final_weights : {false, true}) {
    const fst::StdVectorFst model = fixtures::RandomTrigramModel(has_final_weights);
    const CompactLmFst built(model);
    ASSERT_EQ(built.Properties(fst::kError, false), 0u);
    const auto mapped = fixtures::MapFst(fixtures::FileOf(built));
    ASSERT_NE(mapped, nullptr);
    EXPECT_EQ(mapped->Type(), "compact_lm");
    EXPECT_TRUE(fst::Equal(built, *mapped));
    fixtures::ExpectMatcherFindsArcs(*mapped, kNumWords);
    EXPECT_EQ(built.NumStates(), model.NumStates());
    EXPECT_EQ(built.NumArcs(0), static_cast<size_t>(kNumWords));

    // Half a step at a largest cost of 10 is 10 / 253 / 2, about 0.02. A word in a trigram model
    // can take two back-off arcs and its own arc, so its cost may be off by three such halves.
    constexpr float kHalfStep = 10.0f / 253 / 2 + 1e-3f;
    NgramFstState expected(model, false), actual(*mapped, false);
    std::mt19937 random(2);
    for (int i = 0; i < 1000; ++i) {
      int expected_state = model.Start(), actual_state = mapped->Start();
      for (int k = 0; k < 5; ++k) {
        // Goes two beyond the last word, to try labels that the compact FST lacks.
        const int word = 1 + random() % (kNumWords + 2);
        float expected_cost = 0, actual_cost = 0;
        expected_state = expected.NextState(word, expected_state, &expected_cost);
        actual_state = actual.NextState(word, actual_state, &actual_cost);
        ASSERT_NEAR(actual_cost, expected_cost, 3 * kHalfStep);
        const float final_cost = model.Final(expected_state).Value();
        // The difference of two infinities is not a number, so these are compared exactly.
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
    // The largest cost is 253, so a step is 1 and the rounded cost can be read off.
    model.AddArc(0, StdArc(word, word, word * 253.0f / kWords, word + 1));
  }
  const CompactLmFst compact(model);
  // The unigram state, the start and a state for each of the 65534 words kept; the other 466 words
  // lose theirs.
  EXPECT_EQ(compact.NumStates(), 65534 + 2);
  fst::ArcIterator<fst::StdFst> arcs(compact, 0);
  arcs.Seek(65534 - 1);
  EXPECT_NE(arcs.Value().nextstate, 0);
  arcs.Next();
  EXPECT_EQ(arcs.Value().nextstate, 0);
  // Word 65535 costs 65535 * 253 / 66000, about 251.2, which is 251 steps of 1.
  EXPECT_EQ(arcs.Value().weight.Value(), 251);
}

TEST(CompactLmFstTest, RefusesUnfitModelsAndDamagedFiles) {
  fst::StdVectorFst circle;
  circle.AddStates(2);
  circle.SetStart(0);
  // The back-offs run in a circle, so there is no unigram state.
  circle.AddArc(0, StdArc(0, 0, 0, 1));
  circle.AddArc(1, StdArc(0, 0, 0, 0));
  fst::StdVectorFst incomplete = fixtures::RandomTrigramModel(true);
  incomplete.DeleteArcs(0, 25);  // among them words that follow others
  for (const auto* model : {&circle, &incomplete}) {
    const CompactLmFst compact(*model);
    EXPECT_NE(compact.Properties(fst::kError, false), 0u);
    EXPECT_EQ(compact.Start(), fst::kNoStateId);
    const fst::Matcher<fst::StdFst> matcher(compact, fst::MATCH_INPUT);
  }

  std::string file = fixtures::FileOf(CompactLmFst(fixtures::RandomTrigramModel(true)));
  fixtures::ExpectDamageIsHarmless(file);

  // A bit behind the last one of an array: the library would count it.
  constexpr size_t kCounts = 96;  // after the header
  uint64_t num_states;
  std::memcpy(&num_states, &file[kCounts], sizeof num_states);
  const size_t past_end = 2 * num_states + 1;
  // If the bits filled their last word, the next one would belong to the following array.
  ASSERT_NE(past_end % 64, 0u);
  file[kCounts + 24 + past_end / 8] |= 1 << past_end % 8;
  EXPECT_EQ(fixtures::MapFst(file), nullptr);
}

}  // namespace
}  // namespace speech
