/*
 * Tests the built-in properties together with two registered here, one of which draws on the other
 * and on the library's "digit". Lookups check members that come from tables, ranges and nested
 * properties. Wrong definitions are tried in child processes, since they end the process.
 */
#include "i18n/utf8/char_properties.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android-log.h"

namespace {

const CharPropertyRegisterer registerer(__FILE__, {{"test_vowel", {'a', 'e', 'i', 'o', 'u'}},
                                                   {"test_sign", {'#'}, {"test_vowel", "digit"}}});

TEST(CharPropertiesTest, HoldsItsMembersAndThoseOfOthers) {
  // 0xBF gets into "punctuation" by way of "leading_sentence_punc" and "start_sentence_punc", and
  // '$' into "punctuation_or_symbol" by way of "token_prefix_symbol" and "currency_symbol". 0x0B
  // lies inside the range 0x09 to 0x0D. 0x0966 is a Devanagari digit, which "digit" does not list.
  const struct {
    const char* property;
    int32_t codepoint;
    bool holds;
  } kCases[] = {
      {"punctuation", '!', true},        {"punctuation", 0xAB, true},
      {"punctuation", 0x2010, true},     {"punctuation", 0xBF, true},
      {"punctuation", 'a', false},       {"punctuation", 0xD800, false},
      {"separator", 0x0B, true},         {"separator", 0xE5E5, true},
      {"digit", 0x06F9, true},           {"digit", 0x0966, false},
      {"digit", 0x110000, false},        {"digit", -1, false},
      {"currency_symbol", 0x20AC, true}, {"punctuation_or_symbol", '$', true},
      {"test_sign", 'e', true},          {"test_sign", '7', true},
      {"test_sign", '+', false},
  };
  for (const auto& c : kCases) {
    const CharProperty* property = CharProperty::Lookup(c.property);
    ASSERT_NE(property, nullptr) << c.property;
    EXPECT_EQ(property->HoldsCharacter(c.codepoint), c.holds) << c.property << " " << c.codepoint;
  }
  EXPECT_TRUE(IsPunctuationCodepoint(0x3002));
  EXPECT_FALSE(IsDigitCodepoint(0x0966));
}

TEST(CharPropertiesTest, WalksMembersInOrder) {
  const CharProperty* vowels = CharProperty::Lookup("test_vowel");
  std::string walked;
  // -1 serves as both the start and the end: it asks for the smallest member, and coming back it
  // stops the walk.
  for (int32_t c = -1; (c = vowels->NextElementAfter(c)) != -1;) walked += static_cast<char>(c);
  EXPECT_EQ(walked, "aeiou");
  EXPECT_EQ(vowels->NextElementAfter('b'), -1);
  EXPECT_EQ(CharProperty("none", {}).NextElementAfter(-1), -1);
}

TEST(CharPropertiesTest, RefusesWrongDefinitions) {
  // Empties the log, so that entry 0 below is the one from Lookup.
  platform::TakeLogEntries();
  EXPECT_EQ(CharProperty::Lookup("nothing"), nullptr);
  EXPECT_THAT(platform::TakeLogEntries().at(0).text,
              testing::HasSubstr("Unknown CharProperty name: \"nothing\""));
  EXPECT_DEATH(CharProperty("x", {-1, 0x41, 0x40, -2}),
               "lower <= upper : invalid char range in x: .'A', '@'.");
  EXPECT_DEATH(CharProperty("x", {0xD800}), "Unicode in x out of range: 0xD800");
  EXPECT_DEATH(CharProperty("x", {}).AddCharProperty("nothing"),
               ": unknown char property \"nothing\" in x");
  // The name alone decides: "digit" belongs to the library's file already, whatever the new table
  // holds.
  EXPECT_DEATH(CharPropertyRegisterer("other.cc", {{"digit", {'1'}}}),
               "digit is defined in different files");
}

}  // namespace
