/*
 * Reduces rows to one row of means, working on the quantized bytes of the logits instead of their
 * real values. Prepare checks the inputs and sizes the output, and Invoke relies on those checks.
 * The table of weights belongs to the node: Init makes it, the first Invoke fills it from the
 * scale of the logits, later runs reuse it and Free deletes it. That scale must therefore stay the
 * same for the life of the node.
 */
#include <algorithm>
#include <array>
#include <cmath>
#include <cstdint>

#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"

namespace ravelin::predictondevice {
namespace {

// The weight of a logit by its distance in bytes from the highest one.
struct Weights {
  bool are_known = false;
  std::array<float, 256> by_distance;
};

void* Init(TfLiteContext*, const char*, size_t) { return new Weights; }
void Free(TfLiteContext*, void* data) { delete static_cast<Weights*>(data); }

TfLiteStatus Prepare(TfLiteContext* context, TfLiteNode* node) {
  TF_LITE_ENSURE_EQ(context, node->inputs->size, 2);
  TF_LITE_ENSURE_EQ(context, node->outputs->size, 1);
  TF_LITE_ENSURE(context, HasAllTensors(node));
  const TfLiteTensor* const attention_logits = InputTensor(context, node, 0);
  const TfLiteTensor* const values = InputTensor(context, node, 1);
  TfLiteTensor* const output = OutputTensor(context, node);
  TF_LITE_ENSURE_EQ(context, attention_logits->type, kTfLiteUInt8);
  TF_LITE_ENSURE_EQ(context, values->type, kTfLiteUInt8);
  // The ranks are checked before any dimension is read, since a scalar has no data[0].
  TF_LITE_ENSURE_EQ(context, attention_logits->dims->size, 3);
  TF_LITE_ENSURE_EQ(context, attention_logits->dims->size, values->dims->size);
  TF_LITE_ENSURE_EQ(context, attention_logits->dims->data[0], 1);
  for (int i = 0; i < 3; ++i) {
    TF_LITE_ENSURE_EQ(context, attention_logits->dims->data[i], values->dims->data[i]);
  }
  TF_LITE_ENSURE_EQ(context, output->type, kTfLiteUInt8);
  // ResizeTensor takes over this array, so it is not freed here. The rows drop out: [1, 30, 5]
  // becomes [1, 5].
  TfLiteIntArray* const shape = TfLiteIntArrayCreate(2);
  shape->data[0] = values->dims->data[0];
  shape->data[1] = values->dims->data[2];
  return context->ResizeTensor(context, output, shape);
}

TfLiteStatus Invoke(TfLiteContext* context, TfLiteNode* node) {
  const TfLiteTensor& logits = *InputTensor(context, node, 0);
  const TfLiteTensor& values = *InputTensor(context, node, 1);
  TfLiteTensor& output = *OutputTensor(context, node);
  Weights& weights = *static_cast<Weights*>(node->user_data);
  if (!weights.are_known) {
    // The zero point shifts all logits alike and cancels in the mean, so the distance is enough.
    // At scale 0.05, a logit 20 steps below the highest weighs exp(-1), about 0.368.
    for (int k = 0; k < 256; ++k) weights.by_distance[k] = std::exp(logits.params.scale * -k);
    weights.are_known = true;
  }
  const int64_t rows = logits.dims->data[1];
  const int64_t columns = logits.dims->data[2];
  for (int64_t column = 0; column < columns; ++column) {
    int highest = 0;
    for (int64_t row = 0; row < rows; ++row) {
      highest = std::max<int>(highest, logits.data.uint8[row * columns + column]);
    }
    float sum = 0;
    float sum_of_weights = 0;
    for (int64_t i = column; i < rows * columns; i += columns) {
      // The highest logit weighs exp(0) = 1, so the sum of weights is at least 1 in a column that
      // has rows.
      const float weight = weights.by_distance[highest - logits.data.uint8[i]];
      sum_of_weights += weight;
      sum += weight * Dequantize(values, i);
    }
    // A text without tokens has no mean.
    output.data.uint8[column] = Quantize(output, rows == 0 ? 0 : sum / sum_of_weights);
  }
  return kTfLiteOk;
}

}  // namespace

tiv::TfliteCustomOp ExpectedValue() {
  static const TfLiteRegistration registration = {Init, Free, Prepare, Invoke};
  return {"EXPECTED_VALUE", &registration};
}

}  // namespace ravelin::predictondevice
