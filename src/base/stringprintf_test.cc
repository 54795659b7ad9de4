/*
 * Formats texts around the 1024-byte stack buffer, where 1023 characters still fit and 1024 take
 * the second pass.
 */
#include "base/stringprintf.h"

#include <gtest/gtest.h>

namespace {

TEST(StringPrintfTest, FormatsTextsOfEveryLength) {
  for (int size : {0, 1, 1023, 1024, 5000}) {
    const std::string wide(size, 'x');
    EXPECT_EQ(StringPrintf("%s", wide.c_str()), wide);
    std::string text = "before ";
    StringAppendF(&text, "%d %s", 7, wide.c_str());
    EXPECT_EQ(text, "before 7 " + wide);
  }
}

}  // namespace
