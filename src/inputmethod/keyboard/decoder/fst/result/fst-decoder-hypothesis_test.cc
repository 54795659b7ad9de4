/*
 * Checks how texts are joined and how the list treats equal texts, fixed beginnings and words that
 * continue. The cases build hypotheses from plain words and compare the texts that remain, in
 * their order.
 */
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

// The apostrophe makes the second text differ from the first, so a mix-up would show. The whole
// score goes in as the spatial one, and decoder_index stays 0.
FstDecoderHypothesis Hypothesis(const std::vector<std::string>& words, float score) {
  std::vector<HypothesisAlignment> alignment;
  for (const std::string& word : words) {
    alignment.emplace_back();
    alignment.back().text = word;
    alignment.back().second_text = word + "'";
  }
  return FstDecoderHypothesis(alignment, score, 0, false, false);
}

std::vector<std::string> Texts(const FstDecoderHypothesisList& list) {
  std::vector<std::string> texts;
  for (const FstDecoderHypothesis& hypothesis : list.hypotheses()) texts.push_back(hypothesis.text);
  return texts;
}

TEST(FstDecoderHypothesisTest, JoinsWordsWithoutABlankInChineseAndJapanese) {
  const struct {
    std::vector<std::string> words;
    std::string text;
  } kCases[] = {
      {{"new", "york"}, "new york"},
      {{"日本", "です"}, "日本です"},
      {{"日本", "hotel", "です"}, "日本 hotel です"},
      {{"", "a"}, "a"},
  };
  for (const auto& c : kCases) EXPECT_EQ(Hypothesis(c.words, 0).text, c.text);
  EXPECT_EQ(Hypothesis({"new", "york"}, 0).second_text, "new' york'");
}

TEST(FstDecoderHypothesisListTest, KeepsTheBetterOfEqualTextsAndSorts) {
  FstDecoderHypothesisList list;
  EXPECT_EQ(list.Best(), nullptr);
  list.Add(Hypothesis({"low"}, -9), false);
  // The better one comes in the middle: -4 replaces -5, and then -6 has to give way, so neither
  // the first nor the last wins by its place.
  for (const float score : {-5, -4, -6}) list.Add(Hypothesis({"word"}, score), false);
  FstDecoderHypothesis typed = Hypothesis({"word"}, -1);
  // A raw key has its own entry, which is why "word" is expected twice below, with -1 and with -4.
  typed.raw_key = true;
  list.Add(typed, false);
  EXPECT_EQ(list.Best()->score(), -1);
  list.Finalize();
  EXPECT_THAT(Texts(list), testing::ElementsAre("word", "word", "low"));
  EXPECT_EQ(list.hypotheses()[1].score(), -4);
}

TEST(FstDecoderHypothesisListTest, HoldsHypothesesToTheirBeginning) {
  FstDecoderHypothesisList list({"new"});
  list.Add(Hypothesis({"new", "york"}, -1), false);
  // Nothing would be left of this one after the beginning; the next fails because whole words are
  // compared, and "newt" only starts like "new".
  list.Add(Hypothesis({"new"}, -1), false);
  list.Add(Hypothesis({"newt", "york"}, -1), false);
  EXPECT_THAT(Texts(list), testing::ElementsAre("york"));
  EXPECT_EQ(list.Best()->second_text, "york'");
}

TEST(FstDecoderHypothesisListTest, MarksWordsThatContinueOnce) {
  FstDecoderHypothesisList first, merged;
  first.Add(Hypothesis({"a", "hel"}, -1), true);
  // A prediction that is spelled with the mark is no such word.
  FstDecoderHypothesis predicted;
  predicted.text = "odd\u200b";
  first.Add(predicted, false);
  merged.Merge(first);
  // The mark was set by the first Add, taken off by Merge and set again by the second Add, so it
  // must be there exactly once.
  EXPECT_THAT(Texts(merged), testing::ElementsAre("a hel\u200b", "odd\u200b"));
  const FstDecoderHypothesis& continuing = merged.hypotheses()[0];
  EXPECT_TRUE(continuing.continues);
  EXPECT_TRUE(continuing.alignment.back().continues);
  EXPECT_EQ(continuing.alignment.back().text, "hel\u200b");

  // A full word gives way to a continuing one only within a language.
  FstDecoderHypothesisList full;
  full.Add(Hypothesis({"hel"}, -5), false);
  FstDecoderHypothesis other = Hypothesis({"hel"}, -1);
  // With -1 against -5 the score alone would let it win; index 2 against the stored 0 keeps it
  // out. Set back to 0 below, it replaces the full word.
  other.decoder_index = 2;
  full.Add(other, true);
  EXPECT_THAT(Texts(full), testing::ElementsAre("hel"));
  other.decoder_index = 0;
  full.Add(other, true);
  EXPECT_THAT(Texts(full), testing::ElementsAre("hel\u200b"));
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
