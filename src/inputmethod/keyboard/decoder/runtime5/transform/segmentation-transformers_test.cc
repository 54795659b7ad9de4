/*
 * Checks the word aligner by itself and then the transformers built on it. The aligner is tried on
 * fixed examples and on random typing, which is compared with a plain edit distance table. The
 * transformer tests write a context as a line of text, run SegmentSpan or AutoCommit on its span 2
 * and compare the line that comes out. They use Thai for cutting and English for the version that
 * does nothing.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/segmentation-transformers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <memory>
#include <random>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-alignment.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "inputmethod/keyboard/decoder/runtime5/transform/word-aligner.h"
#include "testing/context-text.h"
#include "testing/languages.h"
#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

using ::testing::ElementsAre;
using ::testing::IsEmpty;
using AutoCommitResult = SegmentationTransformersInterface::AutoCommitResult;

// EditCost and the budget in AgreesWithAFullTable spell out their costs as numbers, so they have
// to change along with these defaults.
const SegmentationParams::AlignmentCosts& Costs() {
  return SegmentationParams::AlignmentCosts::default_instance();
}

// Counts run from the start of all keys, not of each word. The list is empty when no alignment was
// found.
std::vector<int> KeysAtWordEnds(std::string_view keys, std::string_view text) {
  std::vector<int> ends;
  for (const WordEnd& end : AlignWords(fixtures::Taps(keys), text, Costs()).ends) {
    ends.push_back(end.typed_keys);
  }
  return ends;
}

TEST(WordAlignerTest, FindsWordsAmongSlips) {
  EXPECT_THAT(KeysAtWordEnds("hellpworldagain", "hello world again"), ElementsAre(5, 10, 15));
  EXPECT_THAT(KeysAtWordEnds("helloworldagain", "hello world again"), ElementsAre(5, 10, 15));
  // An extra key between two words goes to the one in front: the cuts give "helow", "worlda" and
  // "again".
  EXPECT_THAT(KeysAtWordEnds("helowworldaagain", "hello world again"), ElementsAre(5, 11, 16));
  // No key matches a letter, which costs more than the aligner allows.
  EXPECT_THAT(KeysAtWordEnds("xxxxxxxxxxx", "hello world"), IsEmpty());

  const WordAlignment alignment = AlignWords(fixtures::Taps("caleau"), "ça leau", Costs());
  ASSERT_EQ(alignment.ends.size(), 2u);
  // Two bytes for "ç", one for "a" and one for the space, which belongs to the word before it.
  EXPECT_EQ(alignment.ends[0].text_bytes, 4);
  EXPECT_EQ(alignment.ends[0].text_characters, 3);
  // The typed text has no space, so the same word ends one byte earlier there.
  EXPECT_EQ(AlignWordsOfText("ça leau").ends[0].typed_bytes, 3);
}

// The cost of an alignment, from a table that knows no shortcut.
int EditCost(const std::string& keys, const std::string& letters) {
  std::vector<std::vector<int>> cost(keys.size() + 1, std::vector<int>(letters.size() + 1));
  for (size_t i = 0; i <= keys.size(); ++i) {
    for (size_t k = 0; k <= letters.size(); ++k) {
      if (i == 0 || k == 0) {
        // Against nothing, each key or letter costs 500: three letters make 1500.
        cost[i][k] = 500 * (i + k);
        continue;
      }
      // An extra key or a missing letter costs 500. A wrong key costs 1000, as much as one of
      // each, so several alignments often tie.
      cost[i][k] = std::min({cost[i - 1][k] + 500, cost[i][k - 1] + 500,
                             cost[i - 1][k - 1] + (keys[i - 1] == letters[k - 1] ? 0 : 1000)});
    }
  }
  return cost.back().back();
}

TEST(WordAlignerTest, AgreesWithAFullTable) {
  // The fixed seed makes a failing run repeatable.
  std::mt19937 random(1);
  // With only four letters, chance matches and doubled letters are common, which makes the cuts
  // harder to find.
  const auto letter = [&] { return static_cast<char>('a' + random() % 4); };
  for (int run = 0; run < 3000; ++run) {
    std::string text, letters, keys;
    for (int word = 0; word < 3; ++word) {
      if (word > 0) text += ' ';
      for (int i = 1 + random() % 6; i > 0; --i) text += letter();
    }
    for (const char c : text) {
      if (c == ' ') continue;
      letters += c;
      // Of twelve values, 0 loses the letter, 1 puts an extra key before it and 2 replaces it, at
      // times with the same letter. The others type it correctly.
      const int slip = random() % 12;
      if (slip == 0) continue;
      if (slip == 1) keys += letter();
      keys += slip == 2 ? letter() : c;
    }
    const int cost = EditCost(keys, letters);
    // For 15 keys and 15 letters this is 3100, so six slips of 500 fit and seven do not.
    const int budget = 100 + 100 * (keys.size() + letters.size());
    const WordAlignment alignment = AlignWords(fixtures::Taps(keys), text, Costs());
    ASSERT_EQ(alignment.ends.size(), cost <= budget ? 3u : 0u) << keys << " for " << text;
    // Cut there, the words cost no more apart than together.
    int sum = 0, key = 0, byte = 0;
    for (const WordEnd& end : alignment.ends) {
      std::string word = text.substr(byte, end.text_bytes - byte);
      word.erase(std::remove(word.begin(), word.end(), ' '), word.end());
      // Only the costs are compared and not the places, since different cuts can be equally good.
      sum += EditCost(keys.substr(key, end.typed_keys - key), word);
      key = end.typed_keys;
      byte = end.text_bytes;
    }
    if (cost <= budget) {
      ASSERT_EQ(sum, cost) << keys << " for " << text;
    }
  }
}

class SegmentationTransformersTest : public ::testing::Test {
 protected:
  // Auto-correction is on, so AutoCommit may write the candidate's first word in place of the
  // typed one.
  SegmentationTransformersTest() {
    experiment_params_.set_enable_segmentation(true);
    KeyboardRuntimeParams params;
    params.set_auto_correction(true);
    decoding_context_.SetRuntimeParams(params);
  }

  std::unique_ptr<SegmentationTransformersInterface> Make(std::string_view language) {
    const auto language_utils = MakeLanguageUtils(&decoding_context_, LanguageParams(language));
    return CreateSegmentationTransformers(*language_utils, SegmentationParams(),
                                          experiment_params_);
  }
  // The words are joined without spaces, so text() of "world" and "again" is "worldagain". The
  // boundaries and marks are what tells them apart.
  static DecodedCandidate Candidate(const std::vector<std::string>& words) {
    DecodedCandidate candidate;
    CandidateAlignmentBuilder builder(&candidate);
    for (const std::string& word : words) {
      builder.AddBoundary();
      builder.AddText(word);
      builder.MarkWord(1);
    }
    builder.EndGroup(1);
    builder.Finish();
    return candidate;
  }
  static Candidates Results(const std::vector<std::vector<std::string>>& results) {
    Candidates candidates;
    for (const std::vector<std::string>& words : results) *candidates.Add() = Candidate(words);
    return candidates;
  }
  // Span 0 is "a", span 1 the space and span 2 the typed text, with one touch for each key and the
  // cursor at its end. The sentence mark is set so that a test can see where it goes after the
  // cut.
  static InputContext Typed(std::string_view text) {
    InputContext context = ContextOf("a| |[" + std::string(text) + "^]");
    *context.mutable_spans(2)->mutable_touch_data() = fixtures::Taps(text);
    context.mutable_spans(2)->set_starts_sentence(true);
    return context;
  }

  DecodingContext decoding_context_;
  DecoderExperimentParams experiment_params_;
};

TEST_F(SegmentationTransformersTest, CutsASpanIntoItsWords) {
  const auto transformer = Make("th");
  InputContext context = Typed("helloworld");
  // One separator and one word are added, so "world" is found in span 4.
  EXPECT_EQ(transformer->SegmentSpan(&context, Candidate({"hello", "world"}), 2), 2);
  EXPECT_EQ(LineOf(context), "a| |hello|~|[world^]");
  EXPECT_EQ(context.spans(2).touch_data().touch_points_size(), 5);
  EXPECT_EQ(context.spans(4).touch_data().touch_points(0).tapped_code(), 'w');
  EXPECT_EQ(context.spans(2).source(), TextSpan::SEGMENTATION);
  EXPECT_TRUE(context.spans(2).starts_sentence());
  EXPECT_NE(context.spans(2).segment_id(), 0);

  // After a correction nobody knows the touches any more.
  context = Typed("helloworld");
  context.mutable_spans(2)->clear_touch_data();
  // Place 7 of "helloworld" is 2 letters into "world", and the cursor has to turn up there.
  context.set_start_of_selection_character_index(7);
  context.set_end_of_selection_character_index(7);
  EXPECT_EQ(transformer->SegmentSpan(&context, Candidate({"hello", "world"}), 2), 2);
  EXPECT_EQ(LineOf(context), "a| |hello|~|[wo^rld]");
  EXPECT_EQ(context.spans(2).touch_data().touch_points_size(), 0);

  // Nor does everybody send good text.
  context = Typed("ab");
  context.mutable_spans(2)->clear_touch_data();
  // These bytes are not valid UTF-8, and still the words must come apart at the right byte.
  EXPECT_EQ(transformer->SegmentSpan(&context, Candidate({"\xff\xff", "b"}), 2), 2);
  EXPECT_EQ(context.spans(4).text(), "b");

  context = Typed("hello");
  EXPECT_EQ(transformer->SegmentSpan(&context, Candidate({"hello"}), 2), 0);
  EXPECT_EQ(LineOf(context), "a| |[hello^]");
  // English parts its words with spaces, so even a candidate of two words changes nothing.
  EXPECT_EQ(Make("en")->SegmentSpan(&context, Candidate({"hell", "o"}), 2), 0);
}

TEST_F(SegmentationTransformersTest, CommitsWhatTheCandidatesAgreeOn) {
  const auto transformer = Make("th");
  InputContext context = Typed("hellpworldagain");
  // The first and third result agree on "hello" and weigh 3 + 1 out of 6, which is enough.
  Candidates results = Results(
      {{"hello", "world", "again"}, {"help", "world", "again"}, {"hello", "would", "again"}});
  std::string composing_text;
  EXPECT_EQ(transformer->AutoCommit(decoding_context_, &context, &results, &composing_text),
            AutoCommitResult::kCommitted);
  // The committed word is corrected from "hellp", while the rest stays as typed and in
  // composition.
  EXPECT_EQ(LineOf(context), "a| |hello|~|[worldagain^]");
  EXPECT_EQ(composing_text, "worldagain");
  // Source and id must stay like this, or the next AutoCommit would refuse the rest.
  EXPECT_EQ(context.spans(4).source(), TextSpan::TAP);
  EXPECT_EQ(context.spans(4).segment_id(), 0);
  EXPECT_EQ(context.spans(4).touch_data().touch_points_size(), 10);
  ASSERT_EQ(results.size(), 2u);
  EXPECT_EQ(results[0].text(), "worldagain");
  EXPECT_EQ(results[1].text(), "wouldagain");

  // One of three is too few.
  context = Typed("hellpworldagain");
  results = Results({{"hello", "world", "again"}, {"help", "world", "again"}, {"helping"}});
  // This makes AutoCommit pass over the best candidate, so the second one decides and commits
  // "help". Only that result begins with the word "help", as "helping" is a different word, and it
  // weighs 2 out of 6.
  results[0].set_ends_with_word_piece(true);
  EXPECT_EQ(transformer->AutoCommit(decoding_context_, &context, &results, &composing_text),
            AutoCommitResult::kCommittedDecodeAgain);
  EXPECT_EQ(LineOf(context), "a| |help|~|[worldagain^]");
}

TEST_F(SegmentationTransformersTest, WaitsForEnoughWords) {
  const auto transformer = Make("th");
  // Two words of 11 bytes together stay below the smallest size for a commit.
  Candidates results = Results({{"hello", "world"}});
  std::string composing_text = "x";
  InputContext context = Typed("helloworld");
  EXPECT_EQ(transformer->AutoCommit(decoding_context_, &context, &results, &composing_text),
            AutoCommitResult::kNothing);
  results = Results({{"hello", "world", "again"}});
  context = Typed("helloworldagain");
  // The touches still spell "helloworldagain", so the aligner's typed text differs from the span
  // and no candidate may be used.
  context.mutable_spans(2)->set_text("helloworldsagain");  // a key that typed two letters
  EXPECT_EQ(transformer->AutoCommit(decoding_context_, &context, &results, &composing_text),
            AutoCommitResult::kNothing);
  // The user has gone back to the start of the word.
  context = Typed("helloworldagain");
  context.set_start_of_selection_character_index(0);
  context.set_end_of_selection_character_index(0);
  EXPECT_EQ(transformer->AutoCommit(decoding_context_, &context, &results, &composing_text),
            AutoCommitResult::kNothing);
  // None of the three refused calls may have written to it.
  EXPECT_EQ(composing_text, "x");
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
