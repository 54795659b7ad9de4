/*
 * Checks the compact graph against compositions made here from a random trigram model and a toy
 * spelling lexicon. Building, writing and mapping must keep the graph up to weight rounding, unfit
 * input must set the error property, and damaged files must do no harm. The file tests run for
 * plain and shrunk storage.
 */
#include "speech/portable/fst/compact/compact_composed_lexicon_lm_fst.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <vector>

#include "testing/compact-fst-fixture.h"

namespace speech {
namespace {

using fst::StdArc;

// Some words begin with others.
std::vector<int> Spell(int word) {
  // Writes the word in base 5, lowest digit first, as letters 2, 42, 82, 122 and 162, which leaves
  // 0 and 1 free. Word 7 gives 82, 42 and word 2 gives 82, so one is a prefix of the other. Word 0
  // would have no letters; callers skip it.
  std::vector<int> letters;
  for (; word > 0; word /= 5) letters.push_back(2 + word % 5 * 40);
  return letters;
}

// Gives each state of a language model a trie of the words that it predicts. The first letter takes
// the least cost of its words.
fst::StdVectorFst ComposeWithLexicon(const fst::StdVectorFst& lm) {
  fst::StdVectorFst composed;
  // The model's states keep their numbers, so its arc targets can be used unchanged; trie nodes
  // are added behind them and stay non-final.
  composed.AddStates(lm.NumStates());
  composed.SetStart(lm.Start());
  for (int s = 0; s < lm.NumStates(); ++s) {
    composed.SetFinal(s, lm.Final(s));
    std::map<std::vector<int>, int> nodes = {{{}, s}};
    // A first pass, because the cost of a first letter must be known before its arc is added.
    std::map<int, float> least;
    for (fst::ArcIterator<fst::StdVectorFst> arcs(lm, s); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      if (arc.ilabel == 0) continue;
      const auto first = least.emplace(Spell(arc.ilabel)[0], arc.weight.Value()).first;
      first->second = std::min(first->second, arc.weight.Value());
    }
    for (fst::ArcIterator<fst::StdVectorFst> arcs(lm, s); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      if (arc.ilabel == 0) {
        composed.AddArc(s, arc);
        continue;
      }
      std::vector<int> prefix;
      for (int letter : Spell(arc.ilabel)) {
        const int parent = nodes[prefix];
        prefix.push_back(letter);
        // The new node is recorded under the number that AddState returns below. A prefix already
        // there shares its arc.
        if (!nodes.emplace(prefix, composed.NumStates()).second) continue;
        const float weight = prefix.size() == 1 ? least[letter] : 0;
        composed.AddArc(parent, StdArc(letter, letter, weight, composed.AddState()));
      }
      // What the first letter has not paid yet. Words of cost 3 and 5 with the same first letter
      // pay 3 there, then 0 and 2 at their ends.
      const float rest = arc.weight.Value() - least[prefix[0]];
      composed.AddArc(nodes[prefix], StdArc(1, 1, rest, arc.nextstate));
    }
  }
  // The builder accepts sorted arcs only.
  fst::ArcSort(&composed, fst::ILabelCompare<StdArc>());
  return composed;
}

fst::StdVectorFst SmallComposition() {
  fst::StdVectorFst lm = fixtures::RandomTrigramModel(/*has_final_weights=*/true);
  for (int s = 0; s < lm.NumStates(); ++s) {
    // A state with a back-off arc has to be final, or the builder refuses the graph.
    if (lm.Final(s) == StdArc::Weight::Zero()) lm.SetFinal(s, 0.5);
  }
  return ComposeWithLexicon(lm);
}

TEST(CompactComposedLexiconLmFstTest, KeepsTheGraph) {
  const fst::StdVectorFst composed = SmallComposition();
  for (const bool use_shrunk_storage : {false, true}) {
    const CompactComposedLexiconLmFst built(
        std::make_shared<CompactComposedLexiconLmFstImpl>(composed, use_shrunk_storage));
    ASSERT_EQ(built.Properties(fst::kError, false), 0u);
    const auto mapped = fixtures::MapFst(fixtures::FileOf(built));
    ASSERT_NE(mapped, nullptr);
    EXPECT_EQ(mapped->Type(), "compact_composed_lexicon_lm");
    EXPECT_TRUE(fst::Equal(built, *mapped));
    // Half a step for weights that span 10, about 0.02, plus some slack for float arithmetic.
    fixtures::ExpectSameGraph(composed, *mapped, 10.0f / 253 / 2 + 1e-3f);
    fixtures::ExpectMatcherFindsArcs(*mapped, 600);  // none of 256 and more
  }
}

TEST(CompactComposedLexiconLmFstTest, RefusesUnfitInput) {
  fst::StdVectorFst composed = SmallComposition();
  const auto fails = [&composed] {
    return CompactComposedLexiconLmFst(composed).Properties(fst::kError, false) != 0;
  };
  EXPECT_FALSE(fails());
  const StdArc::Weight weight = composed.Final(1);
  composed.SetFinal(1, StdArc::Weight::Zero());  // has a back-off arc
  EXPECT_TRUE(fails());
  // Restored so that only the label can cause the next failure. 256 is one above the limit and
  // larger than the letters here, so the arcs remain sorted.
  composed.SetFinal(1, weight);
  composed.AddArc(1, StdArc(256, 256, 0, 0));
  EXPECT_TRUE(fails());
  // An empty graph has no start state.
  composed = fst::StdVectorFst();
  EXPECT_TRUE(fails());
}

TEST(CompactComposedLexiconLmFstTest, SurvivesDamagedFiles) {
  const fst::StdVectorFst composed = SmallComposition();
  for (const bool use_shrunk_storage : {false, true}) {
    fixtures::ExpectDamageIsHarmless(fixtures::FileOf(CompactComposedLexiconLmFst(
        std::make_shared<CompactComposedLexiconLmFstImpl>(composed, use_shrunk_storage))));
  }
}

}  // namespace
}  // namespace speech
