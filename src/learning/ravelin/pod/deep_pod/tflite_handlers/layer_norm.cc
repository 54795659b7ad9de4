/*
 * Normalizes a byte tensor along its last dimension. Prepare insists on a gain and an offset of
 * one byte each and gives the output the shape of the input. Invoke then goes over each row twice,
 * first for its mean and variance, then to write the result. Nothing is kept between runs, so the
 * registration has no Init or Free.
 */
#include <algorithm>
#include <cmath>
#include <cstdint>
#include <vector>

#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"

namespace ravelin::predictondevice {
namespace {

TfLiteStatus Prepare(TfLiteContext* context, TfLiteNode* node) {
  TF_LITE_ENSURE_EQ(context, node->inputs->size, 3);
  if (node->outputs->size != 1) return kTfLiteError;
  TF_LITE_ENSURE(context, HasAllTensors(node));
  const TfLiteTensor* const input = InputTensor(context, node, 0);
  const TfLiteTensor* const scale = InputTensor(context, node, 1);
  const TfLiteTensor* const offset = InputTensor(context, node, 2);
  TfLiteTensor* const output = OutputTensor(context, node);
  TF_LITE_ENSURE_EQ(context, input->type, kTfLiteUInt8);
  // A scalar has no first dimension to compare.
  if (offset->dims->size > 0) TF_LITE_ENSURE_EQ(context, offset->dims->data[0], 1);
  TF_LITE_ENSURE_EQ(context, offset->dims->size, 1);
  TF_LITE_ENSURE_EQ(context, offset->type, kTfLiteUInt8);
  if (scale->dims->size > 0) TF_LITE_ENSURE_EQ(context, scale->dims->data[0], 1);
  TF_LITE_ENSURE_EQ(context, scale->dims->size, 1);
  TF_LITE_ENSURE_EQ(context, scale->type, kTfLiteUInt8);
  TF_LITE_ENSURE_EQ(context, output->type, kTfLiteUInt8);
  // A copy, because ResizeTensor takes ownership of the array while the input still owns its own.
  return context->ResizeTensor(context, output, TfLiteIntArrayCopy(input->dims));
}

TfLiteStatus Invoke(TfLiteContext* context, TfLiteNode* node) {
  const TfLiteTensor& input = *InputTensor(context, node, 0);
  const float gain = Dequantize(*InputTensor(context, node, 1), 0);
  const float offset = Dequantize(*InputTensor(context, node, 2), 0);
  TfLiteTensor& output = *OutputTensor(context, node);
  const int dimensions = input.dims->size;
  // An input of [1, 40, 16] makes 40 rows of 16 values; a scalar is one row of one value.
  const int64_t length = dimensions == 0 ? 1 : input.dims->data[dimensions - 1];
  int64_t rows = 1;
  for (int i = 0; i + 1 < dimensions; ++i) rows *= input.dims->data[i];

  std::vector<float> values(length);
  for (int64_t row = 0; row < rows; ++row) {
    float sum = 0;
    float sum_of_squares = 0;
    for (int64_t i = 0; i < length; ++i) {
      values[i] = Dequantize(input, row * length + i);
      sum += values[i];
      sum_of_squares += values[i] * values[i];
    }
    const float mean = sum / static_cast<float>(length);
    // Rounding takes the variance of equal values below 0.
    const float variance =
        std::max(sum_of_squares / static_cast<float>(length) - mean * mean, 0.0f);
    // The small term keeps the divisor above 0. For a row of equal values the inverse is about
    // 1000, but the shift takes the mean away again and only the offset is left.
    const float inverse_deviation = static_cast<float>(1 / std::sqrt(variance + 1e-6));
    const float factor = gain * inverse_deviation;
    // This is gain * (value - mean) * inverse_deviation + offset, rearranged so that each value
    // needs one product and one sum.
    const float shift = offset - gain * (mean * inverse_deviation);
    for (int64_t i = 0; i < length; ++i) {
      output.data.uint8[row * length + i] = Quantize(output, shift + factor * values[i]);
    }
  }
  return kTfLiteOk;
}

}  // namespace

tiv::TfliteCustomOp LayerNorm() {
  static const TfLiteRegistration registration = {nullptr, nullptr, Prepare, Invoke};
  return {"LAYER_NORM", &registration};
}

}  // namespace ravelin::predictondevice
