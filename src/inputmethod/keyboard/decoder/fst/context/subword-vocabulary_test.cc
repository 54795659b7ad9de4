/*
 * Checks spelling and pricing on a five-state model, with and without discounts. Each cost is
 * preset to -1, and words that cannot be spelt must leave it so.
 */
#include "inputmethod/keyboard/decoder/fst/context/subword-vocabulary.h"

#include <fst/vector-fst.h>
#include <gtest/gtest.h>

#include <optional>

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

TEST(SubwordVocabularyTest, SpellsWords) {
  // "ab" and, without an end, "abé"; state 1 is the start, 0 the unigram state.
  ::fst::SymbolTable symbols;
  for (const char* text : {"<eps>", "a", "b", "\xC3\xA9", "|"}) symbols.AddSymbol(text);
  ::fst::StdVectorFst lm;
  for (int i = 0; i < 5; ++i) lm.AddState();
  lm.SetStart(1);
  // The 9 is in no expected cost, as walks begin at state 0 and do not cross this arc.
  lm.AddArc(1, {0, 0, 9, 0});
  lm.AddArc(0, {1, 1, 1, 2});
  lm.AddArc(2, {2, 2, 2, 3});
  // State 4 has no arcs, so the separator cannot follow.
  lm.AddArc(3, {3, 3, 3, 4});
  // Ends "ab" at 1 + 2 + 4 = 7.
  lm.AddArc(3, {4, 4, 4, 0});

  // The escapes in the keys match the labels of "a", "b" and, in the longer key, the separator.
  const WeightDiscounter discounter(0.5, {{std::string("\1\2", 2), 1}, {"\1\2\4", 3}});
  SubwordVocabulary with_discounts(&lm, &symbols, &discounter, 4);
  SubwordVocabulary without(&lm, &symbols, nullptr, 4);
  const struct {
    std::string_view word;
    std::optional<float> cost;
  } kCases[] = {
      {"ab", 7}, {"a", std::nullopt}, {"ab\xC3\xA9", std::nullopt}, {"abx", std::nullopt}};
  for (const auto& c : kCases) {
    EXPECT_EQ(without.IsInVocabulary(c.word), c.cost.has_value()) << c.word;
    float cost = -1;
    EXPECT_EQ(without.Cost(c.word, &cost), c.cost.has_value());
    EXPECT_EQ(cost, c.cost.value_or(-1));
    if (c.cost.has_value()) {
      ASSERT_TRUE(with_discounts.Cost(c.word, &cost));
      EXPECT_EQ(cost, *c.cost + 0.5f + 1.5f);
    }
  }
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
