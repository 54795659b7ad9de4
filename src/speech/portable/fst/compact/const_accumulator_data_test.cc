/*
 * Checks that data written and read back gives the same sums as the accumulator it was copied
 * from, with and without alignment, and that shortened or damaged bytes are refused.
 */
#include "speech/portable/fst/compact/const_accumulator_data.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <sstream>
#include <string>

namespace speech {
namespace {

using Accumulator = fst::FastLogAccumulator<fst::StdArc>;

// One state with many arcs, one with few.
fst::StdVectorFst Model() {
  fst::StdVectorFst model;
  model.AddState();
  model.AddState();
  model.SetStart(0);
  // Every tenth arc goes to state 1, which gets 10; state 0 gets the other 90. Only state 0
  // reaches the arc limit of 20 used below.
  for (int i = 1; i <= 100; ++i) model.AddArc(i % 10 == 0, {i, i, i / 10.0f, 0});
  return model;
}

std::unique_ptr<ConstFastLogAccumulatorData> ReadFrom(const std::string& bytes) {
  std::istringstream in(bytes);
  return ConstFastLogAccumulatorData::Read(in, fst::FstReadOptions("lm.acc"));
}

TEST(ConstFastLogAccumulatorDataTest, SumsAsTheOriginalDoes) {
  const fst::StdVectorFst model = Model();
  Accumulator original(20, 10);
  original.Init(model);
  for (bool align : {false, true}) {
    const fst::FstWriteOptions options("lm.acc", true, true, true, align);
    std::ostringstream out;
    ASSERT_TRUE(ConstFastLogAccumulatorData(*original.GetData()).Write(out, options));

    std::shared_ptr<ConstFastLogAccumulatorData> data = ReadFrom(out.str());
    ASSERT_NE(data, nullptr);
    Accumulator read(data);
    read.Init(model);
    for (int s : {0, 1}) {
      original.SetState(s);
      read.SetState(s);
      fst::ArcIterator<fst::StdVectorFst> arcs(model, s);
      const int num_arcs = model.NumArcs(s);
      // The range is 3 to 88 for state 0, so neither end falls on a multiple of the period of 10.
      EXPECT_EQ(original.Sum(0, &arcs, 3, num_arcs - 2), read.Sum(0, &arcs, 3, num_arcs - 2));
    }
    for (size_t size = 0; size < out.str().size(); ++size) {
      EXPECT_EQ(ReadFrom(out.str().substr(0, size)), nullptr) << size;
    }
    // With the low byte stored first, byte 0 turns version 1 into 255, and the other three are top
    // bytes, which make their fields negative.
    for (size_t place : {0, 11, 15, 19}) {  // version, period, numbers of weights and positions
      std::string bytes = out.str();
      bytes[place] = '\xFF';
      EXPECT_EQ(ReadFrom(bytes), nullptr) << place;
    }
  }
}

}  // namespace
}  // namespace speech
