#include "inputmethod/keyboard/decoder/base/key-neighbourhood.h"

#include <gtest/gtest.h>

#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

TEST(KeyNeighbourhoodTest, KnowsTheNeighboursOfAKey) {
  KeyNeighbourhood keys;
  EXPECT_FALSE(keys.IsPointInKeyForCode(500, 225, 'g'));
  EXPECT_FALSE(keys.AreNeighbourKeys('g', 'h'));

  keys.SetLayout(fixtures::QwertyLayout());
  std::string neighbours;
  for (char c = 'a'; c <= 'z'; ++c) {
    EXPECT_EQ(keys.AreNeighbourKeys('g', c), keys.AreNeighbourKeys(c, 'g'));
    if (keys.AreNeighbourKeys('g', c)) neighbours += c;
  }
  EXPECT_EQ(neighbours, "bcfhtvy");
  EXPECT_TRUE(keys.AreNeighbourKeys('b', ' '));
  EXPECT_FALSE(keys.AreNeighbourKeys('g', ' '));
  EXPECT_FALSE(keys.AreNeighbourKeys('g', 0));

  EXPECT_TRUE(keys.IsPointInKeyForCode(550, 300, 'g'));  // its corner
  EXPECT_FALSE(keys.IsPointInKeyForLabel(551, 300, "g"));
  EXPECT_TRUE(keys.IsPointNearKeyForLabel(551, 300, "g"));
  EXPECT_FALSE(keys.IsPointNearKeyForCode(500, 225, 'g'));  // the key itself does not count
  EXPECT_FALSE(keys.IsPointNearKeyForCode(500, 225, '1'));

  keys.SetLayout(KeyboardLayout());
  EXPECT_FALSE(keys.IsPointInKeyForCode(500, 225, 'g'));
}

TEST(KeyNeighbourhoodTest, ComparesWords) {
  KeyNeighbourhood keys;
  keys.SetLayout(fixtures::QwertyLayout());
  const std::string long_word(41, 'a');
  const struct {
    std::string a, b;
    float similarity;
  } kCases[] = {
      {"", "", 1},
      {"", "a", 0},
      {"a", "", 0},
      {long_word, long_word, 0},
      {long_word.substr(1), long_word.substr(1), 1},
      {"hello", "jello", 0.9f},  // a neighbour key
      {"hello", "cello", 0.8f},
      {"hello", "hlelo", 0.85f},
      {"hello", "hell", 0.8f},
      {"hello", "hellos", 0.75f},
      {"a", "xyz", 0},
      {"née", "nee", 1 - 1 / 3.0f},
  };
  for (const auto& c : kCases) {
    const SimilarityCosts costs = {1, 1.25f, 0.75f, 0.5f, 1};
    EXPECT_FLOAT_EQ(KeyboardAwareSimilarity(c.a, c.b, keys, costs), c.similarity) << c.a << c.b;
    EXPECT_FALSE(IsKeyboardAwareSimilar(c.a, c.b, keys, c.similarity + 0.001f, costs));
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
