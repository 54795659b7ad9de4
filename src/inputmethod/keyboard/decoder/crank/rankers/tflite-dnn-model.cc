/*
 * Loads a small TensorFlow Lite network and runs it on one row of features at a time. The
 * constructor reads the file and keeps an interpreter only if the tensors have the expected shape
 * and type; otherwise the object stays unready for good. RunInference() then copies features in,
 * computes and copies the outputs out, all under one lock, because the calls share the
 * interpreter's tensors.
 */
#include "inputmethod/keyboard/decoder/crank/rankers/tflite-dnn-model.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"

namespace keyboard::decoder::crank {
namespace {

// Built on first use and never deleted, so the reference stays good even while the process exits.
const tiv::TfliteOps& Ops() {
  static const auto* const ops = new tiv::TfliteOps{{
      {/*ADD*/ 0},
      {/*FULLY_CONNECTED*/ 9, 1, 3},
      {/*LOG*/ 73},
      {/*LOGISTIC*/ 14},
      {/*TANH*/ 28},
  }};
  return *ops;
}

bool Expect(const char* what, int32_t expected, int32_t found) {
  if (found == expected) return true;
  LOG(ERROR) << "BuildInterpreter(): expected " << what << " = " << expected << ", found " << found;
  return false;
}

// Rows of no or of less than `size` values are those of a network with other dimensions.
bool HoldsFloats(const TfLiteTensor* tensor, const char* what, int32_t size) {
  // More values than `size` are fine: a tensor with several rows passes, and the first row is
  // used.
  if (TfLiteTensorType(tensor) == kTfLiteFloat32 &&
      TfLiteTensorByteSize(tensor) / sizeof(float) >= static_cast<size_t>(size)) {
    return true;
  }
  LOG(ERROR) << "BuildInterpreter(): expected " << what << " tensor type of float.";
  return false;
}

}  // namespace

// Members are initialized in the order of their declaration, and BuildInterpreter() reads `shape_`
// and `model_`. Both must therefore stay declared before `interpreter_`, which also makes the
// interpreter go before its model.
TFLiteDnnModel::TFLiteDnnModel(const std::string& path, const Shape& shape)
    : shape_(shape),
      model_(tiv::TfliteModel::FromFile(path)),
      interpreter_(model_ == nullptr ? nullptr : BuildInterpreter()) {
  if (model_ == nullptr) LOG(ERROR) << "TFLiteDnnModel(): failed to initialize model " << path;
}

std::unique_ptr<tiv::TfliteInterpreter> TFLiteDnnModel::BuildInterpreter() const {
  auto interpreter = tiv::TfliteInterpreter::Create(model_.get(), Ops());
  // The tensors need their memory before their sizes can be checked below.
  if (interpreter == nullptr || !interpreter->AllocateTensors() || interpreter->NumInputs() < 1 ||
      interpreter->NumOutputs() < 1) {
    LOG(ERROR) << "BuildInterpreter(): could not load TFLiteInterpreter";
    return nullptr;
  }
  const TfLiteTensor* const input = interpreter->Input(0);
  const TfLiteTensor* const output = interpreter->Output(0);
  const int32_t dims = std::max(shape_.dims, 2);  // the second one is looked at
  // The number of dimensions is checked before dimension 1 is read, and the first mismatch ends
  // the chain.
  const bool fits = Expect("input tensor dim", dims, TfLiteTensorNumDims(input)) &&
                    Expect("input tensor size", shape_.input, TfLiteTensorDim(input, 1)) &&
                    HoldsFloats(input, "input", shape_.input) &&
                    Expect("output tensor dim", dims, TfLiteTensorNumDims(output)) &&
                    Expect("output tensor size", shape_.output, TfLiteTensorDim(output, 1)) &&
                    HoldsFloats(output, "output", shape_.output);
  return fits ? std::move(interpreter) : nullptr;
}

std::vector<float> TFLiteDnnModel::RunInference(const std::vector<float>& features) {
  if (!is_ready()) {
    LOG(ERROR) << "RunInferenceNotThreadSafe(): model is not ready.";
    return {};
  }
  // Fewer features would leave values of an earlier call in the tensor, more would be written past
  // the row.
  if (features.empty() || features.size() != static_cast<size_t>(shape_.input)) {
    LOG(ERROR) << "RunInferenceNotThreadSafe(): improper input shape. Expected" << shape_.input
               << ", received " << features.size();
    return {};
  }
  MutexLock lock(&mutex_);
  std::copy(features.begin(), features.end(),
            static_cast<float*>(TfLiteTensorData(interpreter_->Input(0))));
  if (!interpreter_->Invoke()) {
    LOG(ERROR) << "RunInferenceNotThreadSafe(): tflite inference failed.";
    return {};
  }
  const auto* const values = static_cast<const float*>(TfLiteTensorData(interpreter_->Output(0)));
  // The vector is filled before the lock is released, so the next call can't overwrite these
  // values.
  return {values, values + shape_.output};
}

}  // namespace keyboard::decoder::crank
