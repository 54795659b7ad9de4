/*
 * Trains a one-layer softmax classifier that tells languages apart by sample words, and writes it
 * as an 8-bit TensorFlow Lite model. AddTextFeatures builds the same operators twice, in a small
 * model that ComputeFeatures runs over the words and at the front of the finished one, so the
 * layer is trained on the values that it will meet there. TrainLayer learns in floats, and
 * AddLayer rounds the result to integers. The index of a language in the list ties samples, scores
 * and codes together.
 */
#include <algorithm>
#include <cmath>
#include <random>

#include "flatbuffers/flexbuffers.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"
#include "testing/lang-id-model.h"
#include "testing/tflite-model.h"
#include "testing/trained-layer.h"

namespace fixtures {
namespace {

using namespace ravelin::predictondevice;  // NOLINT: the code under test

// Codes of the model format.
constexpr int32_t kFullyConnected = 9;
constexpr int32_t kSoftmax = 25;

constexpr int32_t kFeatures = 128;
// With the zero point 128, a byte spans -4 to 3.97. AddLayer needs the same scale for its bias.
constexpr float kFeatureScale = 1.0f / 32;
constexpr int kRounds = 300;  // few words are enough
constexpr float kRate = 0.005f;

int32_t AddBytes(TfliteModelMaker* maker, TfliteModelMaker::Shape shape, float scale,
                 int64_t zero_point) {
  const int32_t tensor = maker->AddTensor(std::move(shape), tflite::TensorType_UINT8);
  maker->SetQuantization(tensor, scale, zero_point);
  return tensor;
}

int32_t AddByte(TfliteModelMaker* maker, uint8_t value) {
  const int32_t tensor = maker->AddByteConstant({1}, {value});
  maker->SetQuantization(tensor, 1, 0);
  return tensor;
}

// The mean of a text's letters, each a row of hash bits, brought to one scale.
int32_t AddTextFeatures(TfliteModelMaker* maker, int32_t text) {
  flexbuffers::Builder options;
  options.Map([&options] { options.Int("feature_size", kFeatures); });
  options.Finish();
  const int32_t letters = AddBytes(maker, {1, 1, kFeatures}, 1.0f / 127, 127);
  maker->AddCustomOp("SEQUENCE_STRING_PROJECTION", {text}, {letters}, options.GetBuffer());
  const int32_t mean = AddBytes(maker, {1, kFeatures}, 1.0f / 127, 127);
  maker->AddCustomOp("EXPECTED_VALUE", {letters, letters}, {mean});
  const int32_t features = AddBytes(maker, {1, kFeatures}, kFeatureScale, 128);
  maker->AddCustomOp("LAYER_NORM", {mean, AddByte(maker, 1), AddByte(maker, 0)}, {features});
  return features;
}

// What the operators make of each word.
std::vector<Values> ComputeFeatures(const std::vector<std::string>& words) {
  TfliteModelMaker maker;
  const int32_t text = maker.AddTensor({1}, tflite::TensorType_STRING);
  const int32_t features = AddTextFeatures(&maker, text);
  const auto model = tiv::TfliteModel::FromBytes(maker.Finish({text}, {features}));
  const auto interpreter = tiv::TfliteInterpreter::Create(
      model.get(), {{}, {SequenceStringProjection(), ExpectedValue(), LayerNorm()}});
  std::vector<Values> result;
  for (const std::string& word : words) {
    WriteString(word, interpreter->Input(0));
    interpreter->AllocateTensors();
    interpreter->Invoke();
    Values& values = result.emplace_back();
    for (int32_t i = 0; i < kFeatures; ++i) {
      // As floats, but with the rounding to bytes that the finished model has too.
      values.push_back(Dequantize(*interpreter->Output(0), i));
    }
  }
  return result;
}

TrainedLayer TrainLayer(const std::vector<LanguageWords>& languages) {
  std::vector<std::pair<Values, size_t>> samples;
  for (size_t language = 0; language < languages.size(); ++language) {
    for (Values& features : ComputeFeatures(languages[language].words)) {
      samples.emplace_back(std::move(features), language);
    }
  }
  // The default seed is fixed, so training repeats itself from run to run.
  std::mt19937 random;
  TrainedLayer layer(kFeatures, languages.size(), &random);
  for (int round = 0; round < kRounds; ++round) {
    // Samples were gathered language by language; unshuffled, long runs of one would pull the
    // layer to and fro.
    std::shuffle(samples.begin(), samples.end(), random);
    for (const auto& [features, language] : samples) {
      // With two equal scores and language 0 the gradient is {-0.5, 0.5}, which raises the first
      // score and lowers the second. What Learn answers is dropped, as nothing below the layer is
      // trained.
      layer.Learn(features, SoftmaxGradient(layer.Compute(features), language), kRate);
    }
  }
  return layer;
}

// The layer as 8-bit operators want it. Answers its scores.
int32_t AddLayer(const TrainedLayer& layer, int32_t features, TfliteModelMaker* maker) {
  const int32_t outputs = layer.bias.size();
  float scale = 0;
  // The largest weight lands 127 steps from zero. If it is 0.254, the scale is 0.002, and a weight
  // of -0.1 becomes 128 - 50 = 78.
  for (const float weight : layer.weights) scale = std::max(scale, std::abs(weight) / 127);
  std::vector<uint8_t> weights;
  std::vector<int32_t> bias;
  for (int32_t o = 0; o < outputs; ++o) {
    for (int32_t i = 0; i < kFeatures; ++i) {
      // The layer keeps a row for each input, the operator wants one for each output: hence the
      // order of the loops.
      weights.push_back(128 + std::lround(layer.weights[i * outputs + o] / scale));
    }
    // The bias is added to sums of weight times feature, so it must count in the product of both
    // scales: with 0.002 / 32, a bias of 0.5 is 8000.
    bias.push_back(std::lround(layer.bias[o] / (scale * kFeatureScale)));
  }
  const int32_t weights_tensor = maker->AddByteConstant({outputs, kFeatures}, weights);
  maker->SetQuantization(weights_tensor, scale, 128);
  const int32_t bias_tensor = maker->AddIntegerConstant({outputs}, bias);
  maker->SetQuantization(bias_tensor, scale * kFeatureScale, 0);
  // Holds -16 to 15.875; scores beyond are cut off there.
  const int32_t scores = AddBytes(maker, {1, outputs}, 1.0f / 8, 128);
  tflite::BuiltinOptionsUnion options;
  options.Set(tflite::FullyConnectedOptionsT());
  maker->AddOp(kFullyConnected, {features, weights_tensor, bias_tensor}, {scores}, 1,
               std::move(options));
  return scores;
}

}  // namespace

std::string TrainTfliteLangIdModel(const std::vector<LanguageWords>& languages) {
  TfliteModelMaker maker;
  const int32_t text = maker.AddTensor({1}, tflite::TensorType_STRING);
  const int32_t features = AddTextFeatures(&maker, text);
  const int32_t scores = AddLayer(TrainLayer(languages), features, &maker);
  const int32_t count = languages.size();
  // The scale and zero point that the 8-bit softmax demands; byte 128 is a probability of 0.5.
  const int32_t probabilities = AddBytes(&maker, {1, count}, 1.0f / 256, 0);
  tflite::BuiltinOptionsUnion options;
  options.Set(tflite::SoftmaxOptionsT());
  // The default is 0, which would make all languages equally likely.
  options.AsSoftmaxOptions()->beta = 1;
  maker.AddOp(kSoftmax, {scores}, {probabilities}, 1, std::move(options));
  std::vector<std::string> codes;
  for (const LanguageWords& language : languages) codes.push_back(language.code);
  return maker.Finish({text}, {probabilities, scores, maker.AddStrings(codes)});
}

}  // namespace fixtures
