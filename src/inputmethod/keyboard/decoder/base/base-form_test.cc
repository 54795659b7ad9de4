/*
 * Checks the accent folds against ICU's decomposition data, short texts from several scripts
 * against expected results, and the lowering of single letters against ICU up to the last code
 * point.
 */
#include "inputmethod/keyboard/decoder/base/base-form.h"

#include <gtest/gtest.h>
#include <unicode/normalizer2.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include <set>

#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// ICU knows what an accented letter consists of.
TEST(BaseFormTest, DropsAccents) {
  // Й decomposes to И but has no entry in the table. The last five fold by one step only: U+0390
  // gives ϊ, while ICU decomposes it fully to ι.
  const std::set<int32_t> kKept = {0x0419, 0x0439,                  // Й is a letter of its own
                                   0x01FE, 0x01FF, 0x04EA, 0x04EB,  // these go further, to O
                                   0x0385, 0x0390, 0x03B0, 0x03D3, 0x03D4};
  UErrorCode error = U_ZERO_ERROR;
  const icu::Normalizer2* nfkd = icu::Normalizer2::getNFKDInstance(error);
  int accented = 0;
  for (int32_t c = 0; c < 0x1F00; ++c) {
    // Jumps over the blocks between the two ranges compared, 0x0000 to 0x04FF and 0x1E00 to
    // 0x1EFF.
    if (c == 0x500) c = 0x1E00;
    icu::UnicodeString parts;
    if (kKept.count(c) > 0 || !nfkd->getRawDecomposition(c, parts) || c == 0x1E9B) continue;
    ++accented;
    EXPECT_EQ(BaseFormFold(c), nfkd->normalize(icu::UnicodeString(c), error).char32At(0)) << c;
  }
  // Shows that the loop compared something; without this, skipping every character would pass too.
  EXPECT_GT(accented, 600);
}

TEST(BaseFormTest, FoldsLettersOfEveryScript) {
  const struct {
    const char* text;
    const char* folded;
  } kCases[] = {
      {"Crème BRÛLÉE 3!", "creme brulee 3!"},
      {"ÆØÞßđłŊ", "aotsdlŋ"},
      {"İıI", "iii"},
      {"ẞỺẟ", "sld"},
      {"йщъҠң", "йшькн"},
      {"\u05F0\uFB2B\uFB1F\u05D0", "\u05D5\u05E9\u05D9\u05D0"},
      {"\u0623\u0647\u0628", "\u0627\u06C1\u0628"},
      {"\u0941\u0942\u0943", "\u0909\u0942\u090B"},
      {"\u09BE\u0A3E\u0ABE\u0BBE\u0C3E\u0CBE\u0D3E", "\u0986\u0A06\u0A86\u0B86\u0C06\u0C86\u0D06"},
      {"\u0C44\u0B57\u0DDE\u0E0B\u0E01", "\u0C60\u0B13\u0D96\u0E27\u0E01"},
      {"თᎩꭹᏽ", "ტꭶꭶꮉ"},
  };
  for (const auto& c : kCases) {
    EXPECT_EQ(CodepointsToUtf8(ToLowerBaseFormCodepoints(c.text)), c.folded) << c.text;
  }
}

TEST(BaseFormTest, LowersOlderLettersOnly) {
  int lowered = 0;
  for (int32_t c = 0x80; c <= 0x10FFFF; ++c) {
    const int32_t lower = ToLowerCodepointSimple(c);
    if (lower == c) continue;
    EXPECT_EQ(lower, u_tolower(c));
    ++lowered;
  }
  // The loop passes over letters that stay the same, so this count is what notices a letter that
  // stops or starts being lowered.
  EXPECT_EQ(lowered, 1283);
  // 0x10570 is not in kKeptCapitals, so SimpleLowerCase itself has to leave it alone.
  for (const int32_t c : {0x037F, 0x10C7, 0x1C90, 0x1CBF, 0xA7AE, 0xA7C4, 0x10570}) {
    EXPECT_EQ(ToLowerCodepointSimple(c), c);
  }
  EXPECT_EQ(ToLowerCodepointSimple('Q'), 'q');
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
