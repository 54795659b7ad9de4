/*
 * Checks the cutting into tokens by itself, then the n-grams built from them with their context,
 * count and time.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-tokenizer.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"

namespace keyboard {
namespace decoder {
namespace lm {
namespace twiddler {
namespace {

using testing::ElementsAre;

TEST(TwiddlerTokenizerTest, CutsAtSpacesAndPunctuation) {
  const TwiddlerTokenizer tokenizer;
  // Spaces at either end, or next to punctuation, yield no empty tokens.
  EXPECT_THAT(tokenizer.Tokenize(" hi, you (there) "),
              ElementsAre("hi", ",", "you", "(", "there", ")"));
  EXPECT_THAT(tokenizer.Tokenize("a/b \"quoted\" x\u00A0y é?"),
              ElementsAre("a/b", "\"quoted\"", "x\u00A0y", "é", "?"));
  EXPECT_THAT(tokenizer.Tokenize(""), ElementsAre());
}

// An expected entry reads context|word. At order 3 the d of "a b\tc d" sees just "b c", as a has
// dropped out, while the full stop leaves "thanks" without context.
TEST(TwiddlerTokenizerTest, CountsWordsInTheirContext) {
  const struct {
    const char* text;
    int order;
    std::vector<std::string> ngrams;
  } kCases[] = {
      {"see you. thanks", 3, {"|see", "see|you", "|thanks"}},
      {"a b\tc d", 3, {"|a", "a|b", "a b|c", "b c|d"}},
      {"a b", 1, {"|a", "|b"}},
      {"cafe\u0301 你好", 2, {"|café", "café|你", "你|好"}},
      {"  ?!", 3, {}},
  };
  for (const auto& c : kCases) {
    // Starts with one n-gram in the list to show that old content is cleared: for "  ?!" it would
    // otherwise remain.
    std::vector<Ngram> ngrams(1);
    TwiddlerTokenizer().TokenizeCandidate(c.text, 77, c.order, &ngrams);
    std::vector<std::string> found;
    for (const Ngram& ngram : ngrams) {
      found.push_back(ngram.context() + "|" + ngram.word());
      EXPECT_EQ(ngram.count(), 1);
      EXPECT_EQ(ngram.time(), 77);
    }
    EXPECT_EQ(found, c.ngrams) << c.text;
  }
}

}  // namespace
}  // namespace twiddler
}  // namespace lm
}  // namespace decoder
}  // namespace keyboard
