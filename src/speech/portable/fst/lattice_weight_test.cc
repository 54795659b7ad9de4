/*
 * Checks the lattice weight, then the half-float conversions. Single operations are compared with
 * results worked out by hand, and library algorithms on random lattices with their results on
 * tropical weights of the same combined cost. The half-float tests run through all 16-bit
 * patterns, working out the expected magnitude from the exponent and mantissa bits, and then pin
 * down what happens to values between two patterns.
 */
#include "speech/portable/fst/lattice_weight.h"

#include <fst/fstlib.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <random>
#include <sstream>
#include <vector>

#include "speech/portable/fst/half_float.h"
#include "speech/portable/fst/lattice_arc.h"

namespace fst {
namespace {

using Weight = StdLatticeWeight;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Costs and frames; NaN equals itself.
std::string Text(const Weight& w) {
  std::ostringstream text;
  text << w.input_cost << " " << w.graph_cost << " " << w.start_frame << " " << w.end_frame;
  return text.str();
}

TEST(LatticeWeightTest, Operations) {
  const struct {
    Weight result, expected;
  } kCases[] = {
      {Plus(Weight(1, 2, 0, 5), Weight(2, 1, 7, 9)), {2, 1, 7, 9}},  // a tie goes to the right
      {Plus(Weight(1, 1, 0, 5), Weight(2, 1, 7, 9)), {1, 1, 0, 5}},
      {Plus(Weight::Zero(), Weight(4, 4, 1, 2)), {4, 4, 1, 2}},
      {Plus(Weight(4, 4, 1, 2), Weight::Zero()), {4, 4, 1, 2}},
      {Plus(Weight(kNaN, 0), Weight(1, 1)), Weight::NoWeight()},
      {Plus(Weight(kInfinity, 1), Weight(3, 3, 1, 1)), {3, 3, 1, 1}},
      {Times(Weight(1, 1, 3, 4), Weight(2, 2, 5, 9)), {3, 3, 3, 4}},
      {Divide(Weight(5, 3, 2, 4), Weight(1, 1, 9, 9), DIVIDE_LEFT), {4, 2, 2, 4}},
      {Divide(Weight(5, 3), Weight(1, -kInfinity)), {4, kNaN}},
      {Weight(0.3f, 1, 1, 2).Quantize(0.25f), {0.25f, 1, 1, 2}},
      {Weight::Zero().Quantize(), Weight::Zero()},
  };
  // Compared as text because == ignores the frames and finds NaN unequal to itself.
  for (const auto& c : kCases) EXPECT_EQ(Text(c.result), Text(c.expected));
}

TEST(LatticeWeightTest, EqualityAndOrder) {
  EXPECT_EQ(Weight(1, 2, 0, 5), Weight(1, 2, 3, 4));
  // NaturalLess asks whether Plus returns something equal to the left weight and whether the two
  // weights differ. This tie passes the first test, so the second has to say no.
  EXPECT_FALSE(NaturalLess<Weight>()(Weight(1, 2, 0, 5), Weight(1, 2, 3, 4)));
  EXPECT_TRUE(NaturalLess<Weight>()(Weight(1, 1), Weight(1, 2)));
  EXPECT_NE(Weight(1, 2), Weight(2, 1));
  EXPECT_EQ(LogLatticeWeight(1, 2, 0, 0), LogLatticeWeight(2, 1, 5, 6));
  EXPECT_EQ(LogLatticeWeight(0.5f, -0.5f), LogLatticeWeight::One());
}

// A random lattice without cycles, each arc of a frame of its own.
VectorFst<StdLatticeArc> RandomLattice(int num_states, std::mt19937* random) {
  VectorFst<StdLatticeArc> lattice;
  for (int s = 0; s < num_states; ++s) lattice.AddState();
  lattice.SetStart(0);
  lattice.SetFinal(num_states - 1, Weight::One());
  for (int s = 0; s + 1 < num_states; ++s) {
    for (int i = 0; i < 4; ++i) {
      // Arcs go one to three states ahead but not past the last state, which rules out cycles:
      // with 9 states, state 7 can reach only state 8.
      const int next = std::min<int>(s + 1 + (*random)() % 3, num_states - 1);
      // Four arcs share three labels, so at least two arcs of a state have the same label and
      // Determinize has something to merge.
      const int label = 1 + (*random)() % 3;
      // Costs are multiples of 1/8, so their sums are exact in a float and the totals can be
      // compared without a tolerance.
      lattice.AddArc(s, {label, label, Weight((*random)() % 64 / 8.0f, 0.5f, s, next), next});
    }
  }
  return lattice;
}

TEST(LatticeWeightTest, LibraryAlgorithmsAgreeWithTropicalWeights) {
  std::mt19937 random(7);
  for (int round = 0; round < 20; ++round) {
    const VectorFst<StdLatticeArc> lattice = RandomLattice(9, &random);
    VectorFst<StdArc> costs;
    for (StateIterator<Fst<StdLatticeArc>> s(lattice); !s.Done(); s.Next()) costs.AddState();
    costs.SetStart(0);
    costs.SetFinal(costs.NumStates() - 1, 0);
    for (int s = 0; s < costs.NumStates(); ++s) {
      for (ArcIterator<Fst<StdLatticeArc>> arcs(lattice, s); !arcs.Done(); arcs.Next()) {
        const StdLatticeArc& arc = arcs.Value();
        costs.AddArc(s, {arc.ilabel, arc.olabel, arc.weight.Value(), arc.nextstate});
      }
    }

    VectorFst<StdLatticeArc> determinised, best;
    // Merging paths with equal labels leaves the cheapest of each, so the three paths found next
    // have different labels, as `unique` demands on the tropical side.
    Determinize(lattice, &determinised);
    ShortestPath(determinised, &best, 3);
    VectorFst<StdArc> expected;
    ShortestPath(costs, &expected, 3, /*unique=*/true);
    ASSERT_FALSE(best.Properties(kError, false));

    const auto totals = [](const auto& paths) {
      std::vector<float> totals;
      for (ArcIterator<std::decay_t<decltype(paths)>> first(paths, paths.Start()); !first.Done();
           first.Next()) {
        float total = first.Value().weight.Value();
        for (int s = first.Value().nextstate; paths.NumArcs(s) > 0;) {
          ArcIterator<std::decay_t<decltype(paths)>> arc(paths, s);
          total += arc.Value().weight.Value();
          s = arc.Value().nextstate;
        }
        totals.push_back(total);
      }
      std::sort(totals.begin(), totals.end());
      return totals;
    };
    EXPECT_EQ(totals(best), totals(expected)) << "round " << round;
  }
}

}  // namespace
}  // namespace fst

namespace speech {
namespace {

TEST(HalfFloatTest, EveryValueSurvives) {
  for (int half = 0; half < 0x10000; ++half) {
    const float value = HalfToFloat(half);
    const int exponent = half >> 10 & 31, mantissa = half & 1023;
    if (exponent == 31) {
      EXPECT_EQ(mantissa == 0, std::isinf(value)) << half;
    } else {
      // With exponent 0 the mantissa counts steps of 2^-24; otherwise 1024 is added to it. 0x3C00
      // has exponent 15 and mantissa 0, so it stands for 1024 * 2^-10 = 1.
      const float magnitude =
          exponent == 0 ? std::ldexp(mantissa, -24) : std::ldexp(1024 + mantissa, exponent - 25);
      EXPECT_EQ(std::fabs(value), magnitude) << half;
    }
    EXPECT_EQ(std::signbit(value), half >> 15) << half;
    // Reached for NaN patterns too, so their mantissa bits have to come through both conversions.
    EXPECT_EQ(FloatToHalf(value), half);
  }
}

TEST(HalfFloatTest, Truncates) {
  // 65535 lies between 65504 (0x7BFF) and 65536: rounding to the nearest would give infinity,
  // cutting off gives the largest finite value. A negative value too small for a half keeps its
  // sign, as 0x8000.
  const struct {
    float value;
    int half;
  } kCases[] = {{1, 0x3C00},      {65535, 0x7BFF}, {65536, 0x7C00},  {-70000, 0xFC00}, {1e-8f, 0},
                {-1e-8f, 0x8000}, {1e-30f, 0},     {0x1.ffp-24f, 1}, {0.1f, 0x2E66}};
  for (const auto& c : kCases) EXPECT_EQ(FloatToHalf(c.value), c.half) << c.value;
  EXPECT_EQ(HalfToFloat(1), kMinHalfSubnormal);
  EXPECT_EQ(HalfToFloat(0x400), kMinHalfNormal);
  EXPECT_EQ(HalfToFloat(0x7BFF), kMaxHalf);
}

}  // namespace
}  // namespace speech
