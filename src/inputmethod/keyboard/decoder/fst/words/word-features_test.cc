/*
 * Checks which runs are taken from a word, when the cache forgets, and how both ends of the lookup
 * work together on a real trie. The cache is tested through a reader that counts its calls, as
 * hits and misses can't be told from the answers.
 */
#include "inputmethod/keyboard/decoder/fst/words/word-features.h"

#include <gtest/gtest.h>

namespace keyboard {
namespace decoder {
namespace {

using Features = std::vector<std::string>;

TEST(WordFeatureExtractorTest, TakesAllRunsOfCharacters) {
  // In the third case "^ab$" is just 4 characters long, which is too short for n = 4.
  const struct {
    int ngram_size;
    std::string_view word;
    Features features;
  } kCases[] = {
      {3, "Ab", {"^ab", "ab$"}},
      {3, "\xC3\x89t\xC3\xA9", {"^et", "ete", "te$"}},  // "Été"
      {4, "ab", {}},
      {0, "ab", {}},
      {3, "ab1", {}},
      {3, "a-b", {}},
  };
  for (const auto& c : kCases) {
    fst::TypoDetectorParams params;
    params.set_ngram_size(c.ngram_size);
    params.set_word_start_padding("^");
    params.set_word_end_padding("$");
    EXPECT_EQ(WordFeatureExtractor(params).Extract(c.word), c.features) << c.word;
  }
}

class CountingReader : public WordFeatureReaderInterface {
 public:
  // The count lives outside because the cache takes ownership of the reader.
  explicit CountingReader(int* num_calls) : num_calls_(num_calls) {}
  bool Contains(std::string_view text) override {
    ++*num_calls_;
    return text != "tzq";
  }

 private:
  int* const num_calls_;
};

TEST(CachedWordFeatureReaderTest, EmptiesItselfAtAHundredAnswers) {
  int num_calls = 0;
  CachedWordFeatureReader reader(std::make_unique<CountingReader>(&num_calls));
  // Fills the cache to the most it holds, so the "0" asked next is still a hit.
  for (int i = 0; i < 99; ++i) reader.Contains(std::to_string(i));
  EXPECT_TRUE(reader.Contains("0"));
  EXPECT_EQ(num_calls, 99);
  EXPECT_FALSE(reader.Contains("tzq"));
  // A hit: false answers are remembered as well.
  EXPECT_FALSE(reader.Contains("tzq"));
  EXPECT_EQ(num_calls, 100);
  // The first "tzq" was the hundredth different question and emptied the cache, so "0" has to be
  // asked anew.
  reader.Contains("0");
  EXPECT_EQ(num_calls, 101);
}

TEST(WordFeatureLookupTest, FindsPiecesThatNoWordHas) {
  fst::TypoDetectorParams params;
  // No padding is set, so "Hell" gives just "hel" and "ell".
  params.set_ngram_size(3);
  const WordFeatureExtractor extractor(params);
  ::fst::SymbolTable known;
  for (const char* text : {"hell", "ello"}) known.AddSymbol(text);
  known.AddSymbol("hel");
  known.AddSymbol("ell");
  const WordFilter filter(known);
  TrieWordFeatureReader reader(&filter.trie());
  EXPECT_FALSE(WordFeatureLookup(extractor, &reader, "Hell"));
  EXPECT_TRUE(WordFeatureLookup(extractor, &reader, "hello"));  // "llo"; "ello" is a prefix only
  // The digit leaves no runs to look up, although "llo" is still unknown.
  EXPECT_FALSE(WordFeatureLookup(extractor, &reader, "hello1"));
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
