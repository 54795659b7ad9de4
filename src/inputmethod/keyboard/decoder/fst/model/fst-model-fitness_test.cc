/*
 * Takes one parameter message through a row of changes and checks the verdict after each, so every
 * expectation builds on the values set before it.
 */
#include "inputmethod/keyboard/decoder/fst/model/fst-model-fitness.h"

#include <gtest/gtest.h>

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

TEST(FstModelFitnessTest, TellsValidLatencyParameters) {
  LatencyAdaptationParams params;
  params.set_min_beam_size(20);
  EXPECT_TRUE(AreValidLatencyAdaptationParams(params));
  params.set_enabled(true);
  // The upper bound is still unset and below 20.
  EXPECT_FALSE(AreValidLatencyAdaptationParams(params));
  params.set_max_beam_size(20);
  EXPECT_TRUE(AreValidLatencyAdaptationParams(params));
  params.set_smoothing_factor(1.5);
  EXPECT_FALSE(AreValidLatencyAdaptationParams(params));
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
