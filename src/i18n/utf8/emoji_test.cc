#include "i18n/utf8/emoji.h"

#include <gtest/gtest.h>

namespace {

TEST(EmojiTest, RecognisesEmojiTexts) {
  const struct {
    const char* text;
    bool is_single, starts, contains;
  } kCases[] = {
      {"", false, false, false},
      {"ab", false, false, false},
      {"😀", true, true, true},
      {"👍\U0001F3FD", true, true, true},        // with a skin tone
      {"☝\uFE0F\U0001F3FD", true, true, true},  // and a selector
      {"1\uFE0F\u20E3", true, true, true},      // keycaps
      {"#\u20E3", true, true, true},
      {"\U0001F1E9\U0001F1EA", true, true, true},   // the flag of DE
      {"\U0001F1E6\U0001F1E6", false, true, true},  // no flag of AA
      {"\U0001F1E9", false, true, true},
      {"☺\uFE0E", true, true, true},          // as text
      {"❤\uFE0F", true, true, true},          // as emoji
      {"👨\u200D👩\u200D👧", true, true, true},  // a family
      {"👩\u200D❤\uFE0F\u200D👨", true, true, true},
      {"👨\uFE0E\u200D👩", false, true, true},  // text joins nothing
      {"👨\u200D", false, true, true},
      {"\u200D👨", false, true, true},
      {"👨\u200D\u200D👧", false, true, true},
      {"😀😀", false, true, true},
      {"a😀", false, true, true},
      {"ab😀", false, false, true},
      {"क्\u200Dष", false, false, false},  // a joiner inside a word
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(TextIsSingleEmoji(c.text), c.is_single) << c.text;
    EXPECT_EQ(TextStartsWithEmoji(c.text), c.starts) << c.text;
    EXPECT_EQ(ContainsEmojiPart(c.text), c.contains) << c.text;
  }
}

}  // namespace
