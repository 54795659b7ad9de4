#ifndef TESTING_TFLITE_MODEL_H_
#define TESTING_TFLITE_MODEL_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "testing/tflite-schema_generated.h"

namespace fixtures {

// Puts small TensorFlow Lite models together: tensors first, then operators in the order in which
// they run. Tensors go by the numbers that adding them answers; -1 is an input left out.
class TfliteModelMaker {
 public:
  using Shape = std::vector<int32_t>;
  using Tensors = std::vector<int32_t>;

  TfliteModelMaker();

  // A tensor that is computed or given from outside.
  int32_t AddTensor(Shape shape, tflite::TensorType type = tflite::TensorType_FLOAT32);
  // One that keeps its values from run to run.
  int32_t AddVariable(Shape shape);
  int32_t AddConstant(Shape shape, const std::vector<float>& values);
  int32_t AddByteConstant(Shape shape, const std::vector<uint8_t>& values);
  int32_t AddIntegerConstant(Shape shape, const std::vector<int32_t>& values);
  // Strings that are part of the model, such as labels.
  int32_t AddStrings(const std::vector<std::string>& strings);
  // For 8-bit tensors: the value is scale * (byte - zero_point).
  void SetQuantization(int32_t tensor, float scale, int64_t zero_point);

  // `code` and `version` as in the model format. Options default to none.
  void AddOp(int32_t code, const Tensors& inputs, const Tensors& outputs, int32_t version = 1,
             tflite::BuiltinOptionsUnion options = {});
  // `options` are FlexBuffers.
  void AddCustomOp(std::string_view name, const Tensors& inputs, const Tensors& outputs,
                   const std::vector<uint8_t>& options = {});

  // The bytes of the model file. Call once.
  std::string Finish(const Tensors& inputs, const Tensors& outputs);

 private:
  int32_t AddFilled(Shape shape, tflite::TensorType type, std::vector<uint8_t> bytes);
  uint32_t AddBuffer(std::vector<uint8_t> bytes);
  void AddOperator(tflite::OperatorCodeT code, tflite::OperatorT op);

  tflite::ModelT model_;
  tflite::SubGraphT graph_;
};

// A recurrent network of two units over eight tokens: <UNK>, <S>, </S>, a, b, c, d, e. Its input is
// a token, its output the logarithm of how likely each token comes next. With s = 1 / (1 + e^-1)
// and x the token's embedding, each step and unit is
//
//   n = tanh(x + h / 2);  c = c / 2 + s n;  h = s tanh(c)
std::string NextTokenModel();
// What it says after these tokens, computed by the formula.
std::vector<double> NextTokenScores(const std::vector<int32_t>& tokens);

// One layer with a logistic output: 1 / (1 + e^-(weights * features + bias)).
std::string LogisticModel(const std::vector<float>& weights, float bias);

// The bytes as the engine keeps its recurrent models on the disk.
std::string AsStoredModel(std::string model);

}  // namespace fixtures

#endif  // TESTING_TFLITE_MODEL_H_
