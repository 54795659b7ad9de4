/*
 * Checks when the throttle cuts the beam, and which threshold the score histogram gives for a
 * wanted number of costs.
 */
#include "speech/decoder2/internal/beam_throttle.h"

#include <gtest/gtest.h>

#include "speech/decoder/common/score_histogram.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace speech_decoder {
namespace {

TEST(BeamThrottleTest, CutsTheBeamWhenBothAveragesAreTooHigh) {
  // Only the first row exceeds both limits, which gives 10 * 0.33 = 3.3. The next two have one
  // average right at its limit, and the last keeps no history, so its averages are 0.
  const struct {
    int history_len, arcs, states;
    float beam;
  } kCases[] = {
      {5, 101, 11, 3.3f},
      {5, 101, 10, 10},
      {5, 100, 11, 10},
      {0, 101, 11, 10},
  };
  for (const auto& c : kCases) {
    FstSearchParams params;
    params.mutable_beam_throttle_params()->set_max_avg_states(10);
    params.mutable_beam_throttle_params()->set_max_avg_arcs(100);
    params.mutable_beam_throttle_params()->set_history_len(c.history_len);
    BeamThrottle throttle;
    throttle.Initialize(params);
    throttle.Record(100000, 100000);  // falls out of the history
    for (int i = 0; i < 5; ++i) throttle.Record(c.arcs, c.states);
    EXPECT_FLOAT_EQ(throttle.Throttle(10), c.beam) << c.arcs << " " << c.states;
    throttle.Reset();
    EXPECT_EQ(throttle.Throttle(10), 10);
  }

  BeamThrottle off;
  off.Initialize(FstSearchParams());
  off.Record(1 << 30, 1 << 30);
  EXPECT_EQ(off.Throttle(10), 10);
}

TEST(ScoreHistogramTest, FindsTheCostThatSoManyStayBelow) {
  speech::ScoreHistogram histogram;
  histogram.Initialize(10, 10);
  for (const float cost : {0.f, 0.4f, 1.2f, 3.f, 7.f, 12.f, -2.f, 1e20f}) histogram.Add(cost);
  // Of 0, 0.4, 1.2, 3 and 7, four lie below 7, three below 3 and two below 1.
  EXPECT_EQ(histogram.Threshold(4), 7);
  EXPECT_EQ(histogram.Threshold(3), 3);
  EXPECT_EQ(histogram.Threshold(2), 1);
  // Both 0 and 0.4 lie below 1, so no whole step has just one cost under it.
  EXPECT_EQ(histogram.Threshold(1), 0);
  EXPECT_EQ(histogram.Threshold(5), 10);
}

}  // namespace
}  // namespace speech_decoder
