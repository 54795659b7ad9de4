#include "inputmethod/keyboard/decoder/fst/unigram-updater.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <map>

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdArc;

constexpr int32_t kHistory = 0;
constexpr int32_t kUnigrams = 1;

// Word 1 costs 9, word 2 costs 12 and so on; each of them may also follow a history, where it costs
// 1.
::fst::StdConstFst SmallLm() {
  ::fst::StdVectorFst lm;
  lm.AddStates(2);
  lm.SetStart(kHistory);
  lm.SetFinal(kUnigrams, 0);
  lm.AddArc(kHistory, StdArc(0, 0, 0.5, kUnigrams));
  const float costs[] = {9, 12, 14, 13, 15};
  for (int32_t label = 1; label <= 5; ++label) {
    lm.AddArc(kHistory, StdArc(label, label, 1, kUnigrams));
    lm.AddArc(kUnigrams, StdArc(label, label, costs[label - 1], kHistory));
  }
  return ::fst::StdConstFst(lm);
}

// The costs of the words, which arcs and matchers have to agree on.
std::map<int32_t, float> Costs(const ::fst::Fst<StdArc>& lm, int32_t state) {
  std::map<int32_t, float> costs;
  ::fst::Matcher<::fst::Fst<StdArc>> inputs(lm, ::fst::MATCH_INPUT);
  ::fst::Matcher<::fst::Fst<StdArc>> outputs(lm, ::fst::MATCH_OUTPUT);
  inputs.SetState(state);
  outputs.SetState(state);
  for (::fst::ArcIterator<::fst::Fst<StdArc>> arcs(lm, state); !arcs.Done(); arcs.Next()) {
    const StdArc& arc = arcs.Value();
    if (arc.ilabel == 0) continue;
    costs[arc.ilabel] = arc.weight.Value();
    EXPECT_TRUE(inputs.Find(arc.ilabel));
    EXPECT_EQ(inputs.Value().weight, arc.weight);
    EXPECT_TRUE(outputs.Find(arc.olabel));
    EXPECT_EQ(outputs.Value().weight, arc.weight);
  }
  return costs;
}

using Words = std::map<int32_t, float>;

TEST(UnigramUpdaterTest, KeepsTheCheapestOfTheWordsAdded) {
  const auto lm = SmallLm();
  UnigramUpdater updater(lm, /*fixed_adjustment=*/0, /*threshold=*/10, /*max_count=*/2);
  EXPECT_FALSE(updater.Add(1));  // cheap enough
  EXPECT_FALSE(updater.Add(6));  // unknown
  EXPECT_TRUE(updater.Add(2));
  EXPECT_FALSE(updater.Add(2));
  EXPECT_TRUE(updater.Add(3));
  EXPECT_EQ(Costs(updater.fst(), kUnigrams), (Words{{1, 9}, {2, 10}, {3, 10}, {4, 13}, {5, 15}}));
  EXPECT_FALSE(updater.Add(5));
  EXPECT_TRUE(updater.Add(4));  // takes the place of word 3
  EXPECT_EQ(Costs(updater.fst(), kUnigrams), (Words{{1, 9}, {2, 10}, {3, 14}, {4, 10}, {5, 15}}));
  EXPECT_EQ(Costs(updater.fst(), kHistory), (Words{{1, 1}, {2, 1}, {3, 1}, {4, 1}, {5, 1}}));
  EXPECT_FALSE(updater.Remove(3));
  EXPECT_TRUE(updater.Remove(4));
  EXPECT_TRUE(updater.Add(5));
  EXPECT_EQ(Costs(updater.fst(), kUnigrams), (Words{{1, 9}, {2, 10}, {3, 14}, {4, 13}, {5, 10}}));
}

TEST(UnigramUpdaterTest, TakesAFixedAdjustment) {
  const auto lm = SmallLm();
  UnigramUpdater updater(lm, /*fixed_adjustment=*/-3, /*threshold=*/10, /*max_count=*/5);
  EXPECT_TRUE(updater.Add(2));
  const std::unique_ptr<const ::fst::Fst<StdArc>> copy(updater.fst().Copy(true));
  EXPECT_TRUE(updater.Add(3));
  EXPECT_EQ(Costs(*copy, kUnigrams), (Words{{1, 9}, {2, 9}, {3, 11}, {4, 13}, {5, 15}}));

  UnigramUpdater none(lm, -3, 10, /*max_count=*/-1);
  EXPECT_FALSE(none.Add(2));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
