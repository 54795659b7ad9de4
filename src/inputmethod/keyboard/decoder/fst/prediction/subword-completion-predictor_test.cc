/*
 * Types keys on small models and compares the completions and their language model costs with
 * values worked out from word counts. The fixture writes a model to disk, loads it and puts a
 * typist with a user model on top; its tests run for character and segment models with the same
 * words and counts. A separate test swaps in a letter bigram model to reach a state without
 * history.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/subword-completion-predictor.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <string>

#include "absl/strings/str_replace.h"
#include "testing/keyboard-model.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace keyboard {
namespace decoder {
namespace {

using fixtures::Typist;

// What the typed keys may become, with the costs that the language model puts on the words. Blanks
// between words come with parts of a segment model that this one lacks.
std::map<std::string, float> Completions(Typist* typist, std::string_view typed) {
  // Entries are keyed by the text without blanks, so "hi world" is found as "hiworld". Hypotheses
  // that differ only in blanks share an entry, and the last one sets its cost. The sign is turned
  // because scores are negated costs.
  std::map<std::string, float> completions;
  const auto list = typist->Type(fixtures::Taps(typed), /*with_completions=*/true);
  for (const auto& h : list.hypotheses()) {
    completions[absl::StrReplaceAll(h.text, {{" ", ""}, {"\u200b", ""}})] = -h.lm_score;
  }
  return completions;
}

class SubwordCompletionTest : public testing::TestWithParam<fst::LmType> {
 protected:
  SubwordCompletionTest() : user_model_(LanguageModelDescriptor(), {}) {
    fst::FstModelParams params = fixtures::SmallModelParams();
    params.set_lm_type(GetParam());
    params.set_word_terminator_symbol(fixtures::kWordTerminator);
    params.mutable_dynamic_lm_params(0)->clear_type();
    // The few words a test teaches are measured against at least 10, which gives the 3 / 10
    // expected below.
    params.mutable_dynamic_lm_params(0)->set_min_unigram_denominator(10);
    const fixtures::TemporaryDirectory directory;
    // The counts add up to 100 in both models, so a count divided by 100 is the word's
    // probability.
    CHECK(fixtures::WriteKeyboardModel(
        GetParam() == fst::CHAR_LM
            ? fixtures::BuildCharacterModel(
                  {{"hello", 20}, {"help", 15}, {"held", 3}, {"hi", 10}, {"world", 52}})
            : fixtures::BuildSegmentModel({{{"hel", "lo"}, 20},
                                           {{"hel", "p"}, 15},
                                           {{"he", "ld"}, 3},
                                           {{"hi"}, 10},
                                           {{"wor", "l", "d"}, 52}}),
        params, directory.path()));
    // Loading has to happen here, while the temporary directory still exists.
    model_ = fst::FstModel::LoadFromDirectory(directory.path());
    Typist::Parts parts;
    parts.user_model = &user_model_;
    typist_ = Typist::Create(*model_, std::move(parts));
    typist_->SetContext("");
  }

  std::unique_ptr<fst::FstModel> model_;
  lm::DynamicLm user_model_;
  // Declared last and so destroyed first, before the models that it was created with.
  std::unique_ptr<Typist> typist_;
};

// In the segment model "hel" is a whole piece of "hello" and "help", but for "held" it ends inside
// the second piece, "ld", so both ways of completing are covered.
TEST_P(SubwordCompletionTest, CompletesWordsAtTheirWholeCost) {
  const struct {
    std::string typed;
    std::map<std::string, float> counts;
  } kCases[] = {
      {"hel", {{"hello", 20}, {"help", 15}, {"held", 3}}},
      {"hell", {{"hello", 20}}},
      {"w", {{"world", 52}}},
      {"hi worl", {{"hiworld", 52 * 0.1}}},
  };
  // Only the listed words are checked, and others may appear as well. For "hello" the expected
  // cost is -ln(0.20), about 1.61, however many pieces it is made of.
  for (const auto& c : kCases) {
    const std::map<std::string, float> completions = Completions(typist_.get(), c.typed);
    for (const auto& [word, count] : c.counts) {
      ASSERT_EQ(completions.count(word), 1u) << c.typed << " " << word;
      EXPECT_NEAR(completions.at(word), -std::log(count / 100), 0.02) << c.typed << " " << word;
    }
  }
}

TEST_P(SubwordCompletionTest, KnowsWhatTheUserTypes) {
  // Taken before anything is learned, so that "hello" and "help" are held to their old costs.
  auto expected = Completions(typist_.get(), "hel");
  typist_->Learn("held", 3);
  // Learning lowers the cost of "held" from -ln(0.03), about 3.51, to -ln(0.3), about 1.20.
  expected["held"] = -std::log(3 / 10.0f);
  const auto completions = Completions(typist_.get(), "hel");
  for (const char* word : {"hello", "help", "held"}) {
    ASSERT_EQ(completions.count(word), 1u) << word;
    EXPECT_NEAR(completions.at(word), expected.at(word), 0.02) << word;
  }
}

// The language model knows which letter follows which, but none that follows "x": behind it, it is
// where words begin.
TEST(SubwordCompletionPredictorTest, GluesNoWordOnWhereNoHistoryIsLeft) {
  fixtures::KeyboardModel parts = fixtures::BuildCharacterModel(fixtures::SmallWordCounts());
  std::vector<fixtures::WordCount> letters;
  std::vector<int32_t> labels;
  for (const char* letter : {"b", "o", "x", "g", "d", fixtures::kWordTerminator}) {
    letters.push_back({letter, 1});
    labels.push_back(parts.Label(letter));
  }
  // Replaces only the language model; the other parts still come from the small word list. No pair
  // starts with "x", which leaves the model in its unigram state after "box".
  parts.lm = std::make_shared<const ::fst::StdConstFst>(
      fixtures::BuildBigramModel(letters,
                                 {{"b", "o", 1},
                                  {"o", "x", 1},
                                  {"g", "o", 1},
                                  {"o", "d", 1},
                                  {"d", fixtures::kWordTerminator, 1}},
                                 labels));
  fst::FstModelParams params = fixtures::SmallModelParams();
  params.set_lm_type(fst::CHAR_LM);
  params.set_word_terminator_symbol(fixtures::kWordTerminator);
  params.mutable_bikey_model_params()->set_omission_cost(100);  // "god" without its "g" is no guess
  const fixtures::TemporaryDirectory directory;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(parts, params, directory.path()));
  const auto model = fst::FstModel::LoadFromDirectory(directory.path());
  const auto typist = Typist::Create(*model);
  typist->SetContext("");
  // Shows that "god" is completed where there is a history, without which the next expectation
  // would prove little.
  EXPECT_EQ(Completions(typist.get(), "go").count("god"), 1u);
  // From the unigram state "g" could follow again, and "god" would be glued to the typed letters.
  EXPECT_EQ(Completions(typist.get(), "box").count("boxgod"), 0u);
}

INSTANTIATE_TEST_SUITE_P(Models, SubwordCompletionTest,
                         testing::Values(fst::CHAR_LM, fst::BISE_LM));

}  // namespace
}  // namespace decoder
}  // namespace keyboard
