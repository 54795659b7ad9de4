/*
 * Compares the lattices and tokens of a search with an exhaustive walk over small random graphs,
 * then drives the backtraces by hand. A LatticeDecoder brings graph, key costs and parameters
 * together. PairLm and MeanCombiner, held by one RescoringComponents, serve both the walk and the
 * search, so both weigh a word alike. The tests without a decoder call Initialize and StartTrace
 * first and then hand Extend its total costs and frames as plain numbers.
 */
#include <fst/shortest-distance.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <memory>
#include <random>
#include <set>

#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/internal/prospective_backtrace.h"
#include "speech/decoder2/rescoring/rescoring_components.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "testing/lattice-fixture.h"

namespace speech_decoder {
namespace {

using fixtures::BestPaths;
using fixtures::kFirstKey;
using fixtures::kTolerance;
using fixtures::LatticeDecoder;
using fixtures::Path;
using fst::StdArc;
using fst::StdVectorFst;

// Both index `last_words_`, where they stand for word 0. A word costs the same after either but
// leads to different states, since the state is part of the key in `states_`.
constexpr int kContext = 0, kUnknownHistory = 1;

// A state for every sequence of words; costs depend on the last two words.
class PairLm : public RescoringLm {
 public:
  explicit PairLm(int unknown_word) : unknown_word_(unknown_word), last_words_(2) {}

  int32_t ContextState() const override { return kContext; }
  int32_t InitialState() const override { return kUnknownHistory; }
  void Reset() override { ++num_resets; }
  bool ScoreNextWord(int32_t state, int32_t label, float /*cost*/, std::vector<float>* scores,
                     int32_t* next_state) override {
    if (label == unknown_word_) return false;
    // After word 3, label 2 costs (3 * 7 + 2 * 5) % 11 = 9. Order matters: label 3 after word 2
    // costs 7.
    scores->assign(1, (last_words_[state] * 7 + label * 5) % 11);
    // The size is read before the push below, so a new state's number is the index its word will
    // get, 2 for the first. A known pair keeps its number and adds nothing.
    const auto next = states_.try_emplace({state, label}, static_cast<int>(last_words_.size()));
    if (next.second) last_words_.push_back(label);
    *next_state = next.first->second;
    return true;
  }

  int num_resets = 0;

 protected:
  util::Status InitializeLm(const RescoringLmParams&) override { return util::Status(); }

 private:
  const int unknown_word_;
  std::map<std::pair<int, int>, int> states_;
  std::vector<int> last_words_;  // by state
};

// The mean of both costs.
class MeanCombiner : public WeightCombiner {
 public:
  MeanCombiner() : WeightCombiner({"pairs"}, {WeightCombinationParams()}, 0) {}
  std::pair<int32_t, float> Combine(float lattice, const std::vector<float>& scores) override {
    // A lattice cost of 4 and a model cost of 9 make 6.5.
    return {0, (lattice + scores[0]) / 2};
  }
};

// Walks all paths, with every word rescored, and keeps the best cost of each sequence of words.
class AllPaths {
 public:
  // `unknown_words`: whether a path may go on after one.
  AllPaths(const LatticeDecoder& decoder, bool unknown_words)
      : decoder_(decoder), unknown_words_(unknown_words) {
    Walk(0, decoder.graph.Start(), kContext, 0, 0);
  }

  std::vector<Path> Best(size_t n) const {
    std::vector<Path> paths;
    for (const auto& cost : costs_) paths.push_back({cost.first, cost.second});
    std::sort(paths.begin(), paths.end(),
              [](const Path& a, const Path& b) { return a.cost < b.cost; });
    return fixtures::WithWords(paths, n);
  }
  // Infinite for what is no path.
  float Cost(const std::vector<int>& words) const {
    const auto found = costs_.find(words);
    return found == costs_.end() ? INFINITY : found->second;
  }

 private:
  // `word_cost`: what the graph has charged since the last word.
  void Walk(size_t frame, int state, int lm_state, float cost, float word_cost) {
    // The recursion has no bound of its own: arcs with labels below kFirstKey use up no frame, so
    // a graph with a circle of them would keep it going for ever.
    const auto& scores = decoder_.scores.frames;
    const auto& graph = static_cast<const StdVectorFst&>(decoder_.graph.fst());
    // Graph costs after the last word still wait in `word_cost` and are added here. A state that
    // is not final has an infinite weight, so its total fails the test below.
    const float total = cost + word_cost + graph.Final(state).Value();
    if (frame == scores.size() && total != INFINITY) {
      // Several ways through the graph can spell the same words: the first sets the cost, cheaper
      // ones lower it.
      float& best = costs_.try_emplace(words_, total).first->second;
      best = std::min(best, total);
    }
    for (fst::ArcIterator<StdVectorFst> arcs(graph, state); !arcs.Done(); arcs.Next()) {
      const StdArc& arc = arcs.Value();
      size_t next_frame = frame;
      float key_cost = 0;
      if (arc.ilabel >= kFirstKey) {
        if (frame == scores.size()) continue;
        // Reads the scores of the current frame, then moves on to the next.
        key_cost = scores[next_frame++].advance[arc.ilabel] + decoder_.params.next_pen();
      } else if (arc.ilabel > 0) {
        // Such an arc takes no frame and is charged from the one used last, or from frame 0 before
        // any key: at frame 3 the scores are those of index 2.
        key_cost = scores[frame == 0 ? 0 : frame - 1].special[arc.ilabel - 1];
      }
      float graph_cost = word_cost + arc.weight.Value();
      // Key costs are settled at once while graph costs wait in `word_cost`: only the graph's
      // share of a word is given to the model, and arcs before the label may have charged part of
      // it.
      if (arc.olabel == 0) {
        Walk(next_frame, arc.nextstate, lm_state, cost + key_cost, graph_cost);
        continue;
      }
      int next = 0;
      if (decoder_.rescoring != nullptr &&
          !decoder_.rescoring->Rescore(lm_state, arc.olabel, &graph_cost, &next)) {
        // A refusal leaves `graph_cost` as it was, so a path that goes on pays the graph's own
        // price and continues from the unknown history.
        if (!unknown_words_) continue;
        next = kUnknownHistory;
      }
      // One vector serves the whole recursion, so the push must be undone before the next arc is
      // tried.
      words_.push_back(arc.olabel);
      Walk(next_frame, arc.nextstate, next, cost + key_cost + graph_cost, 0);
      words_.pop_back();
    }
  }

  const LatticeDecoder& decoder_;
  const bool unknown_words_;
  std::vector<int> words_;
  std::map<std::vector<int>, float> costs_;
};

// A random graph as a lookahead composition makes it: arcs to odd states have no word but charge a
// part of one beforehand, always the same at one state.
StdVectorFst RandomPushedGraph(std::mt19937* random) {
  StdVectorFst graph = fixtures::RandomGraph(random);
  // Even states have charged nothing, state 3 has charged 0.75.
  const auto charged = [&](int s) { return s % 2 == 0 ? 0 : s / 4.0f; };
  for (int s = 0; s < graph.NumStates(); ++s) {
    for (fst::MutableArcIterator<StdVectorFst> arcs(&graph, s); !arcs.Done(); arcs.Next()) {
      StdArc arc = arcs.Value();
      const bool is_word = arc.nextstate % 2 == 0;
      const float cost = is_word ? arc.weight.Value() : charged(arc.nextstate);
      arc.olabel = is_word ? 1 + arc.ilabel % 4 : 0;
      // What was charged on the way to `s` is taken off again, so the costs up to a word add up to
      // its own weight. With a weight of 2 behind state 3, a path from state 0 pays 0.75 and then
      // 1.25.
      arc.weight = cost - charged(s);
      arcs.SetValue(arc);
    }
  }
  return graph;
}

TEST(RescoredLatticeTest, HoldsTheBestPathsOfAll) {
  // RandomPushedGraph makes words 1 to 4, so with 99 the model knows every one, while the cases
  // with 2 make it refuse a word that does occur.
  constexpr int kNoWord = 99;
  const struct {
    const char* name;
    FstSearchParams::ResponseType response;
    bool rescores;
    int unknown_word;
    int num_paths;  // that the lattice is sure to hold
  } kCases[] = {
      {"history lattice", FstSearchParams::RESCORED_WORD_LATTICE, true, kNoWord, 20},
      {"history lattice, unknown words", FstSearchParams::RESCORED_WORD_LATTICE, true, 2, 20},
      {"history lattice, not rescored", FstSearchParams::RESCORED_WORD_LATTICE, false, kNoWord, 20},
      {"token sets", FstSearchParams::WORD_TOKEN_LATTICE, true, kNoWord, 20},
      {"token sets, unknown words", FstSearchParams::WORD_TOKEN_LATTICE, true, 2, 20},
      {"token sets, not rescored", FstSearchParams::WORD_TOKEN_LATTICE, false, kNoWord, 1},
      {"phonemes", FstSearchParams::WORD_TOKEN_PHONEME_LATTICE, false, kNoWord, 1},
  };
  for (const auto& c : kCases) {
    // Seeded anew for each case, and all draws of a round come before its `continue`, so every
    // case meets the same graphs and costs.
    std::mt19937 random(11);
    int num_lattices = 0;
    for (int round = 0; round < 100; ++round) {
      SCOPED_TRACE(testing::Message() << c.name << ", round " << round);
      // The walk grows exponentially with the frames, so there are few.
      LatticeDecoder decoder(RandomPushedGraph(&random), /*num_frames=*/4);
      fixtures::FillWithRandomCosts(&random, &decoder.scores);
      decoder.params.set_response(c.response);
      // FindPlace gives up a history only when a trace holds this many, so a high limit keeps the
      // runners-up that are compared below.
      decoder.params.set_num_word_tokens(2000);
      auto lm = std::make_unique<PairLm>(c.unknown_word);
      // Moving the pointer leaves the model where it is, so this reference stays good while
      // `rescoring` lives.
      const PairLm& the_lm = *lm;
      RescoringComponents rescoring(std::move(lm), std::make_unique<MeanCombiner>());
      if (c.rescores) decoder.rescoring = &rescoring;

      // The walk numbers the model's states before the search does. PairLm's Reset only counts, so
      // the numbers still hold during decoding. Only the history lattice goes on after a refused
      // word; in the other cases such paths are left out of the expectation.
      const AllPaths all(decoder, c.response == FstSearchParams::RESCORED_WORD_LATTICE);
      const std::vector<Path> expected = all.Best(c.num_paths);
      // Skips rounds without a path and those in which saying nothing is cheaper than the best
      // words.
      if (expected.empty() || all.Cost({}) < expected[0].cost) continue;
      ++num_lattices;
      const std::vector<Path> paths = BestPaths(decoder.Decode(), 20);
      ASSERT_GE(paths.size(), expected.size());
      for (size_t i = 0; i < expected.size(); ++i) {
        ASSERT_NEAR(paths[i].cost, expected[i].cost, kTolerance) << i;
      }
      // Words are compared for the best path alone; further down, paths of nearly equal cost may
      // change places.
      EXPECT_EQ(paths[0].words, expected[0].words);
      // A path may cost more than the optimum for its words but not less. As Cost is infinite for
      // words that no path spells, this also catches invented sequences.
      for (const Path& path : paths) EXPECT_GE(path.cost, all.Cost(path.words) - kTolerance);
      for (const auto& token : decoder.search.GetBestTokens(9, kAll)) {
        EXPECT_LT(token.first->cost, 1e20f);  // none whose words the model refused
      }
      // Decoding resets the model once; the walk before it does not.
      EXPECT_EQ(the_lm.num_resets, c.rescores ? 1 : 0);
    }
    // Guards against a test that passes because nearly all rounds were skipped.
    EXPECT_GT(num_lattices, 50);
  }
}

// Whatever is merged, dropped and collected on the way: the best path of the lattice is that of the
// search.
TEST(RescoredLatticeTest, BestPathCostsWhatTheSearchSays) {
  constexpr FstSearchParams::ResponseType kResponses[] = {
      FstSearchParams::WORD_LATTICE, FstSearchParams::RESCORED_WORD_LATTICE,
      FstSearchParams::WORD_TOKEN_LATTICE, FstSearchParams::WORD_TOKEN_PHONEME_LATTICE};
  std::mt19937 random(5);
  // The digits of `round` choose the settings, and all 128 combinations come up at least six
  // times. Round 101, for example, gives 101 % 4 = 1, the history lattice; 25 % 4 = 1, so two
  // tokens; 6 % 2 = 0, no input labels; 3 % 2 = 1, rescoring; and 1 % 2 = 1, omissions.
  for (int round = 0; round < 800; ++round) {
    SCOPED_TRACE(round);
    LatticeDecoder decoder(fixtures::RandomGraph(&random));
    fixtures::FillWithRandomCosts(&random, &decoder.scores);
    decoder.params.set_response(kResponses[round % 4]);
    decoder.params.set_num_word_tokens(1 + round / 4 % 4);
    // A short interval and a narrow beam put collections to work in the middle of the search,
    // while traces still share histories.
    decoder.params.set_garbage_collect_interval(1);
    decoder.params.set_lattice_beam(2);
    decoder.params.add_lattice_exclude_words(3);
    decoder.lattice_params()->set_use_input_labels(round / 16 % 2 == 1);
    RescoringComponents rescoring(std::make_unique<PairLm>(99), std::make_unique<MeanCombiner>());
    if (round / 32 % 2 == 1) decoder.rescoring = &rescoring;
    const bool omits = round / 64 % 2 == 1;
    if (omits) {
      decoder.params.MutableExtension(keyboard::KeyboardFstDecoderParams::id)
          ->set_omission_cost(0.1);
    }

    const fixtures::Lattice lattice = decoder.Decode();
    const float best_cost = decoder.search.GetResult(/*final=*/true)->best_cost();
    // The search found nothing to compare with.
    if (best_cost == 1e20f) continue;
    std::vector<fst::StdLatticeWeight> distance;
    // In reverse, each entry is the cost from that state to the end, so the entry of the start
    // state is the cost of the best whole path.
    fst::ShortestDistance(lattice, &distance, /*reverse=*/true);
    // Has to come before the indexing below: an empty lattice has no start state, and kNoStateId
    // is negative.
    ASSERT_NE(lattice.Start(), fst::kNoStateId);
    const float lattice_cost = distance[lattice.Start()].Value();
    EXPECT_LE(lattice_cost, best_cost + kTolerance);
    // A token that already left out a key has missed what reached its place later in the frame.
    if (!omits) {
      EXPECT_GE(lattice_cost, best_cost - kTolerance);
    }
    // The excluded word 3 is looked for only in the token lattice.
    if (kResponses[round % 4] != FstSearchParams::WORD_TOKEN_LATTICE) continue;
    for (const Path& path : BestPaths(lattice, 5)) {
      EXPECT_EQ(std::count(path.words.begin(), path.words.end(), 3), 0);
    }
  }
}

// `omitted_letter` shares the histories of `word`, but its `prev` is `letter`, which the last
// Extend leads back to `other_word`. Following `prev` alone would therefore miss `word`, and a
// collection could release histories that are still needed.
TEST(RescoredLatticeTest, CollectionsSpareSharedHistories) {
  RescoredWordLatticeBacktrace backtrace(/*rescoring=*/nullptr);
  backtrace.Initialize(FstSearchParams());
  Trace* const start = backtrace.StartTrace(0);
  start->cost = 0;
  Trace* const word = backtrace.Extend(start, nullptr, kFirstKey, 5, 0, 1, 1);
  Trace* const other_word = backtrace.Extend(start, nullptr, kFirstKey, 6, 0, 1, 1);
  Trace* const letter = backtrace.Extend(word, nullptr, kFirstKey, 0, 0, 3, 2);
  Trace* const omitted_letter = backtrace.Extend(letter, nullptr, kFirstKey, 0, 0, 4, 2);
  backtrace.Extend(other_word, letter, kFirstKey, 0, 0, 2, 2);  // a better way to the letter

  backtrace.MarkActive(omitted_letter);
  backtrace.Sweep(backtrace.lattice_beam());
  // Word 5 costs 1, the two steps after it 3, and this last one 1.
  EXPECT_EQ(backtrace.Extend(omitted_letter, nullptr, kFirstKey, 7, 0, 5, 3)->cost, 5);
}

// A one-letter word whose key was left out leads back to where it began.
TEST(RescoredLatticeTest, WordsThatGoInACircleAddNothing) {
  RescoredWordLatticeBacktrace backtrace(/*rescoring=*/nullptr);
  FstSearchParams params;
  params.set_num_word_tokens(20);
  backtrace.Initialize(params);
  Trace* const start = backtrace.StartTrace(0);
  start->cost = 0;
  Trace* const word = backtrace.Extend(start, nullptr, kFirstKey, 5, 0, 1, 1);
  // Costs more than word 5 but has other words, so it gets a place of its own beside it.
  backtrace.Extend(start, word, kFirstKey, 6, 0, 2, 1);
  Trace* const omitted_key = backtrace.Extend(word, nullptr, kFirstKey, 0, 0, 3, 1);
  // The predecessor of `omitted_key` is `word` itself, so Extend must return it unchanged.
  // Otherwise the sequences 5 7 and 6 7 would join, and the lattice below would have more than two
  // paths.
  EXPECT_EQ(backtrace.Extend(omitted_key, word, 0, 7, 0, 4, 1), word);

  fixtures::Lattice lattice;
  ASSERT_TRUE(backtrace.CreateLattice({word}, &lattice));
  const std::vector<Path> paths = BestPaths(lattice, 10);
  ASSERT_EQ(paths.size(), 2);
  EXPECT_EQ(paths[0].words, std::vector<int>{5});
  EXPECT_EQ(paths[1].words, std::vector<int>{6});
}

// Each state of the graph is one of the lexicon.
struct LexiconInfo : DecoderGraphInfo {
  bool HasLmStates() const override { return true; }
  std::pair<int32_t, int32_t> ComponentStates(int32_t state) const override { return {state, 0}; }
  int32_t LmSubmodel(int32_t) const override { return 0; }
};

// Expects successor 0 at the start of a text and the successors 1 and 2 after any word.
struct TwoSuccessors : ProspectiveReachability::SuccessorModel {
  void GetSuccessors(int32_t model_state, std::vector<int32_t>* successors) const override {
    ++num_calls;
    if (model_state == kContext) {
      // Only 0 names one of the three ranges in the test; -1 and 7 lie outside and must be passed
      // over.
      successors->insert(successors->end(), {0, -1, 7});
    } else {
      // Out of order, and their ranges overlap, so the answer has to merge them.
      successors->insert(successors->end(), {2, 1});
    }
  }
  mutable int num_calls = 0;
};

TEST(ProspectiveBacktraceTest, KnowsWhatMayFollow) {
  // Each pair is a half-open range of positions in `states`. Successor 0 covers 0 and 5; successor
  // 1 covers 9 and 3; successor 2 covers 3, 4 and 3. After a word, 1 and 2 together give 3, 4 and
  // 9.
  const std::vector<std::pair<int32_t, int32_t>> ranges = {{0, 2}, {2, 4}, {3, 6}};
  const std::vector<int32_t> states = {0, 5, 9, 3, 4, 3};
  const TwoSuccessors model;
  const LexiconInfo info;
  RescoringComponents rescoring(std::make_unique<PairLm>(99), std::make_unique<MeanCombiner>());
  ProspectiveReachability reachability(&ranges, &states, &model, /*enabled=*/true);
  ProspectiveBacktrace backtrace(&rescoring, &reachability, &info);
  backtrace.Initialize(FstSearchParams());
  EXPECT_TRUE(backtrace.UsesProspectivePruning());

  const auto expected_states = [&](const Trace* trace) {
    std::vector<int> expected;
    for (int s = 0; s < 12; ++s) {
      if (backtrace.IsProspective(trace, s)) expected.push_back(s);
    }
    return expected;
  };
  Trace* const start = backtrace.StartTrace(0);
  start->cost = 0;
  Trace* const letter = backtrace.Extend(start, nullptr, kFirstKey, 0, 1, 1, 1);
  Trace* const word = backtrace.Extend(letter, nullptr, kFirstKey, 4, 1, 2, 2);
  EXPECT_EQ(expected_states(start), std::vector<int>{5});  // 0 never counts
  EXPECT_EQ(expected_states(letter), std::vector<int>{5});
  EXPECT_EQ(expected_states(word), (std::vector<int>{3, 4, 9}));
  // One call for the context and one for the history after the word: `letter` has the model state
  // of `start`, and repeated questions are answered from what is kept.
  EXPECT_EQ(model.num_calls, 2);

  backtrace.MarkActive(word);
  backtrace.Sweep(backtrace.lattice_beam());
  EXPECT_EQ(expected_states(word), (std::vector<int>{3, 4, 9}));
  reachability.Lookup(kContext);  // was released
  // The one new call comes from Lookup. The set of the marked `word` outlived the collection, or
  // the check before it would have added another.
  EXPECT_EQ(model.num_calls, 3);
  fixtures::Lattice lattice;
  EXPECT_TRUE(backtrace.CreateLattice({word}, &lattice));

  ProspectiveReachability disabled(&ranges, &states, &model, /*enabled=*/false);
  ProspectiveBacktrace idle(&rescoring, &disabled, &info);
  idle.Initialize(FstSearchParams());
  EXPECT_FALSE(idle.UsesProspectivePruning());
  // State 5, which a start trace allows above, is refused here, as no sets are looked up.
  EXPECT_FALSE(idle.IsProspective(idle.StartTrace(0), 5));
}

}  // namespace
}  // namespace speech_decoder
