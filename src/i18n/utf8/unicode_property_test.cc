/*
 * Compares the character sets with the installed ICU over the whole code space, then checks script
 * membership and the measuring of runs on chosen cases. The categories from ICU are limited to
 * characters known in Unicode 12.1, so a newer ICU does not make the comparison fail for
 * characters added since.
 */
#include "i18n/utf8/unicode_property.h"

#include <gtest/gtest.h>
#include <unicode/uchar.h>

#include <cstring>
#include <set>

namespace {

// ICU reports an age of 0 for an unassigned code point, which is therefore not known either.
bool IsInUnicode12(int32_t c) {
  UVersionInfo age;
  u_charAge(c, age);
  return age[0] != 0 && (age[0] < 12 || (age[0] == 12 && age[1] <= 1));
}

TEST(UnicodePropertyTest, AgreesWithIcuOnAllCodepoints) {
  // The same list stands in PrintProperties of unicode_tables_main.cc; a change to one needs the
  // other and a new data header.
  const std::set<int32_t> kTypedInWords = {'+',     '_',     0x200C,  0x200D, 0x309B, 0x309C,
                                           0x30A0,  0x32FF,  0xFF06,  0xFF0B, 0xFF3F, 0x1F19B,
                                           0x1F19E, 0x1F19F, 0x1F1A5, 0x1F23B};
  for (int32_t c = 0; c <= 0x10FFFF; ++c) {
    const uint32_t category = IsInUnicode12(c) ? U_GET_GC_MASK(c) : 0;
    // ASSERT ends the test at the first difference, where EXPECT could report thousands.
    ASSERT_EQ(IsUpperCodepoint(c), (category & U_GC_LU_MASK) != 0) << c;
    ASSERT_EQ(IsLowerCodepoint(c), (category & U_GC_LL_MASK) != 0) << c;
    ASSERT_EQ(TitleProperty().Holds(c), (category & U_GC_LT_MASK) != 0) << c;
    ASSERT_EQ(IsAlnumCodepoint(c), (category & (U_GC_L_MASK | U_GC_M_MASK | U_GC_N_MASK)) != 0 ||
                                       kTypedInWords.count(c) > 0)
        << c;
    ASSERT_EQ(IsWhitespaceCodepoint(c), u_isUWhiteSpace(c) != 0) << c;
    ASSERT_EQ(HorizWhitespaceProperty().Holds(c), u_isblank(c) != 0) << c;
  }
}

// Several cases sit at the edge of a range, such as 0x9FEF and 0x9FF0, or in two scripts, such as
// 0x3005. The value -1 checks that a number outside Unicode is in no set.
TEST(UnicodePropertyTest, KnowsScripts) {
  const struct {
    int32_t codepoint;
    const char* sets;  // Chinese, Japanese, Thai, CJK
  } kCases[] = {{'a', ""},     {0x4E2D, "cx"}, {0x3042, "jx"}, {0xAC00, "x"}, {0x3005, "cjx"},
                {0x0E01, "t"}, {0x0E3F, ""},   {0x9FEF, "cx"}, {0x9FF0, ""},  {0x2EBE0, "cx"},
                {0x30FB, ""},  {0x3105, "cx"}, {0xFF71, "jx"}, {-1, ""}};
  for (const auto& c : kCases) {
    const auto expected = [&c](char set) { return std::strchr(c.sets, set) != nullptr; };
    EXPECT_EQ(IsChineseLetter(c.codepoint), expected('c')) << c.codepoint;
    EXPECT_EQ(JapaneseLetterProperty().Holds(c.codepoint), expected('j')) << c.codepoint;
    EXPECT_EQ(ThaiLetterProperty().Holds(c.codepoint), expected('t')) << c.codepoint;
    EXPECT_EQ(IsCjkCodepoint(c.codepoint), expected('x')) << c.codepoint;
  }
}

// Lengths are in bytes: U+3000 takes three and U+00A0 two. The byte A0 alone is malformed, not a
// no-break space.
TEST(UnicodePropertyTest, MeasuresRuns) {
  const UnicodeProperty& space = WhitespaceProperty();
  const struct {
    std::string_view text;
    size_t span, span_backwards, span_not;
  } kCases[] = {
      {"", 0, 0, 0},           {"  ab", 2, 0, 0}, {"ab  ", 0, 2, 2}, {"\u3000é\u00A0", 3, 2, 0},
      {" \xE3\x80", 1, 0, 0},  // malformed text is no space
      {"a\xE3\x80 ", 0, 1, 3}, {"\xA0", 0, 0, 1},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(space.Span(c.text), c.span) << c.text;
    EXPECT_EQ(space.SpanBackwards(c.text), c.span_backwards) << c.text;
    EXPECT_EQ(space.SpanNot(c.text), c.span_not) << c.text;
  }
  const UnicodeText text = UTF8ToUnicodeText("Aé  b");
  EXPECT_EQ(*space.SpanNot(text.begin(), text.end()), ' ');
  // Chains the two calls: SpanNot stops at the first space, and Span goes on from there past both
  // spaces to the b.
  EXPECT_EQ(*space.Span(space.SpanNot(text.begin(), text.end()), text.end()), 'b');
  EXPECT_FALSE(IsUpperUtf8Char("\xC3"));
  // The first character decides, so the small a after it does not matter.
  EXPECT_TRUE(IsUpperUtf8Char("Éa"));
}

}  // namespace
