/*
 * Scores a text against the languages of a model. Create loads the model once; each Predict then
 * builds its own interpreter, writes the text into the only input, runs it, and pairs the bytes of
 * output 0 with the strings of output 2. Every mismatch on the way ends in an empty list, so
 * callers see no difference between the kinds of failure except in the log.
 */
#include "learning/ravelin/pod/lang-id-api.h"

#include <utility>

#include "base/logging.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/operators.h"
#include "learning/ravelin/pod/deep_pod/tflite_handlers/tensors.h"

namespace ravelin::predictondevice::lang_id {
namespace {

// Built on the first call and never destroyed, so interpreters on any thread can share it, even
// while the program exits.
const tiv::TfliteOps& LangIdOps() {
  static const auto* const ops =
      new tiv::TfliteOps{{
                             {2},   // CONCATENATION
                             {3},   // CONV_2D
                             {9},   // FULLY_CONNECTED
                             {14},  // LOGISTIC
                             {18},  // MUL
                             {22},  // RESHAPE
                             {25},  // SOFTMAX
                             {74},  // SUM
                             {34},  // PAD
                             {39},  // TRANSPOSE
                             {61},  // GREATER
                         },
                         {SequenceStringProjection(), ExpectedValue(), LayerNorm()}};
  return *ops;
}

std::vector<LangIdPrediction> Fail(const char* reason) {
  LOG(ERROR) << reason;
  return {};
}

}  // namespace

std::unique_ptr<LangIdApi> LangIdApi::Create(const std::string& path) {
  auto model = tiv::TfliteModel::FromFile(path);
  // Only logged: the object is still made around the null model, and Predict checks for it.
  if (model == nullptr) LOG(ERROR) << "Failed to load the model at " << path;
  return std::make_unique<LangIdApi>(std::move(model));
}

LangIdApi::LangIdApi(std::unique_ptr<tiv::TfliteModel> model) : model_(std::move(model)) {}

std::vector<LangIdPrediction> LangIdApi::Predict(std::string_view text) const {
  if (model_ == nullptr) return {};
  // A new one for each text: interpreters are not for several threads.
  const auto interpreter = tiv::TfliteInterpreter::Create(model_.get(), LangIdOps());
  if (interpreter == nullptr) return Fail("Unable to build interpreter.");
  const auto has_type = [](const TfLiteTensor* tensor, TfLiteType type) {
    return tensor != nullptr && tensor->type == type;  // null in a damaged model
  };
  // The type must be right before the write, because WriteString keeps whatever type the tensor
  // has.
  if (interpreter->NumInputs() != 1 || !has_type(interpreter->Input(0), kTfLiteString)) {
    return Fail("Model does not accept the right number of inputs.");
  }
  WriteString(text, interpreter->Input(0));
  // The text goes in first, since WriteString also replaces the shape of the input, and memory is
  // planned from shapes.
  if (!interpreter->AllocateTensors() || !interpreter->Invoke()) return {};

  if (interpreter->NumOutputs() != 3) {
    return Fail("Model does not produce the right number of outputs.");
  }
  // Output 1 may be of any type, as it is not read.
  if (!has_type(interpreter->Output(0), kTfLiteUInt8) ||
      !has_type(interpreter->Output(2), kTfLiteString)) {
    return Fail("Tensor output types are not as expected.");
  }
  const TfLiteTensor& scores = *interpreter->Output(0);
  const TfLiteTensor& labels = *interpreter->Output(2);
  const auto languages = ReadStrings(labels);
  // Scores that no operator computes have no memory.
  if (!languages || languages->size() != scores.bytes || scores.data.raw == nullptr) {
    return Fail("Tensor output sizes mismatch.");
  }
  std::vector<LangIdPrediction> predictions;
  for (size_t i = 0; i < languages->size(); ++i) {
    // The label is copied because its view points into the interpreter, which is gone after the
    // return.
    predictions.push_back({Dequantize(scores, i), std::string((*languages)[i])});
  }
  return predictions;
}

}  // namespace ravelin::predictondevice::lang_id
