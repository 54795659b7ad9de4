/*
 * Runs the custom operators inside small models built in memory and compares their output with
 * fixed numbers or with a plain computation in double. Project drives the text operator, with
 * options written as a FlexBuffers map; RunOn drives the two byte operators, whose inputs are
 * constants of the model. Both return an empty result when the run fails, and the tests of bad
 * sizes and shapes rest on that.
 */
#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>

#include "flatbuffers/flexbuffers.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"
#include "testing/tflite-model.h"

namespace ravelin::predictondevice {
namespace {

using fixtures::TfliteModelMaker;
using fixtures::tflite::TensorType;
using fixtures::tflite::TensorType_FLOAT32;
using fixtures::tflite::TensorType_INT32;
using fixtures::tflite::TensorType_STRING;
using fixtures::tflite::TensorType_UINT8;

// Built once and not destroyed, so the reference holds until the process ends.
const tiv::TfliteOps& OwnOps() {
  static const auto* const ops =
      new tiv::TfliteOps{{}, {SequenceStringProjection(), ExpectedValue(), LayerNorm()}};
  return *ops;
}

// Text to features

using Options = std::function<void(flexbuffers::Builder*)>;
using Rows = std::vector<std::vector<float>>;

// Empty when the model fails.
Rows Project(const std::string& text, const Options& set_options,
             TensorType type = TensorType_FLOAT32) {
  flexbuffers::Builder options;
  options.Map([&] { set_options(&options); });
  options.Finish();
  TfliteModelMaker maker;
  const int32_t input = maker.AddTensor({1}, TensorType_STRING);
  // This shape is only a start: the operator resizes its output when it runs, so the dimensions
  // are read after Invoke.
  const int32_t output = maker.AddTensor({1, 1, 1}, type);
  maker.AddCustomOp("SEQUENCE_STRING_PROJECTION", {input}, {output}, options.GetBuffer());
  const auto model = tiv::TfliteModel::FromBytes(maker.Finish({input}, {output}));
  const auto interpreter = tiv::TfliteInterpreter::Create(model.get(), OwnOps());
  WriteString(text, interpreter->Input(0));
  if (!interpreter->AllocateTensors() || !interpreter->Invoke()) return {};
  const TfLiteTensor& features = *interpreter->Output(0);
  Rows rows(features.dims->data[1]);
  int32_t next = 0;
  for (std::vector<float>& row : rows) {
    for (int32_t i = 0; i < features.dims->data[2]; ++i, ++next) {
      // Bytes are kept as stored, not dequantized: 255 reads as 255.
      row.push_back(type == TensorType_FLOAT32 ? features.data.f[next] : features.data.uint8[next]);
    }
  }
  return rows;
}

// The rows of words that are projected one by one.
Rows ProjectEach(const std::vector<std::string>& words) {
  Rows rows;
  for (const std::string& word : words) {
    // Row 0 is the word; the end token, on by default, comes after it. The word spelled like the
    // null token gets the same hash codes as a token of which nothing is left.
    rows.push_back(Project(word, [](flexbuffers::Builder* o) {
      o->Int("feature_size", 64);
      o->Bool("split_on_space", true);
    })[0]);
  }
  return rows;
}

TEST(SequenceStringProjectionTest, HashesWords) {
  const auto options = [](flexbuffers::Builder* o) {
    o->Int("feature_size", 128);
    o->Bool("split_on_space", true);
  };
  const Rows rows = Project("abc", options);
  ASSERT_EQ(rows.size(), 2);  // the second marks the end
  // Two bits a feature: 1 is 1, 2 is -1.
  std::vector<uint64_t> codes(4);
  for (int i = 0; i < 128; ++i) {
    const uint64_t bits = rows[0][i] == 1 ? 1 : rows[0][i] == -1 ? 2 : 0;
    // A code holds 32 features, so feature 33 goes to bits 2 and 3 of codes[1].
    codes[i / 32] |= bits << 2 * (i % 32);
  }
  const uint64_t kCodes[] = {0x9CC9C33498A95EFB, 0x1C169A389F677AD8, 0x2A4A817365A7BB62,
                             0x27163384840999A4};
  for (int i = 0; i < 4; ++i) {
    uint64_t expected = kCodes[i];  // where both bits are set, the feature is 0
    // The mask finds the low bit of each pair that is 11, and times 3 widens it to both bits. For
    // the bits 1011 it finds 0001, which becomes 0011, and 1000 is left.
    expected &= ~((expected & expected >> 1 & 0x5555555555555555) * 3);
    EXPECT_EQ(codes[i], expected) << i;
  }
  const Rows bytes = Project("abc", options, TensorType_UINT8);
  for (int i = 0; i < 128; ++i) {
    EXPECT_EQ(bytes[0][i], rows[0][i] == 1 ? 255 : rows[0][i] == -1 ? 0 : 127);
  }
}

TEST(SequenceStringProjectionTest, CutsTextIntoTokens) {
  // With a limit of 2, the token after the first kept one is the last, even when it is empty.
  // Where two spaces follow the a, that is the gap between them, so b is not reached.
  const struct {
    std::string text;
    bool split_on_space;
    int max_splits;
    // Characters are made small before they are looked up. In aBa the second a is a duplicate and
    // B a capital, so only a is known: the token aB shrinks to a, and b to nothing.
    std::string vocabulary;
    std::vector<std::string> tokens;
  } kCases[] = {
      {"  hello  big world ", true, 0, "", {"hello", "big", "world"}},
      {"a\tb", true, 0, "", {"a\tb"}},
      {"a b c d", true, 2, "", {"a", "b"}},
      {"a b c d", true, 1, "", {"a"}},
      {"a  b c", true, 2, "", {"a"}},
      {"   ", true, 0, "", {}},
      {"", false, 0, "", {}},
      {"hÉ\xe2\x82", false, 0, "", {"h", "é", "<null>", "<null>"}},
      {"hello", false, 2, "", {"h", "e"}},
      {"Cab1 12", true, 0, "abc", {"cab", "<null>"}},
      {"aB b", true, 0, "aBa", {"a", "<null>"}},  // a vocabulary has small letters only
  };
  for (const auto& c : kCases) {
    const Rows rows = Project(c.text, [&c](flexbuffers::Builder* o) {
      // The size must equal that of ProjectEach, and the end token must be off, or the rows could
      // not be equal.
      o->Int("feature_size", 64);
      o->Bool("split_on_space", c.split_on_space);
      o->Int("max_splits", c.max_splits);
      o->String("vocabulary", c.vocabulary);
      o->Bool("add_eos_tag", false);
    });
    EXPECT_EQ(rows, ProjectEach(c.tokens)) << c.text;
  }
}

TEST(SequenceStringProjectionTest, CountsWords) {
  // The last feature but one is the number of words, the last how often this one came before.
  const auto special = [](const std::string& text, TensorType type) {
    return Project(
        text,
        [](flexbuffers::Builder* o) {
          // Both features are special ones at this size, so no hash bits show.
          o->Int("feature_size", 2);
          o->Bool("split_on_space", true);
          // One bit makes steps of 2 / 2 = 1: the feature is -1, 0, then 1, where it stays. As
          // bytes, floor(0.5 + 127 * value) + 127 gives 0, 127 and 254.
          o->Int("word_novelty_bits", 1);
          // Four tokens give 2 * log2(4) / 4 - 1 = 0, and 16 or more give 1. The end token has a
          // row but is not counted.
          o->Int("doc_size_levels", 4);
        },
        type);
  };
  const float infinity = std::numeric_limits<float>::infinity();
  EXPECT_EQ(special("a a b a", TensorType_FLOAT32),
            (Rows{{0, -1}, {0, 0}, {0, -1}, {0, 1}, {0, -1}}));
  EXPECT_EQ(special("a a b a", TensorType_UINT8),
            (Rows{{127, 0}, {127, 127}, {127, 0}, {127, 254}, {127, 0}}));
  EXPECT_EQ(special("a", TensorType_UINT8)[0][0], 0);
  EXPECT_EQ(special("a b c d e f g h i j k l m n o p q", TensorType_UINT8)[0][0], 254);
  // Without tokens log2(0) is minus infinity, which a float keeps and a byte clamps to 0.
  EXPECT_EQ(special("", TensorType_FLOAT32), (Rows{{-infinity, -1}}));
  EXPECT_EQ(special("", TensorType_UINT8), (Rows{{0, 0}}));
}

TEST(SequenceStringProjectionTest, RefusesSizesThatMakeNoSense) {
  const auto runs = [](int size, const char* other) {
    // A good run gives a row for the word and one for the end, so an empty result means failure.
    return !Project("abc", [&](flexbuffers::Builder* o) {
              o->Int("feature_size", size);
              if (*other != '\0') o->Int(other, 1);
            }).empty();
  };
  // Novelty takes the last place and needs size 1; the document size is stored last but one and
  // needs 2.
  EXPECT_TRUE(runs(1, "word_novelty_bits"));
  EXPECT_FALSE(runs(0, "word_novelty_bits"));
  EXPECT_TRUE(runs(2, "doc_size_levels"));
  EXPECT_FALSE(runs(1, "doc_size_levels"));
  EXPECT_FALSE(runs(-1, ""));
  EXPECT_FALSE(runs(1 << 30, ""));
  EXPECT_TRUE(
      Project(
          "abc", [](flexbuffers::Builder* o) { o->Int("feature_size", 4); }, TensorType_INT32)
          .empty());
}

// Operators on bytes

struct Bytes {
  std::vector<int32_t> shape;
  std::vector<uint8_t> values;
  float scale;
  int32_t zero_point;

  // A byte of 3 with zero point 1 and scale 0.5 stands for 1. The difference is taken as a signed
  // int, so it may be negative.
  double Real(size_t i) const { return scale * (values[i] - zero_point); }
};

// The output; empty when the operator refuses its inputs.
std::vector<uint8_t> RunOn(const char* op, const std::vector<Bytes>& inputs, const Bytes& output) {
  TfliteModelMaker maker;
  std::vector<int32_t> tensors;
  for (const Bytes& input : inputs) {
    tensors.push_back(maker.AddByteConstant(input.shape, input.values));
    maker.SetQuantization(tensors.back(), input.scale, input.zero_point);
  }
  const int32_t result = maker.AddTensor(output.shape, TensorType_UINT8);
  maker.SetQuantization(result, output.scale, output.zero_point);
  maker.AddCustomOp(op, tensors, {result});
  const auto model = tiv::TfliteModel::FromBytes(maker.Finish({}, {result}));
  const auto interpreter = tiv::TfliteInterpreter::Create(model.get(), OwnOps());
  if (interpreter == nullptr || !interpreter->AllocateTensors() || !interpreter->Invoke())
    return {};
  const TfLiteTensor& tensor = *interpreter->Output(0);
  // Copied out, because the tensor's memory goes with the interpreter.
  return {tensor.data.uint8, tensor.data.uint8 + tensor.bytes};
}

void ExpectNear(const std::vector<uint8_t>& bytes, const std::vector<double>& values,
                const Bytes& output) {
  ASSERT_EQ(bytes.size(), values.size());
  for (size_t i = 0; i < bytes.size(); ++i) {
    // Bytes end at 0 and 255, so the exact value is clamped too; it is not rounded, which the
    // tolerance of 1 allows for.
    const double exact = std::clamp(values[i] / output.scale + output.zero_point, 0.0, 255.0);
    EXPECT_NEAR(bytes[i], exact, 1) << i;
  }
}

Bytes RandomBytes(std::vector<int32_t> shape, float scale, std::mt19937* random) {
  size_t size = 1;
  for (const int32_t dimension : shape) size *= dimension;
  std::vector<uint8_t> values(size);
  for (uint8_t& value : values) value = (*random)();
  return {std::move(shape), std::move(values), scale, static_cast<int32_t>((*random)() % 256)};
}

TEST(ExpectedValueTest, IsTheWeightedMeanOfEachColumn) {
  // The default seed gives the same bytes in every run.
  std::mt19937 random;
  const Bytes output = {{1, 5}, {}, 1.0f / 50, 128};
  for (const int rows : {1, 2, 30}) {
    const Bytes logits = RandomBytes({1, rows, 5}, 1.0f / 20, &random);
    const Bytes values = RandomBytes({1, rows, 5}, 1.0f / 64, &random);
    std::vector<double> means;
    for (int column = 0; column < 5; ++column) {
      double sum = 0, weights = 0;
      for (int i = column; i < 5 * rows; i += 5) {
        // The full softmax with zero points, which the operator leaves out because they cancel.
        sum += std::exp(logits.Real(i)) * values.Real(i);
        weights += std::exp(logits.Real(i));
      }
      means.push_back(sum / weights);
    }
    ExpectNear(RunOn("EXPECTED_VALUE", {logits, values}, output), means, output);
  }
  // A text without tokens has no mean: 0 stands for it.
  const Bytes none = {{1, 0, 5}, {}, 1, 0};
  // 128 is the zero point of the output, so it stands for 0.
  EXPECT_EQ(RunOn("EXPECTED_VALUE", {none, none}, output), std::vector<uint8_t>(5, 128));
}

TEST(LayerNormTest, BringsRowsToOneScale) {
  std::mt19937 random;
  const Bytes output = {{1, 40, 16}, {}, 1.0f / 32, 128};
  // These bytes mean a gain of 0.5 * (3 - 1) = 1 and an offset of 0.25 * (6 - 4) = 0.5, hence the
  // 0.5 and the absence of a factor in the expected values.
  const Bytes gain = {{1}, {3}, 0.5f, 1};
  const Bytes offset = {{1}, {6}, 0.25f, 4};
  Bytes input = RandomBytes({1, 40, 16}, 0.1f, &random);
  // Some rows hold one value: their variance is 0, whatever rounding says.
  for (int row = 0; row < 40; row += 2) {
    // Such a row comes out as the offset alone: 0.5 * 32 + 128 = 144.
    std::fill_n(input.values.begin() + 16 * row, 16, input.values[16 * row]);
  }
  std::vector<double> expected;
  for (int row = 0; row < 40; ++row) {
    double mean = 0, variance = 0;
    for (int i = 16 * row; i < 16 * (row + 1); ++i) mean += input.Real(i) / 16;
    for (int i = 16 * row; i < 16 * (row + 1); ++i) {
      variance += (input.Real(i) - mean) * (input.Real(i) - mean) / 16;
    }
    for (int i = 16 * row; i < 16 * (row + 1); ++i) {
      expected.push_back(0.5 + (input.Real(i) - mean) / std::sqrt(variance + 1e-6));
    }
  }
  ExpectNear(RunOn("LAYER_NORM", {input, gain, offset}, output), expected, output);
}

TEST(OperatorsTest, RefuseInputsOfTheWrongShape) {
  const auto bytes = [](std::vector<int32_t> shape) {
    // Two bytes whatever the shape, so the dimensions given below must multiply to 2.
    return Bytes{std::move(shape), std::vector<uint8_t>(2), 1, 0};
  };
  // Serves as the declared output too; Prepare replaces its shape when the inputs are good.
  const Bytes one = {{1}, {1}, 1, 0};
  const Bytes scalar = {{}, {1}, 1, 0};
  const struct {
    const char* op;
    std::vector<Bytes> inputs;
    bool is_good;
  } kCases[] = {
      {"EXPECTED_VALUE", {bytes({1, 2, 1}), bytes({1, 2, 1})}, true},
      {"EXPECTED_VALUE", {bytes({1, 2, 1})}, false},
      {"EXPECTED_VALUE", {bytes({1, 2, 1}), bytes({1, 1, 2})}, false},
      {"EXPECTED_VALUE", {bytes({2, 1, 1}), bytes({2, 1, 1})}, false},
      {"EXPECTED_VALUE", {bytes({1, 2}), bytes({1, 2})}, false},
      {"EXPECTED_VALUE", {scalar, scalar}, false},
      {"LAYER_NORM", {bytes({1, 2}), one, one}, true},
      {"LAYER_NORM", {bytes({1, 2}), one}, false},
      {"LAYER_NORM", {bytes({1, 2}), bytes({2}), one}, false},
      {"LAYER_NORM", {bytes({1, 2}), one, scalar}, false},
      {"LAYER_NORM", {bytes({1, 2}), scalar, one}, false},
  };
  for (const auto& c : kCases) {
    // On failure the message is the index of the case in the table.
    EXPECT_EQ(!RunOn(c.op, c.inputs, one).empty(), c.is_good) << &c - kCases;
  }
}

}  // namespace
}  // namespace ravelin::predictondevice
