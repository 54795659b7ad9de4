// The rankers side by side, on the same answers.

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cmath>
#include <limits>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/rankers/composite-rankers.h"
#include "inputmethod/keyboard/decoder/crank/rankers/rule-based-ranker.h"
#include "testing/files.h"
#include "testing/tflite-model.h"

namespace keyboard::decoder::crank {
namespace {

using testing::Matcher;

constexpr float kInfinity = std::numeric_limits<float>::infinity();
// Bits of a candidate's lm_mask, so sources add up with |: the decoder's 2 joined by a next word
// is 2 | kNextWord.
constexpr int kNextWord = 0x800000;
constexpr int kEmoji = 0x1000000;
constexpr int kHost = 0x4000000;

// Serves both as input to the rankers and as the expected outcome. {"word", -3} leaves `sources`
// at 2.
struct Suggestion {
  std::string text;
  float score;
  int sources = 2;  // the user's contacts, of which no ranker knows
};

// GoogleTest finds this by its name and argument type. The stream goes back to decimal at the end,
// or later numbers would come out in hex.
void PrintTo(const Suggestion& s, std::ostream* out) {
  *out << s.text << " " << s.score << " " << std::hex << s.sources << std::dec;
}

// Equality is tried before the tolerance because the difference of two equal infinities is NaN,
// which is less than nothing. NaN doesn't even equal itself and so needs its own test.
MATCHER_P(IsSuggestion, expected, testing::PrintToString(expected)) {
  return arg.text == expected.text && arg.sources == expected.sources &&
         (arg.score == expected.score || std::abs(arg.score - expected.score) < 1e-4 ||
          (std::isnan(arg.score) && std::isnan(expected.score)));
}

// Keeps the order of the suggestions, on which the outcome of ties can depend.
void Add(const std::vector<Suggestion>& suggestions,
         google::protobuf::RepeatedPtrField<DecodedCandidate>* candidates) {
  for (const Suggestion& s : suggestions) {
    DecodedCandidate* const candidate = candidates->Add();
    candidate->set_text(s.text);
    candidate->set_score(s.score);
    candidate->set_lm_mask(s.sources);
  }
}

// The decoder's candidates lie deep inside its own part of the response, those of an engine at the
// top level.
EngineOperationResponse ByDecoder(const std::vector<Suggestion>& suggestions) {
  EngineOperationResponse response;
  Add(suggestions, response.mutable_decoder_response()
                       ->mutable_client_diff()
                       ->mutable_suggestion_diff()
                       ->mutable_candidates());
  return response;
}

// Sets neither unk_score nor unk_threshold, so the rules can't take such an answer for a doubtful
// one.
EngineOperationResponse ByEngine(const std::vector<Suggestion>& suggestions) {
  EngineOperationResponse response;
  Add(suggestions, response.mutable_candidates());
  return response;
}

// An emoji engine that doubts its own answer this much; it allows for -6.
EngineOperationResponse ByEmojiEngine(const std::vector<Suggestion>& suggestions, float unknown) {
  EngineOperationResponse response = ByEngine(suggestions);
  // Doubt is a logarithm too: -8 stays below the threshold of -6 and the candidates count, while
  // -2 exceeds it and the rules drop them all.
  response.set_unk_score(unknown);
  response.set_unk_threshold(-6);
  return response;
}

// Each test gets a new fixture, so the parameters that one sets in `definition_` don't reach the
// next.
class RankersTest : public testing::Test {
 protected:
  // A ranker with a network of one layer: the features' weights, and a bias of -1.
  template <typename Ranker>
  std::unique_ptr<Ranker> Create(const std::vector<float>& weights) {
    const std::string path = directory_.path() + "/ranker";
    fixtures::WriteFile(path, fixtures::LogisticModel(weights, -1));
    // Adds to the shared definition, which the tests go on using after this call. A second call in
    // one test would add a second entry, so each test calls this once at most.
    definition_.add_model_files()->set_file_path(path);
    (*definition_.mutable_params()->mutable_params())["model_input_size"].set_int_value(
        weights.size());
    // Touching the empty message is enough to make it present. Without it the rankers made here
    // would be null, as the last test shows.
    definition_.mutable_rule_based_ranker();
    return Ranker::Create(definition_);
  }

  // The logarithm of the logistic function of sum - 1, where `sum` is the weighted features
  // without the bias. A sum of 1 gives -log(2) = -.6931.
  static float Logistic(float sum) { return -std::log(1 + std::exp(1 - sum)); }

  // Compares text, score and sources of the whole ranking, so a wrong order, a missing candidate
  // and a surplus one all fail.
  static void Expect(const RankerInterface& ranker,
                     const std::vector<EngineOperationResponse>& responses,
                     const std::vector<Suggestion>& expected) {
    std::vector<Suggestion> ranked;
    const RankerResponse response = ranker.Rank(responses);
    for (const DecodedCandidate& c : response.candidates()) {
      ranked.push_back({c.text(), c.score(), c.lm_mask()});
    }
    std::vector<Matcher<Suggestion>> matchers;
    for (const Suggestion& suggestion : expected) matchers.push_back(IsSuggestion(suggestion));
    EXPECT_THAT(ranked, testing::ElementsAreArray(matchers));
  }

  const fixtures::TemporaryDirectory directory_;
  RankerDefinition definition_;
};

// An empty definition leaves the default weights: an emoji's score becomes 1.9 * score - .25, so
// -1 turns into -2.15, and .5 into .7, which is capped at 0. "both" and "Both" stay apart because
// rules compare letters exactly, while the three "all" become one with the best score, -4, and all
// sources. NaN goes last.
TEST_F(RankersTest, RulesAdjustAndMergeByLetters) {
  const RuleBasedRanker ranker{RankerDefinition()};
  Expect(ranker, {}, {});
  Expect(ranker,
         {ByDecoder({{"nan", NAN}, {"word", -3}, {"Both", -2}, {"all", -5}}),
          ByEngine({{"both", -1, kNextWord}, {"all", -4, kNextWord}}),
          ByEmojiEngine({{"🎂", -1, kEmoji}, {"😀", .5, kEmoji}}, -8),
          ByEmojiEngine({{"🐶", 0, kEmoji}}, -2),  // rather sure that nothing fits
          ByEngine({{"host", 0, kHost}, {"all", -4.5, kHost}})},
         {{"😀", 0, kEmoji},
          {"host", 0, kHost},
          {"both", -1, kNextWord},
          {"Both", -2},
          {"🎂", -2.15, kEmoji},
          {"word", -3},
          {"all", -4, 2 | kNextWord | kHost},
          {"nan", NAN}});
}

// With a slope of -2 the sum is minus infinity plus infinity, which is NaN. It has to end as minus
// infinity again, behind every finite score.
TEST_F(RankersTest, ImpossibleEmojiStayImpossible) {
  auto& params = *definition_.mutable_params()->mutable_params();
  params["ranker_additional_weight_slope_emoji"].set_float_value(-2);
  Expect(RuleBasedRanker(definition_), {ByEngine({{"🎂", -kInfinity, kEmoji}, {"a", -9}})},
         {{"a", -9}, {"🎂", -kInfinity, kEmoji}});
}

// "both" first takes the better of -4 and -5 and then gains 2, which makes -2. "next" comes from
// the next-word engine alone and gains nothing.
TEST_F(RankersTest, NextWordsThatOthersSuggestTooMayWeighMore) {
  auto& params = *definition_.mutable_params()->mutable_params();
  params["ranker_additional_weight_nwp_and_other"].set_float_value(2);
  Expect(RuleBasedRanker(definition_),
         {ByDecoder({{"word", -3}, {"both", -4}}),
          ByEngine({{"both", -5, kNextWord}, {"next", -3.5, kNextWord}})},
         {{"both", -2, 2 | kNextWord}, {"word", -3}, {"next", -3.5, kNextWord}});
}

// The features are probabilities, so "Both" gets 2 * .5 + 1 * .2 - 1 = .2, whose logistic has the
// logarithm -.5981. Unlike the rules, the network joins "Both" and "both", and the decoder's
// spelling stays.
TEST_F(RankersTest, DuetJoinsDecoderAndNextWords) {
  const auto ranker = Create<DuetRanker>({2, 1});
  ASSERT_NE(ranker, nullptr);
  const float half = std::log(.5), fifth = std::log(.2), quarter = std::log(.25);
  Expect(*ranker,
         {ByDecoder({{"Both", half}, {"decoder", half}}),
          ByEngine({{"next", fifth, kNextWord}, {"both", fifth, kNextWord}})},
         {{"Both", -.5981, 2 | kNextWord}, {"decoder", -.6931}, {"next", -1.1711, kNextWord}});
  // Rules have their say on what others suggest; one list may hold a text in several cases.
  Expect(*ranker,
         {ByDecoder({{"One", -9}, {"one", quarter}, {"never", -kInfinity}}),
          ByEngine({{"host", 0, kHost}, {"never", -1, kHost}}),
          ByEmojiEngine({{"🎂", -1, kEmoji}}, -8), ByEmojiEngine({{"🐶", -1, kEmoji}}, -2)},
         {{"host", 0, kHost},
          {"one", Logistic(.5)},
          {"never", -1, 2 | kHost},
          {"🎂", -2.15, kEmoji},
          {"One", -9}});
  // No answer of the decoder at all gives "next" the same score as a decoder that doesn't suggest
  // it.
  Expect(*ranker, {ByEngine({{"next", fifth, kNextWord}})}, {{"next", -1.1711, kNextWord}});
}

// The first three weights go with the probabilities from decoder, next words and emoji, the next
// three with who suggests the candidate. "Both" thus sums .5 + 1 + .1 + .2 + .25 = 2.05 before the
// bias.
TEST_F(RankersTest, TrioKnowsWhoSuggestsWhat) {
  const auto ranker = Create<TrioRanker>({1, 2, 2.5, .1, .2, .3, .4, .5, .6});
  ASSERT_NE(ranker, nullptr);
  const float half = std::log(.5);
  EngineOperationResponse next_words =
      ByEngine({{"both", half, kNextWord}, {"next", half, kNextWord}});
  // Unlike in the rules, doubt is a feature here: the emoji stays although log(.1), about -2.3, is
  // above its threshold of -6.
  next_words.set_unk_score(half);
  // The doubt of both engines, .5 and .1 as probabilities, counts for each candidate that the
  // network scores: .2 + .05 = .25.
  const float unknown = .4 * .5 + .5 * .1;
  Expect(*ranker,
         {ByDecoder({{"Both", half}, {"decoder", half}}), next_words,
          ByEmojiEngine({{"🎂", half, kEmoji}}, std::log(.1)), ByEngine({{"decoder", -.1, kHost}})},
         {{"decoder", -.1, 2 | kHost},
          {"Both", Logistic(.5 + 1 + .1 + .2 + unknown), 2 | kNextWord},
          {"🎂", Logistic(1.25 + .3 + unknown), kEmoji},
          {"next", Logistic(1 + .2 + unknown), kNextWord}});
}

// The first call also fills `definition_` with a working network of two features, which the rest
// of the test changes piece by piece.
TEST_F(RankersTest, ThereIsNoneWithoutAFittingNetwork) {
  EXPECT_NE(Create<DuetRanker>({2, 1}), nullptr);
  // The network is checked against the sizes in the definition, not against what the trio
  // computes, so this one loads. The mismatch shows when it ranks.
  EXPECT_EQ(TrioRanker::Create(definition_)->GetDump(false),
            "[TrioBaseRanker]\n version 0, dims size 2, in size 2, out size 1\n"
            "[RuleBasedRanker] \n Weight[nwp]? 0.000000, Weight[emoji][slope]? 0.900000, "
            "Weight[emoji][intercept]? -0.250000");
  // The trio's nine features don't fit into two.
  Expect(*TrioRanker::Create(definition_), {ByDecoder({{"a", -1}})}, {{"a", -kInfinity}});

  RankerDefinition without_rules = definition_;
  without_rules.clear_rule_based_ranker();
  EXPECT_EQ(DuetRanker::Create(without_rules), nullptr);
  // The network has 2 inputs, 1 output and 2 dimensions, so a 3 contradicts it in each case.
  for (const char* const size : {"model_input_size", "model_output_size", "model_dims_size"}) {
    RankerDefinition other = definition_;
    (*other.mutable_params()->mutable_params())[size].set_int_value(3);
    EXPECT_EQ(DuetRanker::Create(other), nullptr) << size;
  }
  definition_.mutable_model_files(0)->set_file_path("/missing");
  EXPECT_EQ(DuetRanker::Create(definition_), nullptr);
  definition_.clear_model_files();
  EXPECT_EQ(DuetRanker::Create(definition_), nullptr);
}

}  // namespace
}  // namespace keyboard::decoder::crank
