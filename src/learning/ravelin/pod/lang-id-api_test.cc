/*
 * Runs LangIdApi on small models built in memory. One test varies the number and type of outputs
 * around a model that works, and expects an empty answer for each misfit; the other damages a
 * trained model in many ways and only asks that the process survives.
 */
#include "learning/ravelin/pod/lang-id-api.h"

#include <gtest/gtest.h>

#include "testing/lang-id-model.h"
#include "testing/tflite-model.h"

namespace ravelin::predictondevice::lang_id {
namespace {

using fixtures::TfliteModelMaker;
using fixtures::tflite::TensorType;
using fixtures::tflite::TensorType_FLOAT32;
using fixtures::tflite::TensorType_STRING;
using fixtures::tflite::TensorType_UINT8;

TEST(LangIdApiTest, AnswersEmptyForModelsOfAnotherKind) {
  const auto predict = [](size_t num_labels, size_t num_outputs, TensorType type) {
    TfliteModelMaker maker;
    const int32_t text = maker.AddTensor({1}, TensorType_STRING);
    const int32_t letters = maker.AddTensor({1, 1, 1}, TensorType_UINT8);
    maker.AddCustomOp("SEQUENCE_STRING_PROJECTION", {text}, {letters});
    const int32_t scores = type == TensorType_UINT8 ? maker.AddByteConstant({3}, {0, 64, 255})
                                                    : maker.AddConstant({3}, {0, 0, 0});
    maker.SetQuantization(scores, 1.0f / 128, 64);
    const int32_t labels = maker.AddStrings(std::vector<std::string>(num_labels, "en"));
    // Cutting this list sets the number of outputs: 3 puts the labels last, where Predict reads
    // them, 2 drops them, and 4 adds one too many.
    std::vector<int32_t> outputs = {scores, letters, labels, scores};
    outputs.resize(num_outputs);
    return LangIdApi(tiv::TfliteModel::FromBytes(maker.Finish({text}, outputs))).Predict("");
  };
  const auto good = predict(3, 3, TensorType_UINT8);
  ASSERT_EQ(good.size(), 3);
  // Byte 0 gives (0 - 64) / 128 = -0.5, and byte 64, the zero point, gives 0.
  EXPECT_EQ(good[0].probability, -0.5f);
  EXPECT_EQ(good[1].probability, 0);
  EXPECT_EQ(good[2].language, "en");
  // Four labels for three scores: the types pass, but the sizes do not match.
  EXPECT_TRUE(predict(4, 3, TensorType_UINT8).empty());
  EXPECT_TRUE(predict(3, 2, TensorType_UINT8).empty());
  EXPECT_TRUE(predict(3, 4, TensorType_UINT8).empty());
  EXPECT_TRUE(predict(3, 3, TensorType_FLOAT32).empty());
  EXPECT_TRUE(LangIdApi::Create("/nowhere")->Predict("text").empty());
}

// Its files have no checksum. Sanitizers see what is read outside of one.
TEST(LangIdApiTest, SurvivesDamagedModels) {
  const std::string good =
      fixtures::TrainTfliteLangIdModel({{"en", {"the", "quick"}}, {"ru", {"что", "это"}}});
  const auto predict = [](const std::string& model) {
    return LangIdApi(tiv::TfliteModel::FromBytes(model)).Predict("hello");
  };
  // Makes sure that the damage starts from a model that runs to the end.
  ASSERT_EQ(predict(good).size(), 2);
  // For each byte, one model cut off before it and eight with a single bit flipped. Answers are
  // ignored, since some changes leave a model that still works.
  for (size_t i = 0; i < good.size(); ++i) {
    predict(good.substr(0, i));
    for (int bit = 0; bit < 8; ++bit) {
      std::string changed = good;
      changed[i] ^= 1 << bit;
      predict(changed);
    }
  }
}

}  // namespace
}  // namespace ravelin::predictondevice::lang_id
