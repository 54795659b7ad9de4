/*
 * Checks the helpers for typed text with tables of short inputs and with single calls. Each table
 * row holds a text and the results expected from one or more functions, and the text is printed
 * when a row fails. Broken UTF-8 appears among the inputs, since the helpers must give a defined
 * answer for it.
 */
#include "i18n/utf8/keyboard_text.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "util/utf8/utf8.h"

namespace {

using testing::ElementsAre;

// The rows cover empty pieces, a piece of one space and a separator at the end, which are the
// cases where the number of segments differs from the number of pieces.
TEST(KeyboardTextTest, CountsAndRemovesZeroWidthSpaces) {
  const struct {
    const char* text;
    int segments;
    const char* without;
  } kCases[] = {
      {"", 1, ""},
      {"ab", 1, "ab"},
      {"a\u200Bb", 2, "ab"},
      {"a\u200B", 1, "a"},
      {"\u200B \u200Bx", 1, " x"},
      {"a\u200B\u200Bb\u200B", 2, "ab"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(CountZeroWidthSpaceSegments(c.text), c.segments) << c.text;
    EXPECT_EQ(RemoveZeroWidthSpaces(c.text), c.without) << c.text;
  }
  EXPECT_THAT(SplitOnSpacesStrippingZeroWidthSpaces("a\u200Bb  c"), ElementsAre("ab", "", "c"));
}

// U+00A0 and U+3000 are skipped like plain spaces. The lone byte C3 is itself the last character,
// so the x before it does not count.
TEST(KeyboardTextTest, LooksAtTheLastCharacterBeforeSpaces) {
  const struct {
    const char* text;
    bool is_alnum;
  } kCases[] = {{"", false},       {"   ", true},    {"café", true},         {"слово \u00A0", true},
                {"café! ", false}, {"x\xC3", false}, {"good 1\u3000", true}, {"“да”", false}};
  for (const auto& c : kCases) EXPECT_EQ(EndsWithAlnumIgnoringSpaces(c.text), c.is_alnum) << c.text;
}

TEST(KeyboardTextTest, KnowsScripts) {
  const struct {
    const char* text;
    bool chinese, chinese_or_japanese, starts, other;
  } kCases[] = {
      {"", false, false, false, false},        {"abc é", false, false, false, false},
      {"Abc", false, false, false, true},      {"a1", false, false, false, true},
      {"ab中", true, true, false, false},      {"中a", true, true, true, false},
      {"かな", false, true, true, false},      {"한", false, false, false, false},
      {"\xE4\xB8", false, false, false, true},  // cut off
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(ContainsChineseLetter(c.text), c.chinese) << c.text;
    EXPECT_EQ(ContainsChineseOrJapanese(c.text), c.chinese_or_japanese) << c.text;
    EXPECT_EQ(StartsWithChineseOrJapanese(c.text), c.starts) << c.text;
    EXPECT_EQ(HasCharOtherThanLowerSpaceCjk(c.text), c.other) << c.text;
    EXPECT_EQ(WordSeparatorFor(c.text), c.chinese_or_japanese ? "" : " ") << c.text;
  }
  int jamo = 0;
  // Adds one for each member of the table, so a range that is widened or lost by mistake changes
  // the sum.
  for (int32_t c = 0; c < 0x10000; ++c) jamo += IsKoreanKeyboardLetter(c);
  EXPECT_EQ(jamo, 33);
  EXPECT_TRUE(IsNoSpaceScriptChar(0x0E01));
  // A Hangul syllable: Korean puts spaces between words.
  EXPECT_FALSE(IsNoSpaceScriptChar(0xAC00));
}

TEST(KeyboardTextTest, RewritesTexts) {
  // The accent on the consonant к stays, since a stress mark needs a vowel before it.
  EXPECT_EQ(RemoveStressMarks("молоко\u0301 к\u0301"), "молоко к\u0301");
  EXPECT_TRUE(HasCombiningAcuteOnListedChar("молоко\u0301"));
  EXPECT_FALSE(HasCombiningAcuteOnListedChar("к\u0301 e\u0301"));
  EXPECT_EQ(StripCodepointsMatching("ש\u05C1\u05B8לו\u05B9ם"), "שלום");
  EXPECT_EQ(ReplaceBackslashPlaceholder("a\uEE5Cb"), "a\\b");
  EXPECT_EQ(StripPrivateUseCodepoints("a\uE000b\uF8FFé"), "abé");
  EXPECT_EQ(NthCodepointFromEnd("aé", 0), 0xE9);
  EXPECT_EQ(NthCodepointFromEnd("éa", 0), 'a');
  EXPECT_EQ(NthCodepointFromEnd("éa", 1), 0xE9);
  EXPECT_EQ(NthCodepointFromEnd("aé", 1), 'a');
  EXPECT_EQ(NthCodepointFromEnd("aé", 2), 0);
  // Holds a three-byte character cut short before "!", more stray continuation bytes than a
  // character can have, and a four-byte character cut short at the end.
  const std::string broken = "a long text 你好\xE4\xBD! \x80\x80\x80\x80\x80\xF0\x9F\x98";
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(broken);
  // Decoding the whole text gives the expected values, so each k checks that starting near the end
  // does not change how the broken bytes are divided.
  for (int k = 0; k < static_cast<int>(codepoints.size()); ++k) {
    EXPECT_EQ(NthCodepointFromEnd(broken, k), codepoints[codepoints.size() - 1 - k]) << k;
  }
  bool found;
  EXPECT_EQ(TextAfterLastSentenceStart("<S> a <S> b", &found), " b");
  EXPECT_TRUE(found);
  EXPECT_EQ(TextAfterLastSentenceStart("a <s>", &found), "a <s>");
  EXPECT_FALSE(found);
}

}  // namespace
