/*
 * Checks the character predictor and its serializer from outside, with small networks made in
 * memory. One network, from the fixtures, wants a mark only after certain words, so exact
 * proposals, costs and limits can be written in a table. The other has random but fixed weights
 * and reacts to every letter, so a wrongly reused reading would show up in its output. With it the
 * tests compare a long-used model with fresh ones, count the steps of the network, and send the
 * model through a stream and back.
 */
#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"

#include <gtest/gtest.h>

#include <random>
#include <sstream>

#include "testing/network-maker.h"

namespace keyboard {
namespace lm {
namespace {

using Predictions = NeuralCharPredictionModel::Predictions;

// What the network of MakePunctuationModel() charges for the mark that it wants.
constexpr float kWanted = 0.0067f;

TEST(NeuralCharPredictionModelTest, ProposesMarksThatCostLittle) {
  const auto serializer = fixtures::MakePunctuationModel();
  const auto model = NeuralCharPredictionModel::Create(serializer.get(), /*cost_offset=*/0.25);
  ASSERT_NE(model, nullptr);
  const struct {
    std::string context;
    Predictions candidates;
    int32_t max_results, mode;
    Predictions expected;
  } kCases[] = {
      {"<S> how", {}, 1, 1, {{"?", 0.25 + kWanted}}},
      {"how", {}, 1, 0, {{"?", 0.25 + kWanted}}},
      {"no. <S> HOW", {}, 1, 0, {{"?", 0.25 + kWanted}}},
      {"<S> how", {}, 1, 2, {}},
      {"<S> how ", {}, 1, 1, {}},
      {"<S> hello", {}, 1, 1, {}},
      {"", {}, 1, 1, {}},
      // Single words have a limit of 1, later ones of 2.
      {"<S>", {{"how", 0.75}}, 9, 1, {}},
      {"<S> so", {{"how", 0.75}, {"is", 0.1}}, 9, 1, {{"how?", 1 + kWanted}}},
      {"<S> so",
       {{"how", 0.75}, {"now", 0.5}},
       9,
       1,
       {{"now?", 0.75 + kWanted}, {"how?", 1 + kWanted}}},
      {"<S> so", {{"how", 0.75}, {"now", 0.5}}, 1, 1, {{"now?", 0.75 + kWanted}}},
      {"<S> so", {{"how", 1}, {"how", 0.5}, {"how", 1.5}}, 9, 1, {{"how?", 0.75 + kWanted}}},
      {"<S> so", {{"how", 1}}, 0, 1, {}},
  };
  for (const auto& c : kCases) {
    const Predictions found =
        model->PredictNextCharacters(c.context, c.candidates, c.max_results, c.mode);
    // Has to stop the test on a mismatch, because the loop below indexes both lists by the size of
    // one.
    ASSERT_EQ(found.size(), c.expected.size()) << c.context;
    for (size_t i = 0; i < found.size(); ++i) {
      EXPECT_EQ(found[i].first, c.expected[i].first) << c.context;
      // The costs come out of float arithmetic and kWanted is rounded, so they are compared with a
      // tolerance.
      EXPECT_NEAR(found[i].second, c.expected[i].second, 1e-4) << c.context;
    }
  }
  EXPECT_TRUE(model->HasThresholdForLastChar("how?"));
  EXPECT_FALSE(model->HasThresholdForLastChar("how"));
  EXPECT_FALSE(model->HasThresholdForLastChar(""));
  EXPECT_EQ(NeuralCharPredictionModel::MergeByCost({{"a", 1}, {"b", 2}}, {{"c", 1}, {"d", 1.5}}),
            (Predictions{{"a", 1}, {"c", 1}, {"d", 1.5}, {"b", 2}}));
}

// A network that hears every letter of a text, and wants a mark after none in particular.
std::unique_ptr<NeuralCharPredModelSerializer> MakeAttentiveModel() {
  // The space and the 26 letters, which must be added to the input symbols in the order of the
  // matrix columns: the space first, then a to z.
  constexpr int kNumLetters = 27, kNumUnits = 5;
  // The fixed seed gives the same weights on each call.
  std::mt19937 random(1);
  std::uniform_real_distribution<float> weight(-0.9, 0.9);
  fixtures::NetworkMaker maker(kNumLetters);
  fixtures::NetworkMaker::Weights letters(kNumUnits, kNumLetters), memory(kNumUnits, kNumUnits);
  fixtures::NetworkMaker::Weights marks(3, kNumUnits);
  for (int i = 0; i < kNumUnits; ++i) {
    for (int j = 0; j < kNumLetters; ++j) letters(i, j) = weight(random);
    for (int j = 0; j < kNumUnits; ++j) memory(i, j) = weight(random) / 2;
    for (int j = 0; j < 3; ++j) marks(j, i) = weight(random);
  }
  maker.AddRecurrent(/*activation=*/0, letters, {}, memory);
  maker.AddDense(/*activation=*/2, marks, {});
  auto inputs = std::make_unique<::fst::SymbolTable>();
  inputs->AddSymbol(" ");
  for (char letter = 'a'; letter <= 'z'; ++letter) inputs->AddSymbol(std::string(1, letter));
  auto outputs = std::make_unique<::fst::SymbolTable>();
  for (const char* output : {"-", "?", "é"}) outputs->AddSymbol(output);
  // Limits of 99 are far above the costs expected here, so the marks are offered and their costs
  // can be compared. The é takes two bytes in UTF-8 but is one codepoint, 0xE9.
  return std::make_unique<NeuralCharPredModelSerializer>(
      std::make_unique<neural::BasicNeuralSymbolModelSerializer>(maker.Finish(), std::move(inputs),
                                                                 std::move(outputs)),
      std::vector<CharThreshold>{{'?', 99, 99}, {0xE9, 99, 99}});
}

// Imitates typing: of ten keys two cut the text at a random place, two add a space and six add a
// letter. Cutting and retyping with only three letters brings the same beginnings back often,
// which is when kept readings are used again.
TEST(NeuralCharPredictionModelTest, AnswersLikeAFreshOneWhateverItHasRead) {
  const auto serializer = MakeAttentiveModel();
  const auto used = NeuralCharPredictionModel::Create(serializer.get(), 0);
  ASSERT_NE(used, nullptr);
  std::mt19937 random(1);
  std::string text;
  for (int i = 0; i < 500; ++i) {
    const int key = random() % 10;
    if (key < 2 && !text.empty()) {
      text.resize(random() % text.size());
    } else {
      text += key < 4 ? ' ' : static_cast<char>('a' + random() % 3);
    }
    Predictions candidates;
    for (int j = random() % 4; j > 0; --j) {
      // One to three times the same letter, a or b, so candidates may repeat or begin with one
      // another.
      candidates.emplace_back(std::string(1 + random() % 3, 'a' + random() % 2), 1);
    }
    const auto fresh = NeuralCharPredictionModel::Create(serializer.get(), 0);
    // Costs are compared exactly: going on from a kept state must give the same floats as reading
    // from the start. At most two marks after four texts make 8 results, so the limit of 20 cuts
    // none off.
    ASSERT_EQ(used->PredictNextCharacters(text, candidates, 20, 1),
              fresh->PredictNextCharacters(text, candidates, 20, 1))
        << text;
  }
}

TEST(NeuralCharPredictionModelTest, ReadsOnlyWhatIsNew) {
  const auto serializer = MakeAttentiveModel();
  const auto model = NeuralCharPredictionModel::Create(serializer.get(), 0);
  const std::string context = "i will see you there tomorrow";
  // The context takes one step more than it has letters, here 29 + 1 = 30, and is paid for only
  // once.
  int64_t num_letters = context.size() + 1;
  for (int prediction = 0; prediction < 3; ++prediction) {
    Predictions candidates;
    for (int i = 0; i < 10; ++i) {
      candidates.emplace_back(std::string(1 + i % 5, 'a' + (prediction * 10 + i) % 26), 1);
      // Each candidate costs its letters and one step more. Ten of them have 30 letters together,
      // so a prediction adds 40 steps and the totals are 70, 110 and 150. No candidate comes
      // twice: a to d return in the last round, but with other lengths.
      num_letters += candidates.back().first.size() + 1;
    }
    model->PredictNextCharacters(context, candidates, 1, 1);
    EXPECT_EQ(model->num_steps(), num_letters);
  }
}

TEST(NeuralCharPredModelSerializerTest, ReadsWhatItWrites) {
  std::stringstream stream, again;
  ASSERT_TRUE(MakeAttentiveModel()->Write(stream));
  const std::string bytes = stream.str();
  const auto read = NeuralCharPredModelSerializer::Read(stream, "test");
  ASSERT_NE(read, nullptr);
  ASSERT_EQ(read->char_thresholds().size(), 2u);
  EXPECT_EQ(read->char_thresholds()[1].codepoint, 0xE9);
  ASSERT_TRUE(read->Write(again));
  // Equal bytes after a second writing show that reading lost nothing that is written.
  EXPECT_EQ(again.str(), bytes);
  // Every seventh length is tried, from the empty file on and always short of the full one. Each
  // such piece must be refused.
  for (size_t size = 0; size < bytes.size(); size += 7) {
    std::istringstream cut(bytes.substr(0, size));
    EXPECT_EQ(NeuralCharPredModelSerializer::Read(cut, "test"), nullptr) << size;
  }
}

}  // namespace
}  // namespace lm
}  // namespace keyboard
