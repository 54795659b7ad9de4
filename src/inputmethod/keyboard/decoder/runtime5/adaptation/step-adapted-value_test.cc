#include "inputmethod/keyboard/decoder/runtime5/adaptation/step-adapted-value.h"

#include <gtest/gtest.h>

#include <cmath>

#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"

namespace keyboard {
namespace decoder {
namespace adaptation {
namespace {

// Infinite is the cost of completions that a model doesn't offer.
TEST(StepAdaptedValueTest, NoStepsLeadFromInfinity) {
  StepAdaptationSettings settings;
  settings.set_type(RELATIVE);
  settings.set_max_value(2);
  for (const float step : {0.0f, 0.1f}) {
    settings.set_learning_step(step);
    StepAdaptedValue value(INFINITY, settings);
    EXPECT_EQ(value.step(), 0);
    EXPECT_FALSE(value.Set(NAN));
    EXPECT_FALSE(value.Set(5));
    EXPECT_EQ(value.Get(), INFINITY);
  }
}

}  // namespace
}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
