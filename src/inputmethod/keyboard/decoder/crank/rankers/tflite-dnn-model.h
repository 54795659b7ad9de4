#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_TFLITE_DNN_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_TFLITE_DNN_MODEL_H_

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "base/mutex.h"
#include "speech/tiv/tflite/tflite_model.h"

namespace keyboard::decoder::crank {

// A small feed-forward network. Any thread may use it.
class TFLiteDnnModel {
 public:
  struct Shape {
    int32_t dims = 2;  // of the input and of the output; only the first row is used
    int32_t input = 2;
    int32_t output = 1;
  };

  TFLiteDnnModel(const std::string& path, const Shape& shape);

  // False when the file holds no network of this shape.
  bool is_ready() const { return interpreter_ != nullptr; }
  const Shape& shape() const { return shape_; }

  // Empty after an ERROR line when the features don't fit.
  std::vector<float> RunInference(const std::vector<float>& features);

 private:
  std::unique_ptr<tiv::TfliteInterpreter> BuildInterpreter() const;

  const Shape shape_;
  const std::unique_ptr<tiv::TfliteModel> model_;
  Mutex mutex_;
  const std::unique_ptr<tiv::TfliteInterpreter> interpreter_ ABSL_PT_GUARDED_BY(mutex_);
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_RANKERS_TFLITE_DNN_MODEL_H_
