/*
 * Moves numbers and strings between C++ values and the raw memory of TensorFlow Lite tensors.
 * Numbers become bytes by the tensor's scale and zero point; strings use the layout below.
 * WriteString gives a tensor a new buffer, while ReadStrings checks a buffer and hands out views
 * into it without copying.
 */
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>

// A string tensor, in whole numbers of 32 bits:
//
//   count | where each string begins, from the start of the tensor | where the last one ends | text

namespace ravelin::predictondevice {

// An optional tensor that is left out has index -1, which InputTensor and OutputTensor would use
// as a subscript.
bool HasAllTensors(const TfLiteNode* node) {
  const auto is_there = [](int tensor) { return tensor >= 0; };
  const auto are_there = [&is_there](const TfLiteIntArray* tensors) {
    return std::all_of(tensors->data, tensors->data + tensors->size, is_there);
  };
  return are_there(node->inputs) && are_there(node->outputs);
}

uint8_t Quantize(const TfLiteTensor& tensor, float value) {
  // With scale 1/128 and zero point 64, the value 0.5 makes 64 steps and so byte 128.
  const float steps = std::floor(0.5f + 1 / tensor.params.scale * value);
  const float byte = steps + static_cast<float>(tensor.params.zero_point);
  // Negated so that NaN, which fails the comparison, ends here too instead of reaching the cast.
  if (!(byte > 0)) return 0;
  return byte < 255 ? static_cast<uint8_t>(byte) : 255;
}

void WriteString(std::string_view text, TfLiteTensor* tensor) {
  constexpr int32_t kBegin = 3 * sizeof(int32_t);
  // For "hi" this is 1, 12, 14, and the whole buffer has 14 bytes.
  const int32_t head[] = {1, kBegin, kBegin + static_cast<int32_t>(text.size())};
  char* const buffer =
      static_cast<char*>(std::malloc(kBegin + text.size()));  // the tensor frees it
  std::memcpy(buffer, head, kBegin);
  text.copy(buffer + kBegin, text.size());
  TfLiteIntArray* const shape = TfLiteIntArrayCreate(1);
  shape->data[0] = 1;
  // The tensor lets go of its old buffer and shape and owns the new ones from here on.
  TfLiteTensorReset(tensor->type, tensor->name, shape, tensor->params, buffer, kBegin + text.size(),
                    kTfLiteDynamic, tensor->allocation, tensor->is_variable, tensor);
}

std::optional<std::vector<std::string_view>> ReadStrings(const TfLiteTensor& tensor) {
  const std::string_view bytes(tensor.data.raw_const, tensor.bytes);
  const auto number = [&bytes](size_t index) {
    uint32_t value;
    std::memcpy(&value, bytes.data() + index * sizeof value, sizeof value);
    return value;
  };
  std::vector<std::string_view> strings;
  if (bytes.empty()) return strings;
  if (bytes.data() == nullptr || bytes.size() < sizeof(uint32_t)) return std::nullopt;
  const size_t count = number(0);
  // The head has count + 2 numbers, so two strings need at least 16 bytes.
  if (count + 2 > bytes.size() / sizeof(uint32_t)) return std::nullopt;
  for (size_t i = 1; i <= count; ++i) {
    const size_t begin = number(i);
    const size_t end = number(i + 1);
    // With begin past end, the length below would wrap around to a huge number.
    if (begin > end || end > bytes.size()) return std::nullopt;
    strings.push_back(bytes.substr(begin, end - begin));
  }
  return strings;
}

}  // namespace ravelin::predictondevice
