/*
 * Compares the mappings with those of ICU for the code points from 0 to 0x10FFFF, then tries whole
 * texts and a broken one. ICU may know newer characters than the tables do, so In first takes its
 * answers back to a given Unicode version.
 */
#include "i18n/utf8/case_mapping.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unicode/uchar.h>
#include <unicode/unistr.h>

#include "platform/android-log.h"
#include "util/utf8/utf8.h"

namespace {

bool IsInUnicode(int32_t c, int major, int minor) {
  UVersionInfo age;
  u_charAge(c, age);
  // ICU gives an unassigned code point the age 0.0. For version 12.1, age 12.0 passes and 13.0
  // does not.
  return age[0] != 0 && (age[0] < major || (age[0] == major && age[1] <= minor));
}

// What a mapping was when both its ends existed.
int32_t In(int major, int minor, int32_t c, int32_t mapped) {
  return IsInUnicode(c, major, minor) && IsInUnicode(mapped, major, minor) ? mapped : c;
}

TEST(CaseMappingTest, AgreesWithIcuOnAllCodepoints) {
  for (int32_t c = 0; c <= 0x10FFFF; ++c) {
    ASSERT_EQ(SimpleLowerCase(c), In(12, 1, c, u_tolower(c))) << c;
    ASSERT_EQ(SimpleUpperCase(c), In(12, 1, c, u_toupper(c))) << c;
    ASSERT_EQ(SimpleTitleCase(c), In(12, 1, c, u_totitle(c))) << c;
    ASSERT_EQ(ToLowerCodepoint(c), In(6, 3, c, u_tolower(c))) << c;
    // Surrogates have no UTF-8 form that could be folded.
    if (!UniLib::IsValidCodepoint(c)) continue;
    std::string folded;
    icu::UnicodeString(static_cast<UChar32>(c)).foldCase().toUTF8String(folded);
    if (!IsInUnicode(c, 12, 1) || !IsInUnicode(CodepointsFromUtf8(folded)[0], 12, 1)) {
      folded = CodepointsToUtf8({c});
    }
    ASSERT_EQ(Utf8FoldCase(CodepointsToUtf8({c})), folded) << c;
  }
}

TEST(CaseMappingTest, MapsTexts) {
  EXPECT_EQ(Utf8ToLowerText("ÀÉ İ ΣΑΣ 1"), "àé i σασ 1");
  EXPECT_EQ(Utf8ToUpperText("straße"), "STRAßE");
  EXPECT_EQ(Utf8ToTitleText("ǆa"), "ǅA");
  EXPECT_EQ(Utf8FoldCase("Straße"), "strasse");
}

TEST(CaseMappingTest, RepairsBrokenTextWithoutLoggingIt) {
  // Drops what earlier tests logged, so that the count below is this call's.
  platform::TakeLogEntries();
  EXPECT_EQ(Utf8ToLowerText("SECRET\x80X"), "secret x");
  const auto log = platform::TakeLogEntries();
  ASSERT_EQ(log.size(), 1u);
  // Six letters, the bad byte and the X make 8; nothing of the text may follow the number.
  EXPECT_THAT(log[0].text, testing::EndsWith("Invalid UTF-8: 8\n"));
}

}  // namespace
