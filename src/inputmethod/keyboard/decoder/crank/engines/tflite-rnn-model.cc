/*
 * Runs a recurrent network over a token sequence and keeps its state after each prefix in an LRU
 * cache. The constructor loads the file and checks the tensors once, so that Step can write and
 * read them without further checks. RunInference restores the longest remembered prefix, steps
 * through the remaining tokens and stores each new state with its predictions. The interpreter
 * holds a single current state, which each call resets or overwrites.
 */
#include "inputmethod/keyboard/decoder/crank/engines/tflite-rnn-model.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "speech/tiv/tflite/tflite_inference_engine.h"

namespace keyboard::decoder::crank {
namespace {

// The interpreter gets only these operators, so a network that uses another one doesn't become
// ready. The object is created once and never destroyed, so it stays valid during program exit.
const tiv::TfliteOps& Ops() {
  static const auto* const ops = new tiv::TfliteOps{{
      {/*FULLY_CONNECTED*/ 9, 1, 3},
      {/*LOG_SOFTMAX*/ 50, 1, 1},
      {/*EMBEDDING_LOOKUP*/ 7, 1, 2},
      {/*LSTM*/ 16, 1, 3},
  }};
  return *ops;
}

}  // namespace

TFLiteRnnModel::TFLiteRnnModel(const std::string& path, int32_t cache_size, EngineType type,
                               ScoreModifier score_modifier)
    : engine_(EngineTypeName(type)),
      score_modifier_(std::move(score_modifier)),
      cache_(cache_size),
      model_(tiv::LoadTfliteModel(path)) {
  if (model_ == nullptr) {
    VLOG(2) << "TFLiteRnnModel() " << engine_ << ": could not initialize model: " << path
            << ", initialization failed";
    return;
  }
  ready_ = BuildInterpreter();
}

// Members are destroyed in reverse order of declaration, which would take the interpreter before
// the cache. Clearing here frees the saved states while the interpreter still exists.
TFLiteRnnModel::~TFLiteRnnModel() { cache_.Clear(); }

bool TFLiteRnnModel::BuildInterpreter() {
  const auto fail = [this](const char* reason) {
    VLOG(2) << "BuildInterpreter() " << engine_ << reason;
    return false;
  };
  interpreter_ = tiv::TfliteInterpreter::Create(model_.get(), Ops());
  if (interpreter_ == nullptr || !interpreter_->AllocateTensors() ||
      interpreter_->NumInputs() < 1 || interpreter_->NumOutputs() < 1) {
    return fail(": could not load TFLiteInterpreter");
  }
  // Step writes one int32 to this input and reads the output as floats, so any other shape or type
  // would make it misread memory.
  const TfLiteTensor* const input = interpreter_->Input(0);
  const TfLiteTensor* const output = interpreter_->Output(0);
  if (TfLiteTensorNumDims(input) != 1) return fail(": expected input tensor dim size of 1.");
  if (TfLiteTensorNumDims(output) != 2) return fail(": expected output tensor dim size of 2.");
  if (TfLiteTensorDim(input, 0) != 1) return fail(": expected input tensor size of 1.");
  if (TfLiteTensorType(input) != kTfLiteInt32) {
    return fail(": expected input tensor type of int.");
  }
  if (TfLiteTensorType(output) != kTfLiteFloat32) {
    return fail(": expected output tensor type of float.");
  }
  return true;
}

void TFLiteRnnModel::ClearState() {
  if (!interpreter_->ResetState()) {
    VLOG(2) << "ClearState() " << engine_ << ": clearing model state failed.";
  }
}

std::vector<TokenPrediction> TFLiteRnnModel::RunInference(const std::vector<int32_t>& context) {
  // The longest beginning of the context that is remembered.
  std::vector<int32_t> read = context;
  // If {5} and {5, 7} are remembered and the context is {5, 7, 2}, the lookup misses once, finds
  // {5, 7} and leaves one step to do. A context that is remembered whole needs none.
  const Memory* memory = nullptr;
  while (!read.empty() && (memory = cache_.Lookup(read)) == nullptr) read.pop_back();

  std::vector<TokenPrediction> predictions;
  if (memory == nullptr) {
    ClearState();
  } else {
    interpreter_->RestoreState(memory->state);
    predictions = memory->predictions;
    // Lookup pins the entry, so it must be released once, under the same key, and only after the
    // copies are made, because it may be evicted from then on.
    cache_.Release(read, memory);
  }
  while (read.size() < context.size()) {
    const int32_t token = context[read.size()];
    read.push_back(token);
    if (!Step(token, &predictions)) {  // goes on as if the token were not there
      // Step leaves the old predictions in place when it fails, and they belong to the text before
      // this token. Nothing is stored for the refused token, but it stays in the keys of the
      // longer texts.
      predictions.clear();
      continue;
    }
    auto step = std::make_unique<Memory>(Memory{interpreter_->SaveState(), predictions});
    // Each entry costs 1, so the cache size counts texts. The loop continues from the
    // interpreter's own state, so it doesn't matter if the entry is evicted at once.
    cache_.Release(read, cache_.InsertPinned(read, std::move(step), 1));
  }
  return predictions;
}

bool TFLiteRnnModel::Step(int32_t token, std::vector<TokenPrediction>* predictions) {
  *static_cast<int32_t*>(TfLiteTensorData(interpreter_->Input(0))) = token;
  if (!interpreter_->Invoke()) {
    VLOG(2) << "RunInferenceNotThreadSafe(), " << engine_
            << ": tflite inference failed. Returning no results and model state is unchanged.";
    return false;
  }
  // The number of scores comes from the size in bytes: 32 bytes are 8 floats, for tokens 0 to 7.
  // They are copied because the next step overwrites the tensor.
  const TfLiteTensor* const output = interpreter_->Output(0);
  const auto* const scores = static_cast<const float*>(TfLiteTensorData(output));
  *predictions = score_modifier_({scores, scores + TfLiteTensorByteSize(output) / sizeof(float)});
  return true;
}

}  // namespace keyboard::decoder::crank
