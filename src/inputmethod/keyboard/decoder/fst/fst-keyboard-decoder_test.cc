#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"

#include <fst/fstlib.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <sstream>
#include <string>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/proto/partial-selection.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/syllable-table.h"
#include "testing/keyboard-model.h"
#include "testing/syllables.h"
#include "testing/typing.h"
#include "testing/typist.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

using fixtures::Gesture;
using fixtures::Taps;
using fixtures::Typist;
using testing::Contains;
using testing::ElementsAre;
using testing::FloatNear;
using testing::IsSupersetOf;
using testing::Pair;
using testing::UnorderedElementsAre;

std::unique_ptr<FstModel> MakeModel(const fixtures::ModelExtras& extras,
                                    const FstModelParams& params) {
  const fixtures::TemporaryDirectory directory;
  const auto model = fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(),
                                                  fixtures::SmallPairCounts(), extras);
  CHECK(fixtures::WriteKeyboardModel(model, params, directory.path()));
  return FstModel::LoadFromDirectory(directory.path());
}

const FstModel& SmallModel() {
  static const FstModel* const model = MakeModel({}, fixtures::SmallModelParams()).release();
  return *model;
}

std::unique_ptr<Typist> MakeTypist(const FstModel& model = SmallModel()) {
  auto typist = Typist::Create(model, model.params().search_params());
  CHECK(typist != nullptr);
  return typist;
}

using Costs = std::map<std::string, std::pair<float, float>>;

// Spatial and language-model costs.
Costs CostsOf(const FstDecoderHypothesisList& list) {
  Costs costs;
  for (const FstDecoderHypothesis& h : list.hypotheses()) {
    costs[h.text] = {-h.spatial_score, -h.lm_score};
  }
  return costs;
}

// The best texts.
std::vector<std::string> Best(const FstDecoderHypothesisList& list, size_t count) {
  std::vector<std::string> texts;
  for (const FstDecoderHypothesis& h : list.hypotheses()) {
    if (texts.size() < count) texts.push_back(h.text);
  }
  return texts;
}

constexpr float kTolerance = 0.01;  // lookahead quantises

TEST(FstKeyboardDecoderTest, TapsAndGesturesBecomeWords) {
  TouchData between_g_and_h = Taps("hold");
  between_g_and_h.mutable_touch_points(0)->set_x(550);
  constexpr float kFrame = 0.0693147;
  const struct {
    std::string context;
    TouchData touches;
    std::vector<std::string> expected;
    float spatial_cost, lm_cost;  // of the first; -1: any
  } kCases[] = {
      {"<S>", Taps("hello"), {"hello", "help", "held"}, 9 * kFrame, 1.183},
      {"<S>", Taps("gello"), {"hello"}, 9 * kFrame + 2.041, 1.183},
      {"", between_g_and_h, {"hold", "gold", "good"}, -1, 4.382},
      {"<S> hello", Taps("wrold"), {"world", "would", "word"}, -1, 0.043},
      {"<S>",
       Taps("good night"),
       {"good night", "gold night", "hold night"},
       18 * kFrame,
       0.992 + 0.981},
      {"<S>", Gesture("helo"), {"hello", "help"}, -1, 1.183},
      {"good", Gesture("night"), {"night"}, -1, 0.981},
  };
  const auto typist = MakeTypist();
  for (const auto& c : kCases) {
    SCOPED_TRACE(c.context + ": " + c.expected[0]);
    typist->SetContext(c.context);
    const auto list = typist->Type(c.touches);
    EXPECT_EQ(Best(list, c.expected.size()), c.expected);
    ASSERT_NE(list.Best(), nullptr);
    if (c.spatial_cost >= 0) {
      EXPECT_NEAR(-list.Best()->spatial_score, c.spatial_cost, kTolerance);
    }
    EXPECT_NEAR(-list.Best()->lm_score, c.lm_cost, kTolerance);
  }
}

// Between the two ends of a short way there is no sample.
TEST(FstKeyboardDecoderTest, AShortGestureReachesTheNextKey) {
  const fixtures::TemporaryDirectory directory;
  CHECK(fixtures::WriteKeyboardModel(fixtures::BuildKeyboardModel({{"we", 9}, {"hello", 9}}, {}, {}),
                                     fixtures::SmallModelParams(), directory.path()));
  const auto model = FstModel::LoadFromDirectory(directory.path());
  const auto typist = MakeTypist(*model);
  const TouchData w_to_edge_of_e = fixtures::GestureAlong({{150, 75}, {190, 75}});
  EXPECT_EQ(Best(typist->Type(w_to_edge_of_e), 1), std::vector<std::string>{"we"});
}

TEST(FstKeyboardDecoderTest, TellsLettersWithoutKeysApart) {
  const fixtures::TemporaryDirectory directory;
  const auto words = fixtures::BuildKeyboardModel({{"hätte", 1}, {"hütte", 1}}, {}, {});
  CHECK(fixtures::WriteKeyboardModel(words, fixtures::SmallModelParams(), directory.path()));
  const auto model = FstModel::LoadFromDirectory(directory.path());
  const auto typist = MakeTypist(*model);
  for (const std::string word : {"hätte", "hütte"}) {
    EXPECT_EQ(typist->Type(Taps(word)).Best()->text, word);
  }
}

TEST(FstKeyboardDecoderTest, LetterByLetterIsAsGoodAsAtOnce) {
  const auto typist = MakeTypist();
  const auto other = MakeTypist();  // on the same model
  const std::string text = "food nighr";
  for (const std::string context : {"<S>", "hello", "<S>"}) {  // the letters stay, the words change
    typist->SetContext(context);
    other->SetContext(context);
    for (size_t i = 1; i < text.size(); ++i) typist->Type(Taps(text.substr(0, i)), true);
    const Costs costs = CostsOf(typist->Type(Taps(text)));
    EXPECT_EQ(costs.count("good night"), 1u);
    EXPECT_EQ(costs, CostsOf(typist->Type(Taps(text))));
    EXPECT_EQ(costs, CostsOf(other->Type(Taps(text))));
  }
}

TEST(FstKeyboardDecoderTest, OffersCompletionsAndNextKeys) {
  const auto typist = MakeTypist();
  typist->SetContext("<S>");
  const TouchData touches = Taps("hel");
  typist->Type(touches);
  const auto predictions = typist->decoder().GetCompletions(nullptr, nullptr, {});
  std::vector<std::string> keys;
  for (const auto& [key, cost] : typist->decoder().GetNextKeys(predictions.next_keys)) {
    keys.push_back(key);
  }
  ASSERT_FALSE(keys.empty());
  EXPECT_EQ(keys[0], "l");
  EXPECT_THAT(keys, IsSupersetOf({"p", "d"}));
  EXPECT_EQ(std::count(keys.begin(), keys.end(), "l"), 1);

  // With their cost they rank as they should behind full words.
  const auto list = typist->Type(touches, /*with_completions=*/true);
  constexpr float kSpatial = 5 * 0.0693147 + 8;
  EXPECT_EQ(Best(list, 1), std::vector<std::string>{"hello\u200b"});
  const Costs costs = CostsOf(list);
  for (const auto& [word, cost] :
       std::map<std::string, float>{{"hello", 1.183}, {"help", 6.152}, {"held", 7.762}}) {
    EXPECT_THAT(costs, Contains(Pair(word + "\u200b", Pair(FloatNear(kSpatial, kTolerance),
                                                           FloatNear(cost, kTolerance)))));
  }
}

// As the session searches: a key may be left out.
TEST(FstKeyboardDecoderTest, FindsWordsWithAKeyLeftOut) {
  const auto typist = Typist::Create(SmallModel());
  typist->SetContext("<S>");
  EXPECT_THAT(Best(typist->Type(Taps("hel")), 20), IsSupersetOf({"help", "held"}));
  EXPECT_THAT(Best(typist->Type(Taps("wrld")), 1), ElementsAre("world"));
}

TEST(FstKeyboardDecoderTest, KeepsTextAsTyped) {
  const auto model = MakeModel({/*literals=*/true}, fixtures::SmallModelParams());
  ASSERT_NE(model, nullptr);
  const auto typist = MakeTypist(*model);
  typist->SetContext("<S>");
  const Costs free = CostsOf(typist->Type(Taps("xqz")));
  ASSERT_EQ(free.count("xqz"), 1u);
  EXPECT_THAT(Best(typist->Type(Taps("hello")), 1), ElementsAre("hello"));

  typist->decoder().SetLiteralsStartPenalty(3);
  EXPECT_EQ(typist->decoder().literals_start_penalty(), 3);
  const auto list = typist->Type(Taps("xqz hello"));
  EXPECT_EQ(Best(list, 1), std::vector<std::string>{"xqz hello"});
  ASSERT_EQ(list.Best()->alignment.size(), 2u);
  EXPECT_TRUE(list.Best()->alignment[0].is_literal);
  const Costs dear = CostsOf(typist->Type(Taps("xqz")));
  EXPECT_NEAR(dear.at("xqz").second, free.at("xqz").second + 3, kTolerance);
  EXPECT_EQ(dear.at("xqz").first, free.at("xqz").first);
  for (const auto& completion :
       typist->decoder().GetCompletions(nullptr, nullptr, {}).completions) {
    EXPECT_EQ(model->literal_symbols()->labels().count(completion.path.back().olabel), 0u);
  }
}

TEST(FstKeyboardDecoderTest, LearnsWordsOfTheUser) {
  const auto model =
      MakeModel({/*literals=*/true, /*user_words=*/true}, fixtures::SmallModelParams());
  ASSERT_NE(model, nullptr);
  const auto typist = MakeTypist(*model);
  typist->SetContext("hello");
  typist->Type(Taps("xylo"));
  ASSERT_TRUE(typist->AddWord("xylo"));
  const auto list = typist->Type(Taps("xylo world"));
  ASSERT_EQ(Best(list, 1), std::vector<std::string>{"xylo world"});
  EXPECT_FALSE(list.Best()->alignment[0].is_literal);
  typist->Type(Taps("xyl"));
  EXPECT_THAT(Best(typist->Type(Taps("xyl"), true), 20), testing::Contains("xylo\u200b"));
  ASSERT_TRUE(typist->RemoveWord("xylo"));
  ASSERT_EQ(typist->Type(Taps("xylo")).Best()->text, "xylo");
  EXPECT_TRUE(typist->Type(Taps("xylo")).Best()->alignment[0].is_literal);
}

TEST(FstKeyboardDecoderTest, KnowsAndChangesCostsOfWords) {
  FstModelParams params = fixtures::SmallModelParams();
  params.mutable_unigram_updater_params()->set_max_unigram_cost(1);
  params.mutable_unigram_updater_params()->set_max_updated_unigrams(5);
  const auto model = MakeModel({}, params);
  ASSERT_NE(model, nullptr);
  const auto typist = MakeTypist(*model);
  FstKeyboardDecoderInterface& decoder = typist->decoder();
  const auto label = [&](const char* word) { return model->lm_symbols()->Find(word); };

  float cost = -1;
  EXPECT_FALSE(decoder.GetUnigramCost(label("gold"), &cost));  // begins no sentence
  EXPECT_FALSE(decoder.GetUnigramCost(-1, &cost));
  EXPECT_EQ(cost, -1);
  EXPECT_TRUE(decoder.GetUnigramCost(label("hello"), &cost));
  EXPECT_NEAR(cost, 1.183, kTolerance);

  typist->SetContext("");
  EXPECT_THAT(Best(typist->Type(Taps("hold")), 1), ElementsAre("hold"));
  EXPECT_TRUE(decoder.UpdateUnigram(label("gold"), "gold", true));
  EXPECT_NEAR(CostsOf(typist->Type(Taps("hold"))).at("gold").second, 1, kTolerance);
  EXPECT_TRUE(decoder.UpdateUnigram(label("gold"), "gold", false));
  EXPECT_FALSE(decoder.UpdateUnigram(label("gold"), "gold", false));
  EXPECT_NEAR(CostsOf(typist->Type(Taps("hold"))).at("gold").second, 5.299, kTolerance);

  params.mutable_unigram_updater_params()->set_single_characters_only(true);
  const auto strict_model = MakeModel({}, params);
  const auto strict = MakeTypist(*strict_model);
  EXPECT_FALSE(strict->decoder().UpdateUnigram(label("gold"), "gold", true));
  EXPECT_TRUE(strict->decoder().UpdateUnigram(label("gold"), "é", true));
}

TEST(FstKeyboardDecoderTest, SearchesAnewWithNewParameters) {
  const auto typist = MakeTypist();
  FstKeyboardDecoderInterface& decoder = typist->decoder();
  EXPECT_TRUE(decoder.GetCompletions(nullptr, nullptr, {}).completions.empty());
  typist->SetContext("<S>");
  typist->Type(Taps("hel"));
  EXPECT_EQ(decoder.NumFrames(), 5);

  auto params = SmallModel().params().search_params();
  params.set_response(speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE);
  EXPECT_TRUE(decoder.SetSearchParams(params, /*reset=*/true));
  EXPECT_EQ(decoder.NumFrames(), 0);
  EXPECT_TRUE(decoder.GetCompletions(nullptr, nullptr, {}).completions.empty());
  EXPECT_NEAR(CostsOf(typist->Type(Taps("hell"))).at("help").second, 6.152, kTolerance);
}

TEST(FstKeyboardDecoderTest, KeepsTheKeysOfEachWord) {
  auto params = SmallModel().params().search_params();
  params.set_response(speech_decoder::FstSearchParams::RESCORED_WORD_LATTICE);
  params.MutableExtension(speech_decoder::WordLatticeBacktraceParams::id)
      ->set_use_input_labels(true);
  const auto typist = Typist::Create(SmallModel(), params);
  typist->SetContext("<S>");
  const auto list = typist->Type(Taps("good night"));
  ASSERT_EQ(Best(list, 1), std::vector<std::string>{"good night"});
  EXPECT_EQ(list.Best()->second_text, "good night");
  EXPECT_EQ(list.Best()->alignment[1].second_text, "night");
}

TEST(FstKeyboardDecoderTest, RefusesALexiconThatCannotLookAhead) {
  const auto model = MakeModel({}, fixtures::SmallModelParams());
  ASSERT_NE(model, nullptr);
  model->set_lexicon_fst(std::make_unique<const ::fst::StdVectorFst>(*model->lexicon_fst()));
  EXPECT_EQ(Typist::Create(*model, model->params().search_params()), nullptr);
}

// Only three of these words are known to begin a sentence.
TEST(FstKeyboardDecoderTest, OffersWhatASyllableStandsForInTheOrderOfTheModel) {
  FstModelParams params = fixtures::SmallModelParams();
  params.set_enable_partial_selection(true);
  params.MutableExtension(SyllablePartialSelectionParams::id)->set_max_selections(6);
  const auto model = MakeModel({}, params);
  ASSERT_NE(model, nullptr);
  SyllableSet all_words;
  for (int label = 1; label < model->lm_symbols()->AvailableKey(); ++label) {
    LabelRange* const range = all_words.add_syllables()->mutable_label_range();
    range->set_first_label(label);
    range->set_last_label(label);
  }
  std::istringstream file(fixtures::SyllableFile({{"go", all_words}}));
  model->set_syllable_table(SyllableTable::Read(file, "", false, false, model->lm_symbols()));

  const auto typist = MakeTypist(*model);
  typist->SetContext("<S>");
  const TouchData touches = Taps("go");
  const TouchPointRange range(&touches);
  const auto result = typist->decoder().Decode(range, &typist->context(), {});
  FstDecoderHypothesisList offered;
  result->GetPartialSelections(6, {"go", 0}, range, {}, &offered);
  offered.Finalize();
  EXPECT_THAT(Best(offered, 7), ElementsAre("go", "good", "hello", "how", "the", "you", "he"));
}

}  // namespace
}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
