/*
 * Tests the model with small networks written to a temporary directory. One test compares cached
 * runs with independently computed scores over a long random typing sequence, and the other checks
 * which networks are accepted. KeepAll passes all scores through, so the comparison sees the
 * network's whole output.
 */
#include "inputmethod/keyboard/decoder/crank/engines/tflite-rnn-model.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "testing/files.h"
#include "testing/tflite-model.h"

namespace keyboard::decoder::crank {
namespace {

std::vector<TokenPrediction> KeepAll(const std::vector<float>& scores) {
  std::vector<TokenPrediction> all;
  // The size before the insertion is the index of the score, and thus its token.
  for (const float score : scores) all.push_back({score, static_cast<int32_t>(all.size())});
  return all;
}

class TFLiteRnnModelTest : public testing::Test {
 protected:
  bool IsReady(const std::string& model) {
    fixtures::WriteFile(path_, fixtures::AsStoredModel(model));
    return TFLiteRnnModel(path_, 1, TFLITE_NWP, KeepAll).is_ready();
  }

  const fixtures::TemporaryDirectory directory_;
  const std::string path_ = directory_.path() + "/model";
};

TEST_F(TFLiteRnnModelTest, RemembersWithoutATraceInTheAnswers) {
  constexpr int32_t kNoToken = 99;  // refused by the network
  fixtures::WriteFile(path_, fixtures::AsStoredModel(fixtures::NextTokenModel()));
  // The fixed seed repeats the same sequence on every run, so a failure can be reproduced.
  std::mt19937 random(1);
  // The sizes go from a cache that can hold nothing, through constant eviction at 1 and 3, to one
  // with plenty of room; the answers must not differ.
  for (const int32_t cache_size : {0, 1, 3, 500}) {
    TFLiteRnnModel model(path_, cache_size, TFLITE_NWP, KeepAll);
    ASSERT_TRUE(model.is_ready());
    EXPECT_TRUE(model.RunInference({}).empty());
    std::vector<int32_t> context;
    for (int i = 0; i < 500; ++i) {
      // Mostly one more or one less, as a user types.
      if (random() % 8 == 0) context.clear();
      if (!context.empty() && random() % 4 == 0) context.pop_back();
      // Always adds a token, so the context is never empty and the remainder by its size below is
      // defined.
      context.push_back(random() % 8);
      // `read` is what the model is given, while `context` stays free of refused tokens and yields
      // the expected scores.
      std::vector<int32_t> read = context;
      if (random() % 8 == 0) {
        read.push_back(kNoToken);
        EXPECT_TRUE(model.RunInference(read).empty());
        // Moves the refused token from the end to a random earlier place: {4, 1, 6, 99} can become
        // {4, 99, 1, 6}. It never stays last, so there must be predictions again, the same as for
        // {4, 1, 6}.
        std::rotate(read.begin() + random() % context.size(), read.end() - 1, read.end());
      }
      const std::vector<TokenPrediction> found = model.RunInference(read);
      const std::vector<double> expected = fixtures::NextTokenScores(context);
      ASSERT_EQ(found.size(), expected.size());
      for (size_t t = 0; t < found.size(); ++t) ASSERT_NEAR(found[t].score, expected[t], 1e-5);
    }
  }
}

TEST_F(TFLiteRnnModelTest, TakesNetworksOverSingleTokensAlone) {
  EXPECT_TRUE(IsReady(fixtures::NextTokenModel()));
  EXPECT_FALSE(IsReady(fixtures::LogisticModel({1}, 0)));  // no such operator
  // The rows differ only in the input tensor: the wrong length, one dimension too many, and the
  // wrong type must each be refused.
  const struct {
    fixtures::TfliteModelMaker::Shape input;
    fixtures::tflite::TensorType type;
    bool is_ready;
  } kCases[] = {
      {{1}, fixtures::tflite::TensorType_INT32, true},
      {{2}, fixtures::tflite::TensorType_INT32, false},
      {{1, 1}, fixtures::tflite::TensorType_INT32, false},
      {{1}, fixtures::tflite::TensorType_FLOAT32, false},
  };
  for (const auto& c : kCases) {
    fixtures::TfliteModelMaker maker;
    const int32_t token = maker.AddTensor(c.input, c.type);
    const int32_t scores = maker.AddTensor({1, 2});
    // The scores come from a constant and not from the input, so the shape of the input can vary
    // without making the operator itself invalid.
    maker.AddOp(/*LOG_SOFTMAX*/ 50, {maker.AddConstant({1, 2}, {1, 2})}, {scores});
    EXPECT_EQ(IsReady(maker.Finish({token}, {scores})), c.is_ready) << c.input.size() << c.type;
  }
  // No file was ever written under this name, so loading fails.
  EXPECT_FALSE(TFLiteRnnModel(path_ + "s", 1, TFLITE_NWP, KeepAll).is_ready());
}

}  // namespace
}  // namespace keyboard::decoder::crank
