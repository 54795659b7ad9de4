/*
 * Builds small key and word tables and checks the labels that LiteralSymbols draws from them for
 * the newer spelling, the legacy one and a table with no literals.
 */
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

TEST(LiteralSymbolsTest, FindsBothConventions) {
  ::fst::SymbolTable keys;
  // Label 9 is just below kFirstKeySymbol, so the first case must not report label 5, which
  // belongs to 0x9A low.
  keys.AddSymbol("low", 9);
  // In range by its label, but left out by its text.
  keys.AddSymbol("sil", 10);
  keys.AddSymbol("a", 11);
  keys.AddSymbol("b", 12);

  const struct {
    std::vector<std::string> symbols;  // labels from 1
    bool legacy;
    int32_t begin, end;
    std::vector<int32_t> labels;
  } kCases[] = {
      {{"\x86", "\x87",
        "\x9a"
        "a",
        "\x9asil", "\x9alow", "<OOV>"},
       false,
       1,
       2,
       {3}},
      {{"<OOV>", "</OOV>", "___b", "___a", "___sil"}, true, 1, 2, {3, 4}},
      {{"a", "b"}, false, -1, -1, {}},
  };
  for (const auto& c : kCases) {
    ::fst::SymbolTable words;
    words.AddSymbol("<epsilon>", 0);
    // With <epsilon> at 0, labels count up from 1 in the order listed: in the legacy case ___b
    // gets 3 and ___a gets 4.
    for (const std::string& symbol : c.symbols) words.AddSymbol(symbol);
    const LiteralSymbols literals(keys, words);
    EXPECT_EQ(literals.legacy(), c.legacy);
    EXPECT_EQ(literals.begin_label(), c.begin);
    EXPECT_EQ(literals.end_label(), c.end);
    EXPECT_THAT(literals.labels(), testing::UnorderedElementsAreArray(c.labels));
    const std::string symbol = literals.MakeLiteralSymbol("x");
    EXPECT_EQ(literals.LiteralText(symbol), "x");
    EXPECT_EQ(literals.LiteralText(""), "");
    EXPECT_EQ(LiteralSymbols::IsLiteralChar(symbol), !c.legacy);
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
