#ifndef LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_TENSORS_H_
#define LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_TENSORS_H_

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

#include "tensorflow/lite/c/common.h"

namespace ravelin::predictondevice {

// False when a model leaves out a tensor of the operator, as the library allows.
bool HasAllTensors(const TfLiteNode* node);

inline const TfLiteTensor* InputTensor(const TfLiteContext* context, const TfLiteNode* node,
                                       int index) {
  return &context->tensors[node->inputs->data[index]];
}
inline TfLiteTensor* OutputTensor(const TfLiteContext* context, const TfLiteNode* node) {
  return &context->tensors[node->outputs->data[0]];
}

// 8-bit tensors hold real numbers: scale * (byte - zero point).
inline float Dequantize(const TfLiteTensor& tensor, int64_t index) {
  const int64_t steps = int64_t{tensor.data.uint8[index]} - tensor.params.zero_point;
  return tensor.params.scale * static_cast<float>(steps);
}
// The byte for a number; the nearest one when there is none, 0 when it is NaN.
uint8_t Quantize(const TfLiteTensor& tensor, float value);

// Makes the tensor hold one string.
void WriteString(std::string_view text, TfLiteTensor* tensor);
// Nothing when the tensor is damaged. The strings live as long as its data.
std::optional<std::vector<std::string_view>> ReadStrings(const TfLiteTensor& tensor);

}  // namespace ravelin::predictondevice

#endif  // LEARNING_RAVELIN_POD_DEEP_POD_TFLITE_HANDLERS_TENSORS_H_
