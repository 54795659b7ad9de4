#ifndef LEARNING_RAVELIN_POD_LANG_ID_API_H_
#define LEARNING_RAVELIN_POD_LANG_ID_API_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "speech/tiv/tflite/tflite_model.h"

namespace ravelin::predictondevice::lang_id {

struct LangIdPrediction {
  float probability;
  std::string language;  // a language code, as the model spells it
};

// Tells languages apart with a TensorFlow Lite model, word by word.
//
// Immutable: any thread may ask.
class LangIdApi {
 public:
  // Never null: without a good model file, every prediction is empty.
  static std::unique_ptr<LangIdApi> Create(const std::string& path);
  // `model` may be null.
  explicit LangIdApi(std::unique_ptr<tiv::TfliteModel> model);

  // All languages that the model knows, in its own order; empty when it cannot run.
  std::vector<LangIdPrediction> Predict(std::string_view text) const;

 private:
  const std::unique_ptr<const tiv::TfliteModel> model_;
};

}  // namespace ravelin::predictondevice::lang_id

#endif  // LEARNING_RAVELIN_POD_LANG_ID_API_H_
