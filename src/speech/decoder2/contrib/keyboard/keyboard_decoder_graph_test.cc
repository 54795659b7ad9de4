/*
 * Checks that the composed graph gives typed words the cost that the library's plain composition
 * gives them, whatever has been cached, trimmed or changed before. Typed turns words into a chain
 * of key labels; CostInGraph searches the graph along that chain, while Cost composes it with the
 * lexicon and the language model in full. Sums prepares the stored weight sums for the matcher
 * factory. Later tests alter an additional model, the start state or the cache between searches.
 */
#include "speech/decoder2/contrib/keyboard/keyboard_decoder_graph.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <random>
#include <set>
#include <tuple>
#include <vector>

#include "speech/portable/fst/ngram_fst_state.h"
#include "testing/keyboard-model.h"

namespace speech_decoder {
namespace keyboard {
namespace {

using fst::StdArc;

// Sums are stored for states with at least `limit` arcs, one sum per `period` arcs; smaller states
// are summed arc by arc. The shared pointer keeps the data alive after the local accumulator is
// gone.
std::shared_ptr<fst::FastLogAccumulatorData> Sums(const fst::StdConstFst& lm, int limit,
                                                  int period) {
  fst::FastLogAccumulator<StdArc> accumulator(limit, period);
  accumulator.Init(lm);
  return accumulator.GetData();
}

// The keys of words typed without a slip.
fst::StdVectorFst Typed(const std::vector<std::string>& words) {
  fst::StdVectorFst keys;
  keys.SetStart(keys.AddState());
  // The new state directly follows the chain's last one, so the arc starts at next - 1: the first
  // label leads from 0 to 1.
  const auto add = [&keys](int32_t label) {
    const int next = keys.AddState();
    keys.AddArc(next - 1, StdArc(label, label, 0, next));
  };
  for (const int32_t label : fixtures::KeyPairLabels(words)) add(label);
  keys.SetFinal(keys.NumStates() - 1, 0);
  return keys;
}

// The cost of what was typed in the graph, which starts at its own start state.
float CostInGraph(const ComposedKeyboardDecoderGraph& graph,
                  const std::vector<std::string>& words) {
  const fst::StdVectorFst keys = Typed(words);
  // Dijkstra's algorithm over (position in `keys`, state): a plain search without library code.
  std::map<std::pair<int, int>, float> done;
  std::set<std::tuple<float, int, int>> open = {{0, 0, graph.Start()}};
  while (!open.empty()) {
    const auto [cost, position, state] = *open.begin();
    open.erase(open.begin());
    // The first removal settles a pair at its lowest cost, provided no arc costs less than zero;
    // dearer entries for it are dropped here. This also ends loops of arcs that consume no key.
    if (!done.emplace(std::make_pair(position, state), cost).second) continue;
    // Only the chain's last position has no arcs. There -1 stands for nothing left to type;
    // elsewhere the single arc holds the next key.
    const int32_t key = keys.NumArcs(position) == 0
                            ? -1
                            : fst::ArcIterator<fst::StdVectorFst>(keys, position).Value().ilabel;
    float final_weight;
    if (key == -1 && graph.Final(state, &final_weight)) return cost + final_weight;
    for (fst::ArcIterator<fst::Fst<StdArc>> it(graph.fst(), state); !it.Done(); it.Next()) {
      const StdArc& arc = it.Value();
      // Label 0 consumes no key, so such arcs are followed at any position, even after the last
      // key, and leave the position as it is. Other arcs must match the key and move it on by one.
      if (arc.ilabel != 0 && arc.ilabel != key) continue;
      open.emplace(cost + arc.weight.Value(), position + (arc.ilabel != 0), arc.nextstate);
    }
  }
  return 1e20f;
}

// The same by the library's plain composition.
float Cost(const fixtures::KeyboardModel& model, const fst::Fst<StdArc>& lm,
           const std::vector<std::string>& words) {
  fst::StdVectorFst typed, scored;
  // The copy into a plain vector FST keeps the lexicon's lookahead out of the reference. The chain
  // has at most one arc per state, so its output side counts as sorted, which composition needs of
  // one side.
  fst::Compose(Typed(words), fst::StdVectorFst(*model.lexicon), &typed);
  fst::ArcSort(&typed, fst::OLabelCompare<StdArc>());
  fst::Compose(typed, lm, &scored);
  return fst::ShortestDistance(scored).Value();
}

TEST(KeyboardDecoderGraphTest, EqualsTheLibrarysComposition) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  // An additional model that knows "world" and, dearly, "gold".
  fst::StdVectorFst extra;
  extra.AddStates(2);
  extra.SetStart(0);
  extra.AddArc(0, StdArc(model.Label("gold"), model.Label("gold"), 9, 1));
  extra.AddArc(0, StdArc(model.Label("world"), model.Label("world"), 0.125, 1));
  fst::ArcSort(&extra, fst::ILabelCompare<StdArc>());
  const fst::StdVectorFst other = extra;

  for (int num_extra = 0; num_extra <= 2; ++num_extra) {
    std::vector<const fst::StdExpandedFst*> additional = {&extra, &other};
    // Cuts the list to its first num_extra entries: none, then `extra`, then both.
    additional.resize(num_extra);
    const fst::CompositeLmFst lm(*model.lm, additional);
    for (int period : {5, 20}) {
      ComposedKeyboardDecoderGraph graph(*model.lexicon, lm, 100,
                                         MatcherFactory(Sums(*model.lm, period, period)));
      ASSERT_TRUE(graph.IsValid());
      for (const auto& [word, count] : fixtures::SmallWordCounts()) {
        for (const std::vector<std::string>& words :
             {std::vector<std::string>{word}, {"good", word}, {word, "world"}}) {
          EXPECT_NEAR(CostInGraph(graph, words), Cost(model, lm, words), 0.005)
              << words[0] << " " << words.back() << ", " << num_extra << ", " << period;
        }
      }
      EXPECT_GE(CostInGraph(graph, {"golf"}), 1e20f);
    }
  }
}

TEST(KeyboardDecoderGraphTest, FollowsTheLastModel) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  fst::StdVectorFst extra;
  extra.AddStates(2);
  extra.SetStart(0);
  // The additional model is altered in place below, while lm and the graph stay the same objects;
  // UpdateLastModel has to run after each change and before the next search.
  const fst::CompositeLmFst lm(*model.lm, {&extra});
  ComposedKeyboardDecoderGraph graph(*model.lexicon, lm, 100,
                                     MatcherFactory(Sums(*model.lm, 20, 10)));
  const auto expect_costs = [&](const char* change) {
    graph.UpdateLastModel();
    graph.GarbageCollect(graph.MemoryUsage() * 7 / 8);  // the oldest
    for (const auto& [word, count] : fixtures::SmallWordCounts()) {
      EXPECT_NEAR(CostInGraph(graph, {"good", word}), Cost(model, lm, {"good", word}), 0.005)
          << word << " after " << change;
    }
  };
  expect_costs("nothing");
  for (const char* word : {"gold", "world", "help"}) {
    extra.AddArc(0, StdArc(model.Label(word), model.Label(word), 0.125, 1));
    fst::ArcSort(&extra, fst::ILabelCompare<StdArc>());
    expect_costs(word);
  }
  // The argument is the state: its arcs go, and the costs must return to those of the main model.
  extra.DeleteArcs(0);
  expect_costs("all were removed");
}

// Additional models put arcs in front of the unigram state's own ones, for which sums are stored.
// Read at the wrong places, the sum for a whole group of words comes out as impossible.
TEST(KeyboardDecoderGraphTest, AdditionalModelsLoseNoWords) {
  fst::StdVectorFst extra;
  extra.AddStates(2);
  for (int size_of_first_group : {8, 10}) {
    std::vector<fixtures::WordCount> words;
    std::vector<fixtures::PairCount> pairs;
    for (int i = 0; i < 18; ++i) {
      // With 8 the words are aa to ah and ba to bj: i = 8 gives 0 and so ba, i = 17 gives 9 and so
      // bj. With 10 the groups have ten and eight words.
      const int in_group = i < size_of_first_group ? i : i - size_of_first_group;
      words.push_back(
          {{i < size_of_first_group ? 'a' : 'b', static_cast<char>('a' + in_group)}, 1});
      pairs.push_back({"aa", words.back().word, 1});
    }
    const auto model = fixtures::BuildKeyboardModel(words, pairs);
    const fst::CompositeLmFst lm(*model.lm, {&extra, &extra});
    ComposedKeyboardDecoderGraph graph(*model.lexicon, lm, 100,
                                       MatcherFactory(Sums(*model.lm, 10, 10)));
    for (const auto& [word, count] : words) {
      // Eighteen words counted once each have a probability of 1/18, a cost of ln 18, about 2.890.
      EXPECT_NEAR(CostInGraph(graph, {word}), std::log(18), 0.005) << word;
    }
  }
}

TEST(KeyboardDecoderGraphTest, StartsInTheStateOfTheContext) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const fst::CompositeLmFst lm(*model.lm, {});
  ComposedKeyboardDecoderGraph graph(*model.lexicon, lm, 100,
                                     MatcherFactory(Sums(*model.lm, 20, 10)));
  const int32_t start = graph.Start();
  EXPECT_NEAR(CostInGraph(graph, {"good"}), 0.992, 0.005);
  const int32_t good =
      speech::NgramFstState(*model.lm, false).GetState({model.Label("good")}, true);
  graph.SetLmState(good);
  EXPECT_NE(graph.Start(), start);
  EXPECT_EQ(graph.ComponentStates(graph.Start()), std::make_pair(0, good));
  EXPECT_NEAR(CostInGraph(graph, {"night"}), 0.981, 0.005);

  const int64_t memory = graph.MemoryUsage();
  const int32_t num_states = graph.NumStates();
  graph.GarbageCollect(memory);
  EXPECT_EQ(graph.NumStates(), num_states);
  graph.GarbageCollect(memory / 2);
  // Trimming also undoes SetLmState, so a caller has to set the context's state again.
  EXPECT_EQ(graph.Start(), start);
  EXPECT_LE(graph.MemoryUsage(), memory / 2);
  EXPECT_LT(graph.NumStates(), num_states);
  EXPECT_NEAR(CostInGraph(graph, {"good"}), 0.992, 0.005);
  graph.GarbageCollect(0);
  EXPECT_EQ(graph.Start(), 0);
  // With nothing cached the start state still counts as a state but takes no memory.
  EXPECT_EQ(graph.NumStates(), 1);
  EXPECT_EQ(graph.MemoryUsage(), 0);

  graph.ExpandFirst(1000);  // more than there are
  const int64_t all = graph.MemoryUsage();
  EXPECT_NEAR(CostInGraph(graph, {"good"}), 0.992, 0.005);
  // An unchanged use shows that the search met no state left to expand.
  EXPECT_EQ(graph.MemoryUsage(), all);
}

TEST(KeyboardDecoderGraphTest, TrimmingDropsWhatNobodyNeeds) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  fst::StdVectorFst extra;
  extra.AddStates(2);
  extra.SetStart(0);
  extra.AddArc(0, StdArc(model.Label("gold"), model.Label("gold"), 9, 1));
  const fst::CompositeLmFst lm(*model.lm, {&extra});
  const MatcherFactory matchers(Sums(*model.lm, 20, 10));
  ComposedKeyboardDecoderGraph graph(*model.lexicon, lm, 0, matchers);
  std::mt19937 random;
  for (int round = 0; round < 300; ++round) {
    const int32_t lm_state = random() % model.lm->NumStates();
    const std::string& word = fixtures::SmallWordCounts()[random() % 18].word;
    ComposedKeyboardDecoderGraph untrimmed(*model.lexicon, lm, 0, matchers);
    untrimmed.SetLmState(lm_state);
    graph.SetLmState(lm_state);
    // The fresh graph is the reference. Both run the same arithmetic, so the costs must be equal
    // to the last bit, not just near.
    ASSERT_EQ(CostInGraph(graph, {word, "world"}), CostInGraph(untrimmed, {word, "world"}));
    if (round % 10 == 0) graph.UpdateLastModel();
    // The limit lies between one byte and all that is in use; the remainder needs a use above
    // zero.
    graph.GarbageCollect(1 + random() % graph.MemoryUsage());
  }
  graph.GarbageCollect(1);
  EXPECT_EQ(graph.NumStates(), 1);
}

TEST(KeyboardDecoderGraphTest, RefusesUnfitModels) {
  const auto model =
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts());
  const fst::CompositeLmFst lm(*model.lm, {});
  const auto sums = Sums(*model.lm, 20, 10);
  const auto valid = [&](const fst::Fst<StdArc>& lexicon, const fst::CompositeLmFst& lm,
                         std::shared_ptr<fst::FastLogAccumulatorData> sums) {
    return ComposedKeyboardDecoderGraph(lexicon, lm, 0, MatcherFactory(sums)).IsValid();
  };
  EXPECT_TRUE(valid(*model.lexicon, lm, sums));
  EXPECT_TRUE(valid(*model.lexicon, lm, nullptr));  // sums its own way
  EXPECT_FALSE(valid(fst::StdVectorFst(*model.lexicon), lm, sums));

  // A lookahead lexicon whose file lacked the reachable labels.
  using Lexicon = speech::CompactOLabelLookAheadFst;
  // Rebuilt from the arcs and the type name without the add-on data: a lookahead FST by its C++
  // type, yet unable to look ahead.
  struct Bare : Lexicon {
    explicit Bare(const Lexicon& lexicon)
        : Lexicon(std::make_shared<Lexicon::Impl>(lexicon.GetFst(), lexicon.Type())) {}
  };
  EXPECT_FALSE(valid(Bare(*model.lexicon), lm, sums));
  EXPECT_FALSE(valid(Bare(*model.lexicon), lm, nullptr));

  fst::StdVectorFst unsorted(*model.lm);
  // Appended behind the arcs of state 0, label 1 breaks the ascending order that matching relies
  // on.
  unsorted.AddArc(0, StdArc(1, 1, 0, 0));
  EXPECT_FALSE(valid(*model.lexicon, fst::CompositeLmFst(unsorted, {}), sums));
}

}  // namespace
}  // namespace keyboard
}  // namespace speech_decoder
