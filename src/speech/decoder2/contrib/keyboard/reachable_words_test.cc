/*
 * Checks AddReachable against a brute-force answer: for a sample of lexicon and language-model
 * states, the expected words are those that lie below the lexicon state and also have an arc at
 * the language model's state. WordsBelow supplies the first set by walking the lexicon, and the
 * offered words are drained from a heap and compared by label and cost. Out-of-range states and
 * models without the needed data follow at the end.
 */
#include "speech/decoder2/contrib/keyboard/reachable_words.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <map>
#include <set>

#include "testing/keyboard-model.h"

namespace speech_decoder {
namespace keyboard {
namespace {

using fst::StdArc;

// The words below a state of the lexicon's tree.
std::set<int32_t> WordsBelow(const fst::StdExpandedFst& lexicon, int state) {
  std::set<int32_t> words;
  for (fst::ArcIterator<fst::StdFst> it(lexicon, state); !it.Done(); it.Next()) {
    // The walk stops at the first word on a path, so it ends as long as no cycle runs over arcs
    // with output label 0 alone.
    if (it.Value().olabel != 0) {
      words.insert(it.Value().olabel);
    } else {
      words.merge(WordsBelow(lexicon, it.Value().nextstate));
    }
  }
  return words;
}

TEST(ReachableWordsTest, OffersTheWordsThatLexiconAndLanguageModelShare) {
  std::vector<fixtures::WordCount> words;
  std::vector<fixtures::PairCount> pairs;
  fixtures::GenerateCounts(700, 3000, &words, &pairs);
  const auto model = fixtures::BuildKeyboardModel(words, pairs);
  ReachableWords reachable(*model.lexicon, *model.lm);
  ASSERT_TRUE(reachable.IsValid());

  // The many arcs of state 0 are looked up, the few of other states are gone through.
  int num_offered = 0;
  // The stride grows with the state to bound the run time: states 0 to 40 are all visited, then
  // 42, 44 and so on.
  for (int state = 0; state < model.lexicon->NumStates(); state += 1 + state / 40) {
    const std::set<int32_t> below = WordsBelow(*model.lexicon, state);
    EXPECT_EQ(reachable.ReachesAll(state), state <= 1);  // where words begin
    for (int lm_state = 0; lm_state < model.lm->NumStates(); lm_state += 1 + lm_state / 10) {
      std::map<int32_t, float> expected;
      for (fst::ArcIterator<fst::StdFst> it(*model.lm, lm_state); !it.Done(); it.Next()) {
        const StdArc& arc = it.Value();
        if (below.count(arc.olabel) > 0) expected[arc.olabel] = 1 + arc.weight.Value();
      }
      // The heap needs room for each shared word, since a displaced one would be missing from the
      // comparison.
      NbestWords nbest(1000);
      // The record starts with cost 1 and graph cost 0, so an arc of weight 2.5 must give 3.5 and
      // 2.5; token index 7 must come back unchanged.
      ASSERT_EQ(reachable.AddReachable(state, lm_state, {1, 0, 7, -1}, &nbest, false),
                !expected.empty());
      num_offered += nbest.Size();
      std::map<int32_t, float> offered;
      while (!nbest.Empty()) {
        const auto [word, costs] = nbest.PopWorst();
        offered[word] = costs.cost;
        ASSERT_EQ(costs.token_index, 7);
        ASSERT_NEAR(costs.graph_cost, costs.cost - 1, 1e-4);
      }
      ASSERT_EQ(offered, expected) << state << " " << lm_state;
    }
  }
  EXPECT_GT(num_offered, 1000);
  // NumStates() is one past the last state and must yield nothing.
  NbestWords nbest(1);
  EXPECT_FALSE(reachable.AddReachable(1, model.lm->NumStates(), {}, &nbest, false));

  // A plain vector copy of the lexicon does not carry the reachability data along.
  EXPECT_FALSE(ReachableWords(fst::StdVectorFst(*model.lexicon), *model.lm).IsValid());
  EXPECT_FALSE(ReachableWords(*model.lexicon, fst::StdVectorFst()).IsValid());
}

}  // namespace
}  // namespace keyboard
}  // namespace speech_decoder
