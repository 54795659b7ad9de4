/*
 * Checks the UTF-8 functions with tables of edge cases and against ICU. The tables hold malformed,
 * cut-off and disallowed sequences with the exact length or repair expected. The random test
 * compares the valid prefixes with ones found by ICU's decoder, which covers the eight-byte steps
 * at many offsets.
 */
#include "util/utf8/utf8.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unicode/uchar.h>
#include <unicode/utf8.h>

#include <random>

#include "absl/strings/str_split.h"
#include "base/strings.h"

namespace {

using std::string_literals::operator""s;
using testing::ElementsAre;

TEST(Utf8Test, DecodesOneCharacter) {
  // Length 0 marks a text that ends too early, 1 a byte that is bad whatever follows.
  const struct {
    std::string text;
    int length;
    int32_t codepoint;
  } kCases[] = {
      {"", 0, 0xFFFD},
      {"\0"s, 1, 0},
      {"é", 2, 0xE9},
      {"€", 3, 0x20AC},
      {"😀", 4, 0x1F600},
      {"\xEF\xBF\xBD", 3, 0xFFFD},      // a real U+FFFD
      {"\xED\xA0\x80", 3, 0xD800},      // a surrogate is read as it is
      {"\xE2\x82", 0, 0xFFFD},          // cut off
      {"\xF0\x9F\x98", 0, 0xFFFD},      // cut off
      {"\x80", 0, 0xFFFD},              // alone at the end
      {"\x80x", 1, 0xFFFD},             // no lead byte
      {"\xC0\x80", 1, 0xFFFD},          // longer than needed
      {"\xE0\x80\x80", 1, 0xFFFD},      // longer than needed
      {"\xF4\x90\x80\x80", 1, 0xFFFD},  // beyond Unicode
      {"\xF8\x90\x80\x80", 1, 0xFFFD},
  };
  for (const auto& c : kCases) {
    int32_t codepoint;
    EXPECT_EQ(DecodeUtf8Checked(c.text, &codepoint), c.length) << testing::PrintToString(c.text);
    EXPECT_EQ(codepoint, c.codepoint) << testing::PrintToString(c.text);
    // Without a limit the NUL at the end stops it.
    EXPECT_EQ(DecodeUtf8Char(c.text.c_str(), &codepoint), std::max(c.length, 1));
  }
}

TEST(Utf8Test, DecodesAndEncodesTexts) {
  // The decoder reports length 0 here, yet each of the two bytes gives its own U+FFFD.
  EXPECT_THAT(CodepointsFromUtf8("\xE2\x82"), ElementsAre(0xFFFD, 0xFFFD));
  EXPECT_THAT(CodepointsFromUtf8("\xEF\xBF\xBD"), ElementsAre(0xFFFD));
  // C0 80 counts as two bad bytes, while the encoded surrogate comes through as one code point.
  EXPECT_THAT(CodepointsFromUtf8("a\xC0\x80é\xED\xA0\x80"),
              ElementsAre('a', 0xFFFD, 0xFFFD, 0xE9, 0xD800));
  EXPECT_EQ(CodepointsToUtf8({'a', 0xE9, 0x20AC, 0x1F600, 0xD800, 0x110000, -1}),
            "aé€😀\uFFFD\uFFFD\uFFFD");
  char bytes[4];
  // The unchecked form writes the surrogate's three bytes, the checked one replaces it.
  EXPECT_EQ(std::string(bytes, EncodeUtf8(0xDC00, bytes)), "\xED\xB0\x80");
  EXPECT_EQ(std::string(bytes, EncodeUtf8Checked(0xDC00, bytes)), "\uFFFD");
}

// ICU's decoder and properties judge texts made of the bytes that matter.
TEST(Utf8Test, FindsTheValidPrefix) {
  // The many plain letters make runs of eight likely, so the fast path is taken. The other bytes
  // sit at the edges of the ranges that the decoder tells apart.
  constexpr char kBytes[] =
      "aaaaaaaaaaaaaaaa "
      "\t\n\x01\x7F\x80\x85\x90\x9F\xA0\xB7\xBF\xBE\xC0\xC2\xDF\xE0\xE2\xED\xEF\xF0"
      "\xF1\xF3\xF4\xF5\xFF";
  // The fixed seed gives the same texts on each run.
  std::minstd_rand random(1);
  for (int round = 0; round < 200000; ++round) {
    // Lengths run from 0 to 23, so a text holds at most two whole words and a tail.
    std::string text(random() % 24, '\0');
    // The - 1 leaves out the NUL that ends the literal.
    for (char& byte : text) byte = kBytes[random() % (sizeof(kBytes) - 1)];
    const int length = static_cast<int>(text.size());
    size_t structural = 0;
    // One past the size means that no disallowed character was found yet.
    size_t interchange = text.size() + 1;
    // `structural` moves up after each good character. The break skips that step, so it stays at
    // the start of the malformed one.
    for (int i = 0; i < length; structural = i) {
      UChar32 c;
      U8_NEXT(text.data(), i, length, c);
      const bool is_control = c >= 0 && u_charType(c) == U_CONTROL_CHAR;
      // strchr would also find a NUL, but none of the bytes drawn from is one.
      const bool is_fine = !U_IS_UNICODE_NONCHAR(c) && (!is_control || strchr("\t\n\f\r", c));
      // Only the first offence counts, so a later one must not overwrite it.
      if ((c < 0 || !is_fine) && interchange > text.size()) interchange = structural;
      if (c < 0) break;
    }
    // A text without offence still has the marker here, and its interchange-valid prefix is then
    // the structural one.
    interchange = std::min(interchange, structural);
    ASSERT_EQ(SpanStructurallyValidUtf8(text), structural) << testing::PrintToString(text);
    ASSERT_EQ(SpanInterchangeValidUtf8(text), interchange) << testing::PrintToString(text);
  }
}

TEST(Utf8Test, RepairsBrokenText) {
  // The two repairs differ: `replaced` keeps the length and changes malformed bytes alone, while
  // `interchange` may shrink and also drops control characters and noncharacters.
  const struct {
    std::string text, replaced, interchange;
  } kCases[] = {
      {"caf\xC3", "caf ", "caf "},      // cut in the middle of a character
      {"\xED\xA0\x80x", "   x", " x"},  // a surrogate is no character
      {"a\xFF\xFE"
       "b",
       "a  b", "a  b"},
      {"a\x01"
       "b",
       "a\x01"
       "b",
       "a b"},                                // a control character
      {"\xEF\xBF\xBF", "\xEF\xBF\xBF", " "},  // a noncharacter
      {"naïve\t👍🏽", "naïve\t👍🏽", "naïve\t👍🏽"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(ReplaceInvalidUtf8Copy(c.text, ' '), c.replaced) << c.text;
    std::string text = c.text;
    ConvertToInterchangeValid(&text);
    EXPECT_EQ(text, c.interchange) << c.text;
  }
}

TEST(Utf8Test, StepsAndCounts) {
  EXPECT_EQ(Utf8CodepointCount("añ€😀"), 4);
  EXPECT_EQ(Utf8LengthInChars("añ€😀"), 4);
  // F0 announces four bytes, but the text ends after one. It still counts as a step.
  EXPECT_EQ(Utf8LengthInChars("a\xF0"), 2);
  const char text[] = "aé\xF0";
  // One byte for "a" and two for "é".
  EXPECT_EQ(Utf8SkipChars(text, 2), text + 3);
  EXPECT_EQ(Utf8SkipChars(text, 9), text + 4);  // stops at the NUL inside the cut character
  // Goes back over the second byte of "é" to its first.
  EXPECT_EQ(Utf8PrevCharStart(text, text + 3), text + 1);
  EXPECT_EQ(Utf8PrevCharStart(text, text), text);

  const struct {
    std::string_view text;
    bool has_full_char;
  } kCases[] = {{"", false}, {"a", true},         {"\x80", false},         {"\xC3", false},
                {"é", true}, {"\xE2\x82", false}, {"\xF0\x9F\x98", false}, {"😀", true}};
  // "\x80" fails because a lone continuation byte needs a second byte to be judged.
  for (const auto& c : kCases) EXPECT_EQ(Utf8HasFullChar(c.text), c.has_full_char) << c.text;
}

TEST(Utf8Test, SplitsIntoPiecesOfEqualLength) {
  const auto split = [](std::string_view text, int length) {
    return std::vector<std::string>(absl::StrSplit(Sv(text), Utf8FixedLengthDelimiter(length)));
  };
  EXPECT_THAT(split("añ€😀", 1), ElementsAre("a", "ñ", "€", "😀"));
  // The last piece is shorter, as one character is left.
  EXPECT_THAT(split("añ€😀x", 2), ElementsAre("añ", "€😀", "x"));
  // 28 is no continuation byte, so C3 counts as a character of its own and the split goes on
  // behind it.
  EXPECT_THAT(split("\xC3\x28", 1), ElementsAre("\xC3", "("));
  EXPECT_DEATH(Utf8FixedLengthDelimiter(0), "0 < length");
}

}  // namespace
