/*
 * Checks how the shift mode and the labels of dynamic keys follow the text before the cursor. The
 * first test runs a table of contexts through UpdateShiftState and compares the shift mode that
 * comes out. The second builds a small layout and takes one InputContext through filling, clearing
 * and a selection in turn, so its later expectations rest on the earlier steps.
 */
#include "inputmethod/keyboard/decoder/runtime5/reply/keyboard-updater.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "testing/context-text.h"
#include "testing/languages.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using Params = KeyboardRuntimeParams;

TEST(KeyboardUpdaterTest, CapitalisesWhereTheModeAsksForIt) {
  constexpr auto kOff = Params::CAPS_MODE_OFF;
  constexpr auto kSentences = Params::CAPS_MODE_SENTENCES;
  constexpr auto kWords = Params::CAPS_MODE_WORDS;
  constexpr auto kCharacters = Params::CAPS_MODE_CHARACTERS;
  const struct {
    Params::CapsMode mode;
    std::string_view context;
    bool starts_sentence;
    ShiftMode before, after;
  } kCases[] = {
      {kSentences, "[^]", true, SHIFT_MODE_OFF, SHIFT_MODE_NEXT},
      {kSentences, "[h^]", true, SHIFT_MODE_NEXT, SHIFT_MODE_OFF},
      {kSentences, "hi| |[^]", false, SHIFT_MODE_NEXT, SHIFT_MODE_OFF},
      {kWords, "hi| |[^]", false, SHIFT_MODE_OFF, SHIFT_MODE_NEXT},
      {kWords, "[h^]", true, SHIFT_MODE_NEXT, SHIFT_MODE_OFF},
      {kCharacters, "[h^]", true, SHIFT_MODE_OFF, SHIFT_MODE_NEXT},
      {kOff, "[^]", true, SHIFT_MODE_NEXT, SHIFT_MODE_OFF},
      {kCharacters, "[h^]", true, SHIFT_MODE_ALL, SHIFT_MODE_ALL},  // caps lock
  };
  for (const auto& c : kCases) {
    DecodingContext decoding_context;
    const auto language_utils = MakeLanguageUtils(&decoding_context, LanguageParams("en"));
    Params params;
    // The kOff row switches off both the flag and the mode, so it doesn't tell which of the two
    // has the effect.
    params.set_auto_capitalization(c.mode != kOff);
    params.set_caps_mode(c.mode);
    decoding_context.SetRuntimeParams(params);
    InputContext context = ContextOf(c.context);
    // The flag is set by hand on the last span, where the cursor is. In "hi| |[^]" that is the
    // empty span after the space: a new word but no new sentence, which is why kWords and
    // kSentences expect different results for the same text.
    context.mutable_spans(context.spans_size() - 1)->set_starts_sentence(c.starts_sentence);
    context.set_shift_mode(c.before);
    UpdateShiftState(*language_utils, decoding_context, &context);
    EXPECT_EQ(context.shift_mode(), c.after) << c.context << " in mode " << c.mode;
  }
}

TEST(KeyboardUpdaterTest, DynamicKeysFollowTheText) {
  KeyboardLayout layout;
  const auto add_rule = [&](const char* pattern, const char* label) {
    DynamicRule* rule = layout.add_dynamic_rules();
    rule->set_pattern(pattern);
    rule->set_value(label);
  };
  // An unclosed group is no valid expression. It comes first to show that the rules after it still
  // load.
  add_rule("(", "broken");
  add_rule("ka", "kaa");           // goes by its ending
  add_rule("\uEE5Cda", "number");  // "\d" is no such ending
  add_rule("([kg])(i|[ou])", "\uEE5C1-\uEE5C2");
  DynamicKey* key = layout.add_dynamic_keys();
  key->set_code(-5);
  // No rule is for "x". Its label comes back empty but keeps its place in the list, so labels and
  // key texts stay aligned.
  for (const char* text : {"a", "i", "x"}) key->add_texts(text);
  key->add_alternate_texts("u");
  const DynamicKeyRules rules(layout);

  InputContext context = ContextOf("[mk^y]");
  MaybeUpdateKeyboardDynamicKeys(layout, rules, &context);
  // One key gives two mappings: the first for its texts, the second, marked as second variant, for
  // its alternate texts.
  ASSERT_EQ(context.dynamic_key_mappings_size(), 2);
  EXPECT_EQ(context.dynamic_key_mappings(0).key_id(), -5);
  EXPECT_THAT(context.dynamic_key_mappings(0).texts(), ElementsAre("kaa", "k-i", ""));
  EXPECT_TRUE(context.dynamic_key_mappings(1).second_variant());
  EXPECT_THAT(context.dynamic_key_mappings(1).texts(), ElementsAre("k-u"));
  EXPECT_EQ(rules.Apply("a", "7"), "number");

  ClearDynamicKeyMappingTexts(&context);
  EXPECT_THAT(context.dynamic_key_mappings(0).texts(), ElementsAre("", "", ""));

  // The selection no longer starts where it ends. The mappings then go away altogether, whereas
  // clearing kept three empty texts.
  context.set_start_of_selection_character_index(4);
  MaybeUpdateKeyboardDynamicKeys(layout, rules, &context);
  EXPECT_EQ(context.dynamic_key_mappings_size(), 0);
  InputContext empty;
  MaybeUpdateKeyboardDynamicKeys(layout, rules, &empty);
  EXPECT_EQ(empty.dynamic_key_mappings_size(), 0);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
