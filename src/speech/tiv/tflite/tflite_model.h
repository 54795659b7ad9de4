#ifndef SPEECH_TIV_TFLITE_TFLITE_MODEL_H_
#define SPEECH_TIV_TFLITE_TFLITE_MODEL_H_

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "tensorflow/lite/c/c_api.h"
#include "tensorflow/lite/c/common.h"

namespace tiv {

// An operator of the library that a model may use, by its code in the model format.
struct TfliteBuiltinOp {
  int32_t code;
  int32_t min_version = 1;
  int32_t max_version = 1;
};

// An operator of our own, which models call by its name. Version 1.
struct TfliteCustomOp {
  const char* name;
  const TfLiteRegistration* registration;
};

// What a model may compute with. One that needs anything else gets no interpreter.
struct TfliteOps {
  std::vector<TfliteBuiltinOp> builtins;
  std::vector<TfliteCustomOp> customs;
};

// A TensorFlow Lite model and the bytes it stands on. Immutable: any thread may make interpreters.
class TfliteModel {
 public:
  // Null when the bytes are no model.
  static std::unique_ptr<TfliteModel> FromBytes(std::string bytes);
  // Reads the file as it is. Null when it can't be read or holds no model.
  static std::unique_ptr<TfliteModel> FromFile(const std::string& path);

  TfliteModel(const TfliteModel&) = delete;
  TfliteModel& operator=(const TfliteModel&) = delete;

  const TfLiteModel* get() const { return model_.get(); }

 private:
  struct Deleter {
    void operator()(TfLiteModel* model) const { TfLiteModelDelete(model); }
  };

  explicit TfliteModel(std::string bytes);

  std::string bytes_;
  std::unique_ptr<TfLiteModel, Deleter> model_;
};

// Runs a model on the calling thread. What the library complains about goes to the log.
//
// Not thread-safe.
class TfliteInterpreter {
 public:
  // Null when the model has an operator that is not among `ops`. `model` must outlive the
  // interpreter. Tensors have no memory before `AllocateTensors`, which must succeed before the
  // first `Invoke`.
  static std::unique_ptr<TfliteInterpreter> Create(const TfliteModel* model, const TfliteOps& ops);

  bool AllocateTensors();
  bool Invoke();

  int32_t NumInputs() const { return TfLiteInterpreterGetInputTensorCount(interpreter_.get()); }
  int32_t NumOutputs() const { return TfLiteInterpreterGetOutputTensorCount(interpreter_.get()); }
  TfLiteTensor* Input(int32_t index) const {
    return TfLiteInterpreterGetInputTensor(interpreter_.get(), index);
  }
  const TfLiteTensor* Output(int32_t index) const {
    return TfLiteInterpreterGetOutputTensor(interpreter_.get(), index);
  }

  // The state of a recurrent network: the bytes of its variable tensors, in the model's order.
  using State = std::vector<std::string>;
  State SaveState() const;
  // `state` must come from an interpreter of the same model.
  void RestoreState(const State& state);
  // All zero, as at the start. False when the library refuses.
  bool ResetState();

 private:
  // The library's C interface tells neither a model's operators nor its variable tensors. It shows
  // both to delegates, which are there to take over operators; this one only looks.
  struct Observer;
  struct InterpreterDeleter {
    void operator()(TfLiteInterpreter* i) const { TfLiteInterpreterDelete(i); }
  };

  TfliteInterpreter();

  std::unique_ptr<Observer> observer_;
  std::unique_ptr<TfLiteInterpreter, InterpreterDeleter> interpreter_;

 public:
  ~TfliteInterpreter();
};

}  // namespace tiv

#endif  // SPEECH_TIV_TFLITE_TFLITE_MODEL_H_
