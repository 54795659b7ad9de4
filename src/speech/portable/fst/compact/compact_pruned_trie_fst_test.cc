/*
 * Random tries are turned into CompactPrunedTrieFst, written, mapped back and compared with their
 * source. RandomTrie supplies the graphs, with or without a loop state that accepts any
 * continuation. The refusal cases take the same graph and add one arc that breaks a rule of the
 * format, which must leave the kError property set instead of a usable FST.
 */
#include "speech/portable/fst/compact/compact_pruned_trie_fst.h"

#include <gtest/gtest.h>

#include <random>

#include "testing/compact-fst-fixture.h"

namespace speech {
namespace {

using fst::StdArc;

constexpr int kLoop = 2;

// A trie of five levels over the letters 2 to 9. After "2" anything from 2 to 7 may follow, and
// some of the other branches are cut off too.
fst::StdVectorFst RandomTrie(bool has_loop) {
  // The fixed seed gives the same trie in each run, so a failure can be repeated.
  std::mt19937 random(1);
  fst::StdVectorFst trie;
  // With a loop, state 2 is taken and tree states start at 3, which makes state 3 the root's child
  // for letter 2. Without one, tree states start at 2.
  trie.AddStates(has_loop ? 3 : 2);
  trie.SetStart(0);
  trie.SetFinal(1, 0);
  const auto weight = [&random] { return random() % 64 / 4.0f; };  // exact in binary16
  std::vector<int> level = {0};
  for (int depth = 0; depth < 5; ++depth) {
    std::vector<int> next;
    for (int s : level) {
      const bool is_cut = has_loop && depth > 0 && (s == 3 || random() % 4 == 0);
      // States at depth 4 get no letter arcs, so each of them has to end a word.
      if (depth > 0 && (is_cut || depth == 4 || random() % 2 == 0)) {
        trie.AddArc(s, StdArc(1, 1, weight(), 1));
      }
      // A cut state stops at letter 7 because its arcs must carry the same letters as the loop
      // state's own.
      for (int letter = 2; letter < (is_cut ? 8 : 10) && depth < 4; ++letter) {
        if (is_cut) {
          trie.AddArc(s, StdArc(letter, letter, 0, kLoop));
        } else if (depth == 0 || random() % 3 == 0) {
          next.push_back(trie.AddState());
          trie.AddArc(s, StdArc(letter, letter, weight(), next.back()));
        }
      }
    }
    level = next;
  }
  if (has_loop) {
    trie.AddArc(kLoop, StdArc(1, 1, 0, 1));
    for (int letter = 2; letter < 8; ++letter) trie.AddArc(kLoop, StdArc(letter, letter, 0, kLoop));
  }
  return trie;
}

TEST(CompactPrunedTrieFstTest, KeepsTheGraph) {
  const fst::StdVectorFst trie = RandomTrie(/*has_loop=*/true);
  const CompactPrunedTrieFst built(trie);
  ASSERT_EQ(built.Properties(fst::kError, false), 0u);
  const std::string file = fixtures::FileOf(built);
  const auto mapped = fixtures::MapFst(file);
  ASSERT_NE(mapped, nullptr);
  EXPECT_EQ(mapped->Type(), "compact_pruned_trie");
  EXPECT_TRUE(fst::Equal(built, *mapped));
  fixtures::ExpectSameGraph(trie, *mapped, 0);
  fixtures::ExpectMatcherFindsArcs(*mapped, 600);  // none of 256 and more
  fixtures::ExpectDamageIsHarmless(file);
}

TEST(CompactPrunedTrieFstTest, HasALoopStateWithoutLoops) {
  const CompactPrunedTrieFst built(RandomTrie(/*has_loop=*/false));
  ASSERT_EQ(built.Properties(fst::kError, false), 0u);
  // State 2 of the source is an ordinary tree state here, yet the result still reserves its state
  // 2 for the loop and gives it only the word end.
  ASSERT_EQ(built.NumArcs(kLoop), 1u);
  fst::ArcIterator<fst::StdFst> arcs(built, kLoop);
  EXPECT_TRUE(fixtures::SameArc(arcs.Value(), StdArc(1, 1, 0, 1)));
  fixtures::ExpectMatcherFindsArcs(built, 300);
}

TEST(CompactPrunedTrieFstTest, RefusesUnfitInput) {
  const struct {
    const char* fault;
    int state;
    StdArc arc;
  } kCases[] = {
      {"epsilon", 0, {0, 0, 0, 3}},
      {"not a tree", 0, {10, 10, 0, 4}},
      {"final state with arcs", 1, {3, 3, 0, 3}},
      {"cut off without a word end", 0, {10, 10, 0, kLoop}},
      {"label too large", 0, {256, 256, 0, -1}},  // to a new state
  };
  for (const auto& c : kCases) {
    fst::StdVectorFst trie = RandomTrie(/*has_loop=*/true);
    StdArc arc = c.arc;
    if (arc.nextstate < 0) arc.nextstate = trie.AddState();
    trie.AddArc(c.state, arc);
    // AddArc appends, so label 0 would stand behind 9. Sorting leaves the named fault as the one
    // under test, not the arc order.
    fst::ArcSort(&trie, fst::ILabelCompare<StdArc>());
    EXPECT_NE(CompactPrunedTrieFst(trie).Properties(fst::kError, false), 0u) << c.fault;
  }
}

}  // namespace
}  // namespace speech
