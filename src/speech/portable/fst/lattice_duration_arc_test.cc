/*
 * Checks the arithmetic of the duration weight on single cases, then the conversion to frames on a
 * small lattice. The lattice first goes through a stream, so that writing, finding the reader by
 * type name and reading are covered as well.
 */
#include "speech/portable/fst/lattice_duration_arc.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <limits>
#include <sstream>

namespace speech {
namespace {

using Weight = LatticeDurationArc::Weight;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
constexpr float kNaN = std::numeric_limits<float>::quiet_NaN();

// Results are compared as text because NaN does not equal itself, so EXPECT_EQ on the weights
// would fail for NoWeight.
std::string Text(const Weight& w) {
  std::ostringstream text;
  text << w.value1 << " " << w.value2 << " " << w.duration;
  return text.str();
}

TEST(LatticeDurationWeightTest, Operations) {
  const struct {
    Weight result, expected;
  } kCases[] = {
      {Plus(Weight(2, 1, 1), Weight(1, 2, 5)), {1, 2, 5}},  // a tie: the smaller first cost
      {Plus(Weight(1, 2, 5), Weight(1, 2, 4)), {1, 2, 4}},  // then the shorter
      {Plus(Weight(1, 3, 1), Weight(3, 0, 9)), {3, 0, 9}},
      {Plus(Weight::Zero(), Weight(9, 9, 3)), {9, 9, 3}},
      {Plus(Weight(kNaN, 0, 1), Weight(1, 1, 1)), Weight::NoWeight()},
      {Times(Weight(1, 2, 3), Weight(10, 20, 30)), {11, 22, 33}},
      {Times(Weight(1, 2, 3), Weight::Zero()), Weight::Zero()},
      {Times(Weight(1, 2, 3), Weight(0, -kInfinity, 0)), Weight::NoWeight()},
      {Divide(Weight(5, 3, 7), Weight(1, 1, 9)), {4, 2, -2}},
      {Divide(Weight(5, 3, 7), Weight(-kInfinity, 1, 7)), {kNaN, 2, 0}},
  };
  for (const auto& c : kCases) EXPECT_EQ(Text(c.result), Text(c.expected));
  // The costs add up to 0.0, whose bits are all zero, and the duration is 0.
  EXPECT_EQ(Weight::One().Hash(), 0);
  EXPECT_EQ(LatticeDurationArc::Type(), "lattice_duration_tropical");
}

TEST(LatticeDurationArcTest, ArcsStartWhenTheBestPathEnds) {
  fst::VectorFst<LatticeDurationArc> durations;
  durations.AddStates(4);
  durations.SetStart(0);
  durations.AddArc(0, {1, 1, Weight(1, 1, 7), 1});
  // This arc costs 6 and the one before it 2, so the best path reaches state 1 after 7 frames,
  // although this one is shorter.
  durations.AddArc(0, {2, 2, Weight(5, 1, 4), 1});
  // Starts at frame 7 and ends at 7 + 3 = 10.
  durations.AddArc(1, {3, 4, Weight(2, 3, 3), 2});
  durations.SetFinal(2, {1, 2, 6});
  // The duration of 5 makes this differ from Zero, so the conversion does store it as a final
  // weight.
  durations.SetFinal(3, {kInfinity, kInfinity, 5});  // what minimisation leaves; not reachable

  std::stringstream stream;
  durations.Write(stream, fst::FstWriteOptions());
  const std::unique_ptr<fst::Fst<LatticeDurationArc>> read(
      fst::Fst<LatticeDurationArc>::Read(stream, fst::FstReadOptions()));
  ASSERT_NE(read, nullptr);

  fst::VectorFst<fst::StdLatticeArc> lattice;
  // This state has to disappear: 4 states are expected below, not 5.
  lattice.AddState();
  ConvertToFrames(*read, &lattice);
  ASSERT_EQ(lattice.NumStates(), 4);
  const auto arc = fst::ArcIterator<decltype(lattice)>(lattice, 1).Value();
  EXPECT_EQ(arc.olabel, 4);
  EXPECT_EQ(arc.weight, fst::StdLatticeWeight(2, 3));
  EXPECT_EQ(arc.weight.start_frame, 7);
  EXPECT_EQ(arc.weight.end_frame, 10);
  // The 6 frames of the final weight do not appear in the result.
  EXPECT_EQ(lattice.Final(2), fst::StdLatticeWeight(1, 2));
  EXPECT_EQ(lattice.Final(3), fst::StdLatticeWeight::Zero());
}

}  // namespace
}  // namespace speech
