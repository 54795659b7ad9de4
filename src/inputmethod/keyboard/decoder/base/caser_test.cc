/*
 * Runs casers on chosen texts with the results expected in each language, then compares the caser
 * for an empty language code with ICU's root locale on single characters. Characters newer than
 * Unicode 12 are left out of that comparison.
 */
#include "inputmethod/keyboard/decoder/base/caser.h"

#include <gtest/gtest.h>
#include <unicode/locid.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Unicode 12 had all characters of the text.
bool IsKnown(const std::string& text) {
  for (const int32_t c : CodepointsFromUtf8(text)) {
    UVersionInfo age;
    u_charAge(c, age);
    // ICU reports age 0 for a code point that is not assigned, so those count as unknown too.
    if (age[0] == 0 || age[0] > 12) return false;
  }
  return true;
}

TEST(CaserTest, FollowsTheRulesOfTheLanguage) {
  const struct {
    const char* language;
    const char* text;
    const char* lower;
    const char* upper;
    const char* title;
  } kCases[] = {
      {"en", "straße", "straße", "STRASSE", "Straße"},
      {"de", "ßa", "ßa", "SSA", "Ssa"},
      {"en", "İ", "i\u0307", "İ", "İ"},
      {"en", "«hi»", "«hi»", "«HI»", "«Hi»"},
      {"en", "1st", "1st", "1ST", "1st"},
      {"el", "ΟΔΟΣ", "οδος", "ΟΔΟΣ", "ΟΔΟΣ"},
      {"el", "ΟΔΟΣ ΤΟΥ Σ", "οδοσ του ς", "ΟΔΟΣ ΤΟΥ Σ", "ΟΔΟΣ ΤΟΥ Σ"},
      {"el", "Σ", "σ", "Σ", "Σ"},
      {"hr", "ǆep", "ǆep", "ǄEP", "ǅep"},
      {"tr", "Iiİ", "ıii", "Iİİ", "Iiİ"},
      {"tr", "I\u0307x", "ix", "I\u0307X", "I\u0307x"},
      {"tr", "I\u0323\u0307", "i\u0323", "I\u0323\u0307", "I\u0323\u0307"},
      {"az", "ilk", "ilk", "İLK", "İlk"},
      {"tr_TR", "Ii", "ii", "II", "Ii"},
      {"lt", "Ì", "i\u0307\u0300", "Ì", "Ì"},
      {"lt", "I\u0301", "i\u0307\u0301", "I\u0301", "I\u0301"},
      {"lt", "I\u0323\u0301J", "i\u0307\u0323\u0301j", "I\u0323\u0301J", "I\u0323\u0301J"},
      {"lt", "IR", "ir", "IR", "IR"},
  };
  for (const auto& c : kCases) {
    // Each text goes through all three mappings, so a rule for small letters is also seen to leave
    // capitals and titles alone.
    const std::unique_ptr<CaserInterface> caser = MakeCaser(c.language);
    EXPECT_EQ(caser->ToLower(c.text), c.lower) << c.language << " " << c.text;
    EXPECT_EQ(caser->ToUpper(c.text), c.upper) << c.language << " " << c.text;
    EXPECT_EQ(caser->ToTitle(c.text), c.title) << c.language << " " << c.text;
  }
}

TEST(CaserTest, AgreesWithIcuOnSingleCharacters) {
  // An empty code gets BaseCaser, which is comparable to the root locale because neither has rules
  // of a single language.
  const std::unique_ptr<CaserInterface> caser = MakeCaser("");
  for (int32_t c = 0x20; c <= 0xFFFF; ++c) {
    // Surrogates, for one, have no valid form in UTF-8.
    if (!IsInterchangeValidCodepoint(c)) continue;
    const auto utf8 = [](icu::UnicodeString text) {
      std::string result;
      return text.toUTF8String(result);
    };
    const icu::UnicodeString character(static_cast<UChar32>(c));
    const std::string text = utf8(character);
    // ICU changes a string in place, so each mapping works on a copy of `character`.
    const std::string lower = utf8(icu::UnicodeString(character).toLower(icu::Locale::getRoot()));
    const std::string upper = utf8(icu::UnicodeString(character).toUpper(icu::Locale::getRoot()));
    // The mapped texts are checked as well, because an old letter can get its counterpart in a
    // later Unicode version.
    if (!IsKnown(text + lower + upper)) continue;
    ASSERT_EQ(caser->ToLower(text), lower) << c;
    ASSERT_EQ(caser->ToUpper(text), upper) << c;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
