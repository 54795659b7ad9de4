/*
 * Checks word splitting, composition, syllable spellings and the reserved term ids by short
 * examples with their exact results.
 */
#include "inputmethod/keyboard/lm/base/text-helpers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "inputmethod/keyboard/lm/base/constants.h"

namespace keyboard {
namespace lm {
namespace {

using testing::ElementsAre;

TEST(TextHelpersTest, SplitsWords) {
  EXPECT_THAT(SplitWords("abc你好def", false), ElementsAre("abc", "你好", "def"));
  EXPECT_THAT(SplitWords("abc你好def", true), ElementsAre("abc", "你", "好", "def"));
  // Runs of spaces give no empty words, and a space parts Chinese letters even without
  // split_chinese.
  EXPECT_THAT(SplitWords("  good  day 你 好", false), ElementsAre("good", "day", "你", "好"));
  EXPECT_THAT(SplitWords(" ", true), ElementsAre());
}

TEST(TextHelpersTest, ComposesAccentsButKeepsAngleBrackets) {
  EXPECT_EQ(NormalizeText("e\u0301 <S> =\u0338 <\u0338 n\u0303>"), "é <S> ≠ <\u0338 ñ>");
  EXPECT_EQ(NormalizeText(""), "");
}

TEST(TextHelpersTest, SpellsSyllablesInFullAndByInitials) {
  const auto spell = [](std::vector<std::string> syllables) {
    return BuildSyllableSpellings(syllables);
  };
  EXPECT_THAT(spell({"ni"}), ElementsAre("ni"));
  // The set is sorted by bytes, and a space comes before "i", so "n Hao" stands before "ni H".
  EXPECT_THAT(spell({"ni", "hao"}), ElementsAre("n H", "n Hao", "ni H", "ni Hao"));
  // "z" appears only with all other syllables shortened too; "an" starts with a vowel and stays
  // whole.
  EXPECT_THAT(spell({"zhong", "guo", "an"}),
              ElementsAre("z G An", "zh G An", "zh Guo An", "zhong G An", "zhong Guo An"));
}

TEST(ConstantsTest, ReservesTermIds) {
  for (int id = 0; id < kNotReservedId; ++id) {
    EXPECT_EQ(GetReservedTermId(GetReservedTermText(id)), id);
  }
  // Case matters.
  EXPECT_EQ(GetReservedTermId("<s>"), kNotReservedId);
  EXPECT_EQ(GetReservedTermText(kNotReservedId), "");
}

}  // namespace
}  // namespace lm
}  // namespace keyboard
