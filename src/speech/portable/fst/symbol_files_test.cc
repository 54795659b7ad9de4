/*
 * Checks that a text table keeps both symbols when two share a key.
 */
#include "speech/portable/fst/symbol_files.h"

#include <gtest/gtest.h>

#include <string>

#include "testing/files.h"

namespace speech {
namespace {

TEST(SymbolFilesTest, KeepsSymbolsThatShareAKey) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/words.sym";
  // Sorting by key would look up key 1 twice and keep three symbols of four, so the unsorted table
  // must come back.
  fixtures::WriteFile(path, "hello 2\nHi 1\nhi 1\n<S> 0\n");
  const auto symbols = ReadTextSymbols(path);
  ASSERT_NE(symbols, nullptr);
  EXPECT_EQ(symbols->Find("<S>"), 0);
  EXPECT_EQ(symbols->Find("Hi"), 1);
  EXPECT_EQ(symbols->Find("hi"), 1);
  EXPECT_EQ(symbols->Find("hello"), 2);
}

}  // namespace
}  // namespace speech
