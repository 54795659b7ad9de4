/*
 * Runs a lattice search over small graphs and turns its lattices into plain lists of words and
 * costs that can be compared. A `LatticeDecoder` holds the graph, the score table and the search;
 * parameters and scores may be changed until `Decode`, which passes in the frames in order and
 * returns the lattice. `BestPaths` unrolls such a lattice through an n-best FST and reads it with
 * `ReadPaths`.
 */
#ifndef TESTING_LATTICE_FIXTURE_H_
#define TESTING_LATTICE_FIXTURE_H_

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <utility>
#include <vector>

#include "speech/decoder2/fst_search.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/portable/fst/nbest.h"
#include "testing/search-fixture.h"

namespace fixtures {

using Lattice = fst::VectorFst<fst::StdLatticeArc>;
using fst::StdArc;
using fst::StdVectorFst;
using speech_decoder::FstSearchParams;

// Keys are the labels 10 to 13. The score table has a column for each label from 0, hence 14 in
// all.
constexpr int kFirstKey = 10;
constexpr int kNumKeys = 4;
constexpr int kNumLabels = kFirstKey + kNumKeys;
constexpr int kNumFrames = 5;
constexpr float kTolerance = 4e-3;

// A graph whose arcs without a key make no circle.
inline StdVectorFst RandomGraph(std::mt19937* random) {
  constexpr int kNumStates = 8;
  const auto below = [random](int n) { return static_cast<int>((*random)() % n); };
  const auto cost = [&] { return below(3000) / 1000.0f; };
  StdVectorFst fst;
  fst.AddStates(kNumStates);
  fst.SetStart(0);
  for (int i = 0; i < 24; ++i) {
    const int from = below(kNumStates);
    const int olabel = below(2) == 0 ? 0 : 1 + below(4);
    // Two arcs in three take a key and may lead anywhere, even back to where they start.
    if (below(3) > 0) {
      fst.AddArc(from, StdArc(kFirstKey + below(kNumKeys), olabel, cost(), below(kNumStates)));
    } else if (from + 1 < kNumStates) {
      // Leads to a higher state only, which rules out circles: from state 5 of 8, `below(2)` gives
      // state 6 or 7. The last state is left out above, since `below(0)` would divide by zero.
      const int to = from + 1 + below(kNumStates - from - 1);
      fst.AddArc(from, StdArc(below(3), olabel, cost(), to));
    }
  }
  // Both draws may hit the same state, which then keeps the second cost.
  for (int i = 0; i < 2; ++i) fst.SetFinal(below(kNumStates), cost());
  return fst;
}

// A search for lattices in which each frame is one key.
struct LatticeDecoder {
  explicit LatticeDecoder(StdVectorFst fst, int num_frames = kNumFrames)
      : graph(std::move(fst)), scores(num_frames, kNumLabels) {
    scores.properties.assign(kNumLabels, speech_decoder::keyboard::kDirectAdvance);
    params.set_response(FstSearchParams::WORD_LATTICE);
    params.set_local_beam(1000);
    params.set_lattice_beam(1000);
    params.set_next_pen(0.25);
    params.set_garbage_collect_interval(2);
  }
  speech_decoder::WordLatticeBacktraceParams* lattice_params() {
    return params.MutableExtension(speech_decoder::WordLatticeBacktraceParams::id);
  }
  Lattice Decode() {
    speech_decoder::FstSearchOptions options(&graph, &scores, &epsilon_words);
    options.rescoring = rescoring;
    // A failed expectation is recorded but does not return, so the later calls run all the same.
    EXPECT_TRUE(search.Initialize(params, options).ok());
    search.Reset();
    for (size_t f = 0; f < scores.frames.size(); ++f) {
      EXPECT_TRUE(search.Update(speech_decoder::DecoderFrame(f, f)).ok());
    }
    Lattice lattice;
    search.GetResult(/*final=*/true)->CreateLattice(&lattice);
    return lattice;
  }

  VectorDecoderGraph graph;
  TableScoreCache scores;
  absl::flat_hash_set<int32_t> epsilon_words;
  FstSearchParams params;
  // Not owned. Read when `Decode` starts, so set it before.
  speech_decoder::RescoringComponents* rescoring = nullptr;
  speech_decoder::FstSearch search;
};

struct Path {
  std::vector<int> words;
  float cost = 0;
};

// The paths of an FST that branches at its start only.
template <typename F>
std::vector<Path> ReadPaths(const F& fst) {
  std::vector<Path> paths;
  if (fst.Start() < 0) return paths;
  for (fst::ArcIterator<F> first(fst, fst.Start()); !first.Done(); first.Next()) {
    Path path;
    typename F::Arc arc = first.Value();
    // Follows the first arc of each state until a state has none, so a circle would never end.
    // Label 0 is no word, but the cost of its arc counts.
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
inline std::vector<Path> WithWords(std::vector<Path> paths, size_t n) {
  const auto is_empty = [](const Path& path) { return path.words.empty(); };
  paths.erase(std::remove_if(paths.begin(), paths.end(), is_empty), paths.end());
  if (paths.size() > n) paths.resize(n);
  return paths;
}

inline std::vector<Path> BestPaths(const Lattice& lattice, int n) {
  const auto nbest = fst::NbestFst<fst::StdLatticeArc>::SafeCreateNbest(lattice);
  // Asks for one path more than wanted, 4 for an `n` of 3, because the one without words may be
  // among them and is dropped.
  for (int i = 0; i <= n; ++i) nbest->AddNextPath();
  return WithWords(ReadPaths(*nbest), n);
}

// Draws a cost from 0 to 3.999 for each entry of the frames that the table already has.
inline void FillWithRandomCosts(std::mt19937* random, TableScoreCache* scores) {
  const auto cost = [random] { return ((*random)() % 4000) / 1000.0f; };
  for (TableScoreCache::Frame& frame : scores->frames) {
    for (float& c : frame.advance) c = cost();
    for (float& c : frame.special) c = cost();
  }
}

}  // namespace fixtures

#endif  // TESTING_LATTICE_FIXTURE_H_
