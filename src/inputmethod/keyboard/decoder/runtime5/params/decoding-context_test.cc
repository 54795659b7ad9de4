/*
 * Checks that a DecodingContext answers from the last message alone, and that the flag guards are
 * likewise replaced as a whole set.
 */
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"

#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/runtime5/params/flag-guards.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(DecodingContextTest, ReplacesAllParameters) {
  DecodingContext context;
  EXPECT_TRUE(context.suggest_in_modes_3_and_4());
  EXPECT_EQ(context.dynamic_lm_ngram_order(), -1);
  EXPECT_EQ(context.double_space_period_text(), std::nullopt);

  KeyboardRuntimeParams params;
  params.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_WORDS);
  params.set_double_space_period_text("");
  params.mutable_experiment_values()->set_greylist(true);
  context.SetRuntimeParams(params);
  // The mode was sent, but auto_capitalization was not, and without it the mode counts as off.
  EXPECT_EQ(context.caps_mode(), KeyboardRuntimeParams::CAPS_MODE_OFF);
  EXPECT_EQ(context.double_space_period_text(), "");
  EXPECT_TRUE(context.greylist());

  params.Clear();
  params.set_caps_mode(KeyboardRuntimeParams::CAPS_MODE_WORDS);
  params.set_auto_capitalization(true);
  context.SetRuntimeParams(params);
  EXPECT_EQ(context.caps_mode(), KeyboardRuntimeParams::CAPS_MODE_WORDS);
  // The second message does not mention the greylist, so the value of the first must be gone and
  // not merged in.
  EXPECT_FALSE(context.greylist());
}

TEST(FlagGuardsTest, SwitchesOnWhatIsListed) {
  FlagGuards guards;
  guards.add_guards(FlagGuards::GUARD_DICTATION_IN_TRAINING_CACHE);
  SetFlagGuards(guards);
  EXPECT_FALSE(FlagGuardEnabled(FlagGuards::GUARD_0));
  EXPECT_TRUE(FlagGuardEnabled(FlagGuards::GUARD_DICTATION_IN_TRAINING_CACHE));
  // Guards hold for the whole process, so this also keeps the one set above from reaching other
  // tests.
  SetFlagGuards(FlagGuards());
  EXPECT_FALSE(FlagGuardEnabled(FlagGuards::GUARD_DICTATION_IN_TRAINING_CACHE));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
