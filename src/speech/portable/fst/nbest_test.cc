/*
 * Checks the n-best search against the library's unique shortest paths on random lattices, then
 * with a flood of ties and in corner cases. Each random graph is built twice with the same
 * combined costs, as a lattice for the search and as a tropical FST for the library. There, each
 * path is read back from the growing result FST as soon as it is found.
 */
#include "speech/portable/fst/nbest.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <random>
#include <set>

#include "speech/portable/fst/lattice_arc.h"

namespace fst {
namespace {

using Lattice = VectorFst<StdLatticeArc>;
using Weight = StdLatticeWeight;

struct Path {
  std::vector<int> words;
  float cost = 0;
};

// The i-th path, as its readers follow it.
template <typename F>
Path ReadPath(const F& fst, int i) {
  Path path;
  ArcIterator<F> first(fst, fst.Start());
  first.Seek(i);
  typename F::Arc arc = first.Value();
  while (true) {
    path.cost += arc.weight.Value();
    if (arc.olabel != 0) path.words.push_back(arc.olabel);
    if (fst.NumArcs(arc.nextstate) == 0) break;
    arc = ArcIterator<F>(fst, arc.nextstate).Value();
  }
  path.cost += fst.Final(arc.nextstate).Value();
  return path;
}

TEST(NbestFstTest, FindsTheBestOutputSequences) {
  std::mt19937 random(5);
  const auto below = [&](int n) { return static_cast<int>(random() % n); };
  for (int round = 0; round < 200; ++round) {
    constexpr int kNumStates = 10;
    Lattice lattice;
    StdVectorFst costs;
    lattice.AddStates(kNumStates);
    costs.AddStates(kNumStates);
    lattice.SetStart(1);
    costs.SetStart(1);
    for (int i = 0; i < 30; ++i) {
      // State 0 comes last, so the numbers are no topological order.
      const int from = 1 + below(kNumStates - 1);
      // The target is a higher state or 0, which has no arcs of its own, so there are no cycles:
      // from 8 it is 9 or 0, from 9 only 0.
      const int to = (from + 1 + below(kNumStates - from)) % kNumStates;
      const int label = below(4);
      const Weight weight(below(4000) / 500.0f, below(2000) / 500.0f - 1, from, to);
      lattice.AddArc(from, {below(3), label, weight, to});
      costs.AddArc(from, {label, label, weight.Value(), to});
    }
    for (const int s : {0, 5, 7}) {
      const float cost = below(1000) / 500.0f;
      lattice.SetFinal(s, {cost, 0.5f});
      costs.SetFinal(s, cost + 0.5f);
    }
    // Paths that differ only in where label 0 stands would count as different outputs for the
    // library, so those labels go first.
    StdVectorFst no_epsilons(costs), expected;
    RmEpsilon(&no_epsilons);
    // The counts compared below can agree only while a round has at most 1000 different outputs.
    ShortestPath(no_epsilons, &expected, 1000, /*unique=*/true);

    const auto nbest = NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
    ASSERT_NE(nbest, nullptr);
    int num_paths = 0;
    std::set<std::vector<int>> seen;
    float last_cost = -100;
    for (std::vector<StdLatticeArc> arcs; nbest->AddNextPath(&arcs); ++num_paths) {
      const Path path = ReadPath(*nbest, num_paths);
      EXPECT_TRUE(seen.insert(path.words).second);
      // The search keeps a route unless another is better by more than 1/1024, so a path may come
      // out slightly cheaper than the one before.
      EXPECT_GE(path.cost, last_cost - 2e-3f);
      last_cost = path.cost;
      int state = lattice.Start();
      // An arc's start_frame holds the state that it leaves, which shows whether the arcs join up;
      // the last entry holds the final weight instead.
      for (size_t i = 0; i + 1 < arcs.size(); ++i) {
        EXPECT_EQ(arcs[i].weight.start_frame, state);
        state = arcs[i].nextstate;
      }
      EXPECT_EQ(arcs.back().weight, lattice.Final(state));
    }
    const int num_expected = expected.Start() < 0 ? 0 : expected.NumArcs(expected.Start());
    for (int i = 0; i < std::min(num_paths, num_expected); ++i) {
      EXPECT_NEAR(ReadPath(*nbest, i).cost, ReadPath(expected, i).cost, 4e-3) << round;
    }
    EXPECT_EQ(num_paths, num_expected) << round;
  }
}

// More paths than memory holds, all as good as each other.
TEST(NbestFstTest, EquallyGoodPaths) {
  constexpr int kLength = 40;
  Lattice lattice;
  lattice.AddStates(kLength + 1);
  lattice.SetStart(0);
  lattice.SetFinal(kLength, Weight::One());
  for (int s = 0; s < kLength; ++s) {
    for (int label = 1; label <= 3; ++label) {
      // The cost depends on the state and not on the label, so all 3^40 paths tie, while 0.1 and
      // 1/3, inexact in binary, bring in rounding errors.
      lattice.AddArc(s, {label, label, Weight(0.1f * (s % 7), 1.0f / 3), s + 1});
    }
  }
  const auto nbest = NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  for (int i = 0; i < 100; ++i) ASSERT_TRUE(nbest->AddNextPath());
}

TEST(NbestFstTest, EdgeCases) {
  Lattice lattice;
  EXPECT_FALSE(NbestFst<StdLatticeArc>::SafeCreateNbest(lattice)->AddNextPath());

  // The start state is final: an empty path, and the cheapest one.
  lattice.AddStates(2);
  lattice.SetStart(0);
  lattice.SetFinal(0, Weight::One());
  lattice.SetFinal(1, {0, 2});
  lattice.AddArc(0, {7, 3, Weight(1, 1, 0, 4), 1});
  lattice.AddArc(0, {8, 3, Weight(1, 0, 0, 4), 1});  // the same output, but cheaper
  const auto nbest = NbestFst<StdLatticeArc>::SafeCreateNbest(lattice);
  // The path found costs 1 + 2 = 3 through input label 8, against 4 through 7. The empty path is
  // skipped and the dearer one has the same output, so the next call finds nothing.
  ASSERT_TRUE(nbest->AddNextPath());
  EXPECT_FALSE(nbest->AddNextPath());
  const StdLatticeArc arc = ArcIterator<NbestFst<StdLatticeArc>>(*nbest, nbest->Start()).Value();
  EXPECT_EQ(arc.ilabel, 8);
  EXPECT_EQ(arc.weight.end_frame, 4);
  EXPECT_EQ(nbest->Final(arc.nextstate), Weight(0, 2));

  // Leads back to the start state and so closes a cycle.
  lattice.AddArc(1, {0, 0, Weight::One(), 0});
  EXPECT_EQ(NbestFst<StdLatticeArc>::SafeCreateNbest(lattice), nullptr);
}

}  // namespace
}  // namespace fst
