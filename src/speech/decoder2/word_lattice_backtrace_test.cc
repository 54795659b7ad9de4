/*
 * Checks decoded lattices against a second search, which the FST library does on the same random
 * graph and costs. In a random round the costs are filled in first, since ShortestPaths and the
 * decoder both read them; then the options are set, and Decode makes the lattice that BestPaths
 * reads. Costs, where compared, are held to kTolerance, and words are compared for the best path
 * alone. The last two tests use small graphs written out by hand.
 */
#include "speech/decoder2/word_lattice_backtrace.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <random>

#include "testing/lattice-fixture.h"

namespace speech_decoder {
namespace {

using fixtures::BestPaths;
using fixtures::kFirstKey;
using fixtures::kNumFrames;
using fixtures::kNumLabels;
using fixtures::kTolerance;
using fixtures::Lattice;
using fixtures::LatticeDecoder;
using fixtures::Path;
using fixtures::RandomGraph;
using fst::StdArc;
using fst::StdLatticeArc;
using fst::StdVectorFst;

// The best paths by the library: through the composition of all that the frames allow with the
// graph.
std::vector<Path> ShortestPaths(const LatticeDecoder& decoder, int n) {
  // State f of `frames` stands for f frames consumed. Labels below kFirstKey loop without
  // consuming one, while the others lead on to f + 1, so 2 frames make 3 states, of which the last
  // is final.
  StdVectorFst frames, composed, paths;
  const int num_frames = decoder.scores.frames.size();
  frames.AddStates(num_frames + 1);
  frames.SetStart(0);
  frames.SetFinal(num_frames, 0);
  for (int f = 0; f <= num_frames; ++f) {
    for (int l = 1; l < kFirstKey; ++l) {
      // The frame consumed last gives these costs: at state 3 that is frame 2. State 0 has none
      // behind it and takes frame 0, as state 1 does.
      const float cost = decoder.scores.frames[std::max(f - 1, 0)].special[l - 1];
      frames.AddArc(f, StdArc(l, l, cost, f));
    }
    for (int l = kFirstKey; l < kNumLabels && f < num_frames; ++l) {
      const float cost = decoder.scores.frames[f].advance[l] + decoder.params.next_pen();
      frames.AddArc(f, StdArc(l, l, cost, f + 1));
    }
  }
  StdVectorFst graph(decoder.graph.fst());
  fst::ArcSort(&graph, fst::ILabelCompare<StdArc>());
  fst::Compose(frames, graph, &composed);
  fst::Project(&composed, fst::PROJECT_OUTPUT);
  // Must precede ShortestPath, whose unique option treats epsilon as a label like others: the same
  // words with different epsilons between them would count as several paths.
  fst::RmEpsilon(&composed);
  fst::ShortestPath(composed, &paths, n + 1, /*unique=*/true);
  return fixtures::WithWords(fixtures::ReadPaths(paths), n);
}

// Each word starts where the one before ended, and the last one ends with the input.
void ExpectWholeTimes(const Lattice& lattice) {
  const auto nbest = fst::NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  std::vector<StdLatticeArc> arcs;
  for (int i = 0; i < 10 && nbest->AddNextPath(&arcs); ++i) {
    int32_t frame = 0;
    // Compares all arcs but the last. Of three arcs, the first must start at 0 and the second
    // where the first ended, and the second must end no later than kNumFrames.
    for (size_t a = 0; a + 1 < arcs.size(); ++a) {
      EXPECT_EQ(arcs[a].weight.start_frame, frame);
      frame = arcs[a].weight.end_frame;
    }
    EXPECT_LE(frame, kNumFrames);
  }
}

TEST(WordLatticeBacktraceTest, HoldsTheShortestPaths) {
  const struct {
    const char* name;
    bool remove_epsilon, determinize, minimize, preserve_time;
    int num_paths;  // determinisation limits the number of states, and so that of the paths
  } kCases[] = {
      {"as by default", true, false, false, true, 30},
      {"without times", true, false, false, false, 30},
      {"determinised", true, true, false, true, 5},
      {"determinised without times", true, true, true, false, 5},
      {"only pruned", false, false, false, true, 30},
  };
  std::mt19937 random(11);
  int num_lattices = 0;
  for (int round = 0; round < 400; ++round) {
    // Each row gets 80 of the 400 rounds. The 5 is the number of rows and must grow with them, or
    // a new row is never run.
    const auto& c = kCases[round % 5];
    SCOPED_TRACE(testing::Message() << c.name << ", round " << round);
    LatticeDecoder decoder(RandomGraph(&random));
    fixtures::FillWithRandomCosts(&random, &decoder.scores);
    decoder.lattice_params()->set_remove_epsilon(c.remove_epsilon);
    decoder.lattice_params()->set_determinize(c.determinize);
    decoder.lattice_params()->set_minimize(c.minimize);
    decoder.lattice_params()->set_preserve_time(c.preserve_time);

    const std::vector<Path> expected = ShortestPaths(decoder, c.num_paths);
    if (expected.empty()) continue;
    ++num_lattices;
    const Lattice lattice = decoder.Decode();
    const std::vector<Path> paths = BestPaths(lattice, c.num_paths);
    ASSERT_EQ(paths.size(), expected.size());
    for (size_t i = 0; i < expected.size(); ++i) {
      ASSERT_NEAR(paths[i].cost, expected[i].cost, kTolerance);
    }
    EXPECT_EQ(paths[0].words, expected[0].words);
    if (c.preserve_time) ExpectWholeTimes(lattice);
  }
  // Rounds without an expected path are skipped, so this makes sure that enough were compared.
  EXPECT_GT(num_lattices, 300);
}

TEST(WordLatticeBacktraceTest, HoldsAllPathsWithinTheBeamAndNoOthers) {
  constexpr float kBeam = 4;
  std::mt19937 random(3);
  size_t num_paths = 0;
  for (int round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    LatticeDecoder decoder(RandomGraph(&random));
    fixtures::FillWithRandomCosts(&random, &decoder.scores);
    decoder.params.set_lattice_beam(kBeam);
    decoder.lattice_params()->set_remove_epsilon(round % 2 == 0);
    const std::vector<Path> expected = ShortestPaths(decoder, 30);
    if (expected.empty()) continue;
    Lattice lattice = decoder.Decode();
    const std::vector<Path> paths = BestPaths(lattice, 30);
    // The loop below stops at the first expected path that reaches this limit: with a best cost of
    // 3, it compares those below 7. It relies on `expected` running from cheap to dear.
    const float limit = decoder.search.GetResult(/*final=*/true)->best_cost() + kBeam;
    for (size_t i = 0; i < expected.size() && expected[i].cost < limit; ++i) {
      ASSERT_LT(i, paths.size());
      ASSERT_NEAR(paths[i].cost, expected[i].cost, kTolerance);
      ++num_paths;
    }
    const int num_states = lattice.NumStates();
    // A state on no path within the beam would be removed here and lower the count. This changes
    // the lattice, so its paths are read before.
    fst::Prune(&lattice, fst::StdLatticeWeight(kBeam + kTolerance, 0));
    EXPECT_EQ(lattice.NumStates(), num_states);
  }
  EXPECT_GT(num_paths, 1000);
}

TEST(WordLatticeBacktraceTest, KeepsTheBestPathWhateverTheBeam) {
  for (const float beam : {-1.0f, 0.0f}) {
    // Seeded anew for each beam, so that both meet the same graphs and costs.
    std::mt19937 random(11);
    for (int round = 0; round < 100; ++round) {
      LatticeDecoder decoder(RandomGraph(&random));
      fixtures::FillWithRandomCosts(&random, &decoder.scores);
      decoder.params.set_lattice_beam(beam);
      decoder.params.set_garbage_collect_interval(1);
      const std::vector<Path> expected = ShortestPaths(decoder, 1);
      const std::vector<Path> paths = BestPaths(decoder.Decode(), 1);
      const float best_cost = decoder.search.GetResult(/*final=*/true)->best_cost();
      // When the cheapest path of all has no words, it is not in `expected`, and so narrow a beam
      // need not keep the dearer one that is.
      if (expected.empty() || expected[0].cost > best_cost + kTolerance) continue;  // without words
      ASSERT_EQ(paths.size(), 1) << round;
      EXPECT_EQ(paths[0].words, expected[0].words);
    }
  }
}

TEST(WordLatticeBacktraceTest, PathWithoutWordsAndWithInputLabels) {
  StdVectorFst graph;
  graph.AddStates(3);
  graph.SetStart(0);
  graph.SetFinal(2, 0.5);
  graph.AddArc(0, StdArc(kFirstKey, 0, 0, 1));
  graph.AddArc(1, StdArc(kFirstKey + 1, 0, 0, 2));
  LatticeDecoder decoder(graph, 2);
  Lattice lattice = decoder.Decode();
  EXPECT_EQ(lattice.NumStates(), 1);
  // The graph's final cost gives 0.5 of this; its arcs cost nothing, so the rest is added in
  // decoding.
  EXPECT_FLOAT_EQ(lattice.Final(lattice.Start()).Value(), 1);

  decoder.lattice_params()->set_use_input_labels(true);
  lattice = decoder.Decode();
  ASSERT_EQ(lattice.NumStates(), 3);
  const StdLatticeArc arc = fst::ArcIterator<Lattice>(lattice, 1).Value();
  EXPECT_EQ(arc.ilabel, kFirstKey + 1);
  EXPECT_EQ(arc.olabel, 0);
  EXPECT_EQ(arc.weight.end_frame, 2);
}

// Determinisation needs one output for each input.
TEST(WordLatticeBacktraceTest, KeysWithTwoWordsKeepBoth) {
  StdVectorFst graph;
  graph.AddStates(2);
  graph.SetStart(0);
  graph.SetFinal(1, 0);
  graph.AddArc(0, StdArc(kFirstKey, 1, 0, 1));
  graph.AddArc(0, StdArc(kFirstKey, 2, 0.5, 1));
  for (const bool preserve_time : {false, true}) {
    LatticeDecoder decoder(graph, 1);
    decoder.lattice_params()->set_use_input_labels(true);
    decoder.lattice_params()->set_determinize(true);
    decoder.lattice_params()->set_preserve_time(preserve_time);
    // Asks for one more than there are, so that a surplus path would show as well.
    EXPECT_EQ(BestPaths(decoder.Decode(), 3).size(), 2);
  }
}

}  // namespace
}  // namespace speech_decoder
