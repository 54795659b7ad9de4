/*
 * Checks walking, ownership and repair of a UnicodeText, telling by the data pointers whether
 * bytes were copied.
 */
#include "util/utf8/unicodetext.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "platform/android-log.h"

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// The four characters take 1, 2, 3 and 4 bytes, so each branch of the iterator's decoder runs.
TEST(UnicodeTextTest, WalksCodepointsBothWays) {
  const UnicodeText text = UTF8ToUnicodeText("añ€😀");
  EXPECT_THAT(std::vector<int32_t>(text.begin(), text.end()),
              ElementsAre('a', 0xF1, 0x20AC, 0x1F600));
  EXPECT_THAT(std::vector<int32_t>(text.rbegin(), text.rend()),
              ElementsAre(0x1F600, 0x20AC, 0xF1, 'a'));
  EXPECT_EQ(text.size(), 4);
  EXPECT_EQ(UnicodeText(std::next(text.begin()), text.end()).utf8(), "ñ€😀");
}

TEST(UnicodeTextTest, CopiesOnlyWhatItChanges) {
  const std::string source = "a long text that is interchange-valid";
  UnicodeText text = UTF8ToUnicodeText(source);
  // The same address proves that the text views the source.
  EXPECT_EQ(text.utf8().data(), source.data());
  const UnicodeText copy = text;
  EXPECT_NE(copy.utf8().data(), source.data());
  // The first change makes the text own its bytes, which is why `source` stays as it was.
  text.push_back(0xE9);
  text.append(copy);
  EXPECT_EQ(text.utf8(), source + "é" + source);
  EXPECT_EQ(source, "a long text that is interchange-valid");
  text.clear();
  EXPECT_TRUE(text.empty());
}

TEST(UnicodeTextTest, RepairsAndReportsInvalidInput) {
  // Drops what was logged earlier, so that the count below covers this test alone.
  platform::TakeLogEntries();
  UnicodeText text;
  // FF, FE and the control character 01 become one space each.
  EXPECT_EQ(text.CopyUtf8("a\xFF\xFE\x01").utf8(), "a   ");
  text.push_back(0xFFFE);
  EXPECT_EQ(text.utf8(), "a    ");
  const auto log = platform::TakeLogEntries();
  ASSERT_EQ(log.size(), 2u);
  EXPECT_THAT(log[0].text, HasSubstr("UTF-8 buffer is not interchange-valid."));
  EXPECT_THAT(log[1].text, HasSubstr("Not an interchange-valid Unicode code point: 0xfffe"));
}

}  // namespace
