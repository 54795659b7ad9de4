/*
 * Assembles TensorFlow Lite model files in memory. The Add methods for tensors fill the lists of
 * graph_ and model_ and answer a position, by which operators then name their inputs and outputs;
 * Finish packs the whole into bytes. The functions below the class build small networks with it.
 * NextTokenScores works one of them out by hand from the same kEmbedding and kOutputWeights, so a
 * change to these tables reaches both, while a change to the gates has to be made in both places.
 */
#include "testing/tflite-model.h"

#include <cmath>
#include <cstring>
#include <memory>
#include <utility>

#include "speech/tiv/tflite/tflite_inference_engine.h"

namespace fixtures {
namespace {

// Codes of the model format.
constexpr int32_t kEmbeddingLookup = 7;
constexpr int32_t kFullyConnected = 9;
constexpr int32_t kLogistic = 14;
constexpr int32_t kLstm = 16;
constexpr int32_t kCustom = 32;
constexpr int32_t kLogSoftmax = 50;
constexpr int8_t kTanh = 4;

template <typename T>
std::vector<uint8_t> Bytes(const std::vector<T>& values) {
  // Copies in the byte order of the host. The format is little-endian, so the host has to be too.
  std::vector<uint8_t> bytes(values.size() * sizeof(T));
  std::memcpy(bytes.data(), values.data(), bytes.size());
  return bytes;
}

template <size_t kRows>
std::vector<float> Flat(const float (&matrix)[kRows][2]) {
  // Pointers are no floats, so the braces choose the constructor for a range: row after row, as a
  // {rows, 2} tensor is laid out.
  return {&matrix[0][0], &matrix[0][0] + 2 * kRows};
}

constexpr float kEmbedding[8][2] = {{0, 0}, {.6f, -.3f}, {0, 0},  {1, 0},
                                    {0, 1}, {-1, 0},     {0, -1}, {1, 1}};
constexpr float kOutputWeights[8][2] = {{0, 0}, {-1, -1}, {-1, -1}, {2, 0},
                                        {0, 2}, {-2, 0},  {0, -2},  {1, 1}};

}  // namespace

TfliteModelMaker::TfliteModelMaker() {
  model_.version = 3;
  // Has to be buffer 0: tensors refer to that one unless AddFilled sets another.
  AddBuffer({});  // for tensors without data
}

uint32_t TfliteModelMaker::AddBuffer(std::vector<uint8_t> bytes) {
  model_.buffers.push_back(std::make_unique<tflite::BufferT>());
  model_.buffers.back()->data = std::move(bytes);
  return model_.buffers.size() - 1;
}

int32_t TfliteModelMaker::AddTensor(Shape shape, tflite::TensorType type) {
  auto tensor = std::make_unique<tflite::TensorT>();
  tensor->shape = std::move(shape);
  tensor->type = type;
  tensor->name = "tensor" + std::to_string(graph_.tensors.size());
  graph_.tensors.push_back(std::move(tensor));
  return graph_.tensors.size() - 1;
}

int32_t TfliteModelMaker::AddVariable(Shape shape) {
  const int32_t tensor = AddTensor(std::move(shape));
  graph_.tensors[tensor]->is_variable = true;
  return tensor;
}

int32_t TfliteModelMaker::AddFilled(Shape shape, tflite::TensorType type,
                                    std::vector<uint8_t> bytes) {
  // `bytes` must be as long as shape and type demand; nothing here compares them.
  const int32_t tensor = AddTensor(std::move(shape), type);
  graph_.tensors[tensor]->buffer = AddBuffer(std::move(bytes));
  return tensor;
}

int32_t TfliteModelMaker::AddConstant(Shape shape, const std::vector<float>& values) {
  return AddFilled(std::move(shape), tflite::TensorType_FLOAT32, Bytes(values));
}

int32_t TfliteModelMaker::AddByteConstant(Shape shape, const std::vector<uint8_t>& values) {
  return AddFilled(std::move(shape), tflite::TensorType_UINT8, values);
}

int32_t TfliteModelMaker::AddIntegerConstant(Shape shape, const std::vector<int32_t>& values) {
  return AddFilled(std::move(shape), tflite::TensorType_INT32, Bytes(values));
}

int32_t TfliteModelMaker::AddStrings(const std::vector<std::string>& strings) {
  const int32_t count = strings.size();
  std::vector<int32_t> head = {count};  // then where each string begins, and the end
  std::string text;
  for (const std::string& string : strings) {
    // Offsets count from the start of the buffer, whose head is count + 2 numbers of four bytes.
    // For "en" and "de" the head is 2, 16, 18, 20, and "ende" follows. With no strings it is 0, 8.
    head.push_back(4 * (count + 2) + text.size());
    text += string;
  }
  head.push_back(4 * (count + 2) + text.size());
  std::vector<uint8_t> bytes = Bytes(head);
  bytes.insert(bytes.end(), text.begin(), text.end());
  return AddFilled({count}, tflite::TensorType_STRING, std::move(bytes));
}

void TfliteModelMaker::SetQuantization(int32_t tensor, float scale, int64_t zero_point) {
  auto quantization = std::make_unique<tflite::QuantizationParametersT>();
  quantization->scale = {scale};
  quantization->zero_point = {zero_point};
  graph_.tensors[tensor]->quantization = std::move(quantization);
}

void TfliteModelMaker::AddOperator(tflite::OperatorCodeT code, tflite::OperatorT op) {
  // Each operator gets a code entry of its own, even if one like it exists. The index is taken
  // before the entry is added.
  op.opcode_index = model_.operator_codes.size();
  model_.operator_codes.push_back(std::make_unique<tflite::OperatorCodeT>(std::move(code)));
  graph_.operators.push_back(std::make_unique<tflite::OperatorT>(std::move(op)));
}

void TfliteModelMaker::AddOp(int32_t code, const Tensors& inputs, const Tensors& outputs,
                             int32_t version, tflite::BuiltinOptionsUnion options) {
  tflite::OperatorCodeT operator_code;
  // Older readers look at the first field, a signed byte, so codes up to 127 fit both.
  operator_code.deprecated_builtin_code = code;
  operator_code.builtin_code = code;
  operator_code.version = version;
  tflite::OperatorT op;
  op.inputs = inputs;
  op.outputs = outputs;
  op.builtin_options = std::move(options);
  AddOperator(std::move(operator_code), std::move(op));
}

void TfliteModelMaker::AddCustomOp(std::string_view name, const Tensors& inputs,
                                   const Tensors& outputs, const std::vector<uint8_t>& options) {
  tflite::OperatorCodeT operator_code;
  operator_code.deprecated_builtin_code = kCustom;
  operator_code.builtin_code = kCustom;
  operator_code.custom_code = std::string(name);
  tflite::OperatorT op;
  op.inputs = inputs;
  op.outputs = outputs;
  op.custom_options = options;
  AddOperator(std::move(operator_code), std::move(op));
}

std::string TfliteModelMaker::Finish(const Tensors& inputs, const Tensors& outputs) {
  graph_.inputs = inputs;
  graph_.outputs = outputs;
  // Moves graph_ away, so nothing can be added to it afterwards.
  model_.subgraphs.push_back(std::make_unique<tflite::SubGraphT>(std::move(graph_)));
  flatbuffers::FlatBufferBuilder builder;
  builder.Finish(tflite::Model::Pack(builder, &model_), tflite::ModelIdentifier());
  // With the length given, zero bytes do not end the string. It is copied before the builder goes.
  return {reinterpret_cast<const char*>(builder.GetBufferPointer()), builder.GetSize()};
}

std::string NextTokenModel() {
  constexpr int32_t kOmitted = -1;
  TfliteModelMaker maker;
  const int32_t token = maker.AddTensor({1}, tflite::TensorType_INT32);
  const int32_t embedding = maker.AddConstant({8, 2}, Flat(kEmbedding));
  const int32_t x = maker.AddTensor({1, 2});
  maker.AddOp(kEmbeddingLookup, {token, embedding}, {x});

  // Gates in the order of the operator's inputs: input, forget, cell, output.
  const int32_t none = maker.AddConstant({2, 2}, {0, 0, 0, 0});
  const int32_t unit = maker.AddConstant({2, 2}, {1, 0, 0, 1});
  const int32_t half = maker.AddConstant({2, 2}, {.5f, 0, 0, .5f});
  const int32_t zeros = maker.AddConstant({2}, {0, 0});
  const int32_t ones = maker.AddConstant({2}, {1, 1});
  // The state stays in the model between runs, so a text is fed one token at a time.
  const int32_t h = maker.AddVariable({1, 2});
  const int32_t c = maker.AddVariable({1, 2});
  const int32_t units = maker.AddTensor({1, 2});
  tflite::BuiltinOptionsUnion lstm;
  lstm.Set(tflite::LSTMOptionsT());
  lstm.AsLSTMOptions()->fused_activation_function = kTanh;
  // The gates have zero weights and hang on their biases alone: 1 gives the logistic of 1, about
  // 0.73, for input and output, and 0 gives 0.5 for forgetting. The cell takes x through `unit`
  // and the last output through `half`. The omitted inputs are peepholes and projection.
  maker.AddOp(kLstm,
              {x,        none,     none, unit,  none,  none, none,     half,     none, kOmitted,
               kOmitted, kOmitted, ones, zeros, zeros, ones, kOmitted, kOmitted, h,    c},
              {units}, 1, std::move(lstm));

  const int32_t weights = maker.AddConstant({8, 2}, Flat(kOutputWeights));
  const int32_t sums = maker.AddTensor({1, 8});
  tflite::BuiltinOptionsUnion dense;
  dense.Set(tflite::FullyConnectedOptionsT());
  maker.AddOp(kFullyConnected, {units, weights, kOmitted}, {sums}, 1, std::move(dense));
  const int32_t scores = maker.AddTensor({1, 8});
  maker.AddOp(kLogSoftmax, {sums}, {scores});
  return maker.Finish({token}, {scores});
}

// Tokens index kEmbedding, so they must be 0 to 7. Without tokens the state stays zero, and each
// score is -log 8, about -2.08.
std::vector<double> NextTokenScores(const std::vector<int32_t>& tokens) {
  const double gate = 1 / (1 + std::exp(-1));
  double h[2] = {}, c[2] = {};
  for (const int32_t token : tokens) {
    for (int u = 0; u < 2; ++u) {
      // Needs h from the step before, so it must precede the next line. The model's weights are
      // diagonal, so the units do not mix and can be done one after the other.
      c[u] = c[u] / 2 + gate * std::tanh(kEmbedding[token][u] + h[u] / 2);
      h[u] = gate * std::tanh(c[u]);
    }
  }
  std::vector<double> scores;
  double sum = 0;
  for (const auto& weights : kOutputWeights) {
    scores.push_back(weights[0] * h[0] + weights[1] * h[1]);
    sum += std::exp(scores.back());
  }
  // Does what the log-softmax does in the model: the exponentials of the scores now add up to 1.
  for (double& score : scores) score -= std::log(sum);
  return scores;
}

// Weights {2, -1} and bias 0.5 turn features {1, 2} into a sum of 0.5 and a probability of about
// 0.62.
std::string LogisticModel(const std::vector<float>& weights, float bias) {
  const int32_t size = weights.size();
  TfliteModelMaker maker;
  const int32_t features = maker.AddTensor({1, size});
  const int32_t sum = maker.AddTensor({1, 1});
  tflite::BuiltinOptionsUnion dense;
  dense.Set(tflite::FullyConnectedOptionsT());
  maker.AddOp(kFullyConnected,
              {features, maker.AddConstant({1, size}, weights), maker.AddConstant({1}, {bias})},
              {sum}, 1, std::move(dense));
  const int32_t probability = maker.AddTensor({1, 1});
  maker.AddOp(kLogistic, {sum}, {probability});
  return maker.Finish({features}, {probability});
}

std::string AsStoredModel(std::string model) {
  // Exclusive or with the same byte undoes itself, so a second call gives the first bytes back.
  for (char& byte : model) byte ^= tiv::kStoredModelByte;
  return model;
}

}  // namespace fixtures
