#include "speech/decoder2/word_lattice_backtrace.h"

#include <fst/fstlib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <random>
#include <utility>

#include "speech/decoder2/fst_search.h"
#include "speech/portable/fst/nbest.h"
#include "testing/search-fixture.h"

namespace speech_decoder {
namespace {

using fixtures::TableScoreCache;
using fixtures::VectorDecoderGraph;
using fst::StdArc;
using fst::StdLatticeArc;
using fst::StdVectorFst;

using Lattice = fst::VectorFst<StdLatticeArc>;

constexpr int kFirstKey = 10;
constexpr int kNumKeys = 4;
constexpr int kNumLabels = kFirstKey + kNumKeys;
constexpr int kNumFrames = 5;
constexpr float kTolerance = 4e-3;

// A graph whose arcs without a key make no circle.
StdVectorFst RandomGraph(std::mt19937* random) {
  constexpr int kNumStates = 8;
  const auto below = [random](int n) { return static_cast<int>((*random)() % n); };
  const auto cost = [&] { return below(3000) / 1000.0f; };
  StdVectorFst fst;
  fst.AddStates(kNumStates);
  fst.SetStart(0);
  for (int i = 0; i < 24; ++i) {
    const int from = below(kNumStates);
    const int olabel = below(2) == 0 ? 0 : 1 + below(4);
    if (below(3) > 0) {
      fst.AddArc(from, StdArc(kFirstKey + below(kNumKeys), olabel, cost(), below(kNumStates)));
    } else if (from + 1 < kNumStates) {
      const int to = from + 1 + below(kNumStates - from - 1);
      fst.AddArc(from, StdArc(below(3), olabel, cost(), to));
    }
  }
  for (int i = 0; i < 2; ++i) fst.SetFinal(below(kNumStates), cost());
  return fst;
}

// A search in which each frame is one key.
struct Decoder {
  explicit Decoder(StdVectorFst fst, int num_frames = kNumFrames)
      : graph(std::move(fst)), scores(num_frames, kNumLabels) {
    scores.properties.assign(kNumLabels, keyboard::kDirectAdvance);
    params.set_response(FstSearchParams::WORD_LATTICE);
    params.set_local_beam(1000);
    params.set_lattice_beam(1000);
    params.set_next_pen(0.25);
    params.set_garbage_collect_interval(2);
  }
  WordLatticeBacktraceParams* lattice_params() {
    return params.MutableExtension(WordLatticeBacktraceParams::id);
  }
  Lattice Decode() {
    const FstSearchOptions options(&graph, &scores, &epsilon_words);
    EXPECT_TRUE(search.Initialize(params, options).ok());
    search.Reset();
    for (size_t f = 0; f < scores.frames.size(); ++f) {
      EXPECT_TRUE(search.Update(DecoderFrame(f, f)).ok());
    }
    Lattice lattice;
    search.GetResult(/*final=*/true)->CreateLattice(&lattice);
    return lattice;
  }

  VectorDecoderGraph graph;
  TableScoreCache scores;
  absl::flat_hash_set<int32_t> epsilon_words;
  FstSearchParams params;
  FstSearch search;
};

struct Path {
  std::vector<int> words;
  float cost = 0;
};

template <typename F>
std::vector<Path> ReadPaths(const F& fst) {
  std::vector<Path> paths;
  if (fst.Start() < 0) return paths;
  for (fst::ArcIterator<F> first(fst, fst.Start()); !first.Done(); first.Next()) {
    Path path;
    typename F::Arc arc = first.Value();
    while (true) {
      path.cost += arc.weight.Value();
      if (arc.olabel != 0) path.words.push_back(arc.olabel);
      if (fst.NumArcs(arc.nextstate) == 0) break;
      arc = fst::ArcIterator<F>(fst, arc.nextstate).Value();
    }
    path.cost += fst.Final(arc.nextstate).Value();
    paths.push_back(path);
  }
  return paths;
}

// The first `n` but the one without words: that has no arcs after epsilon removal, and the n-best
// FST passes over it.
std::vector<Path> WithWords(std::vector<Path> paths, size_t n) {
  const auto is_empty = [](const Path& path) { return path.words.empty(); };
  paths.erase(std::remove_if(paths.begin(), paths.end(), is_empty), paths.end());
  if (paths.size() > n) paths.resize(n);
  return paths;
}

std::vector<Path> BestPaths(const Lattice& lattice, int n) {
  const auto nbest = fst::NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  for (int i = 0; i <= n; ++i) nbest->AddNextPath();
  return WithWords(ReadPaths(*nbest), n);
}

// The same by the library: through the composition of all that the frames allow with the graph.
std::vector<Path> ShortestPaths(const Decoder& decoder, int n) {
  StdVectorFst frames, composed, paths;
  const int num_frames = decoder.scores.frames.size();
  frames.AddStates(num_frames + 1);
  frames.SetStart(0);
  frames.SetFinal(num_frames, 0);
  for (int f = 0; f <= num_frames; ++f) {
    for (int l = 1; l < kFirstKey; ++l) {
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
  fst::RmEpsilon(&composed);
  fst::ShortestPath(composed, &paths, n + 1, /*unique=*/true);
  return WithWords(ReadPaths(paths), n);
}

void FillWithRandomCosts(std::mt19937* random, TableScoreCache* scores) {
  const auto cost = [random] { return ((*random)() % 4000) / 1000.0f; };
  for (TableScoreCache::Frame& frame : scores->frames) {
    for (float& c : frame.advance) c = cost();
    for (float& c : frame.special) c = cost();
  }
}

// Each word starts where the one before ended, and the last one ends with the input.
void ExpectWholeTimes(const Lattice& lattice) {
  const auto nbest = fst::NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  std::vector<StdLatticeArc> arcs;
  for (int i = 0; i < 10 && nbest->AddNextPath(&arcs); ++i) {
    int32_t frame = 0;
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
    const auto& c = kCases[round % 5];
    SCOPED_TRACE(testing::Message() << c.name << ", round " << round);
    Decoder decoder(RandomGraph(&random));
    FillWithRandomCosts(&random, &decoder.scores);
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
  EXPECT_GT(num_lattices, 300);
}

TEST(WordLatticeBacktraceTest, HoldsAllPathsWithinTheBeamAndNoOthers) {
  constexpr float kBeam = 4;
  std::mt19937 random(3);
  size_t num_paths = 0;
  for (int round = 0; round < 200; ++round) {
    SCOPED_TRACE(round);
    Decoder decoder(RandomGraph(&random));
    FillWithRandomCosts(&random, &decoder.scores);
    decoder.params.set_lattice_beam(kBeam);
    decoder.lattice_params()->set_remove_epsilon(round % 2 == 0);
    const std::vector<Path> expected = ShortestPaths(decoder, 30);
    if (expected.empty()) continue;
    Lattice lattice = decoder.Decode();
    const std::vector<Path> paths = BestPaths(lattice, 30);
    const float limit = decoder.search.GetResult(/*final=*/true)->best_cost() + kBeam;
    for (size_t i = 0; i < expected.size() && expected[i].cost < limit; ++i) {
      ASSERT_LT(i, paths.size());
      ASSERT_NEAR(paths[i].cost, expected[i].cost, kTolerance);
      ++num_paths;
    }
    const int num_states = lattice.NumStates();
    fst::Prune(&lattice, fst::StdLatticeWeight(kBeam + kTolerance, 0));
    EXPECT_EQ(lattice.NumStates(), num_states);
  }
  EXPECT_GT(num_paths, 1000);
}

TEST(WordLatticeBacktraceTest, KeepsTheBestPathWhateverTheBeam) {
  for (const float beam : {-1.0f, 0.0f}) {
    std::mt19937 random(11);
    for (int round = 0; round < 100; ++round) {
      Decoder decoder(RandomGraph(&random));
      FillWithRandomCosts(&random, &decoder.scores);
      decoder.params.set_lattice_beam(beam);
      decoder.params.set_garbage_collect_interval(1);
      const std::vector<Path> expected = ShortestPaths(decoder, 1);
      const std::vector<Path> paths = BestPaths(decoder.Decode(), 1);
      const float best_cost = decoder.search.GetResult(/*final=*/true)->best_cost();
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
  Decoder decoder(graph, 2);
  Lattice lattice = decoder.Decode();
  EXPECT_EQ(lattice.NumStates(), 1);
  EXPECT_FLOAT_EQ(lattice.Final(lattice.Start()).Value(), 1);

  decoder.lattice_params()->set_use_input_labels(true);
  lattice = decoder.Decode();
  ASSERT_EQ(lattice.NumStates(), 3);
  const StdLatticeArc arc = fst::ArcIterator<Lattice>(lattice, 1).Value();
  EXPECT_EQ(arc.ilabel, kFirstKey + 1);
  EXPECT_EQ(arc.olabel, 0);
  EXPECT_EQ(arc.weight.end_frame, 2);
}

}  // namespace
}  // namespace speech_decoder
