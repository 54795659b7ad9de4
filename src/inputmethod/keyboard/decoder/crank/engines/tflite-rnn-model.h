#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_RNN_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_RNN_MODEL_H_

#include <cstdint>
#include <functional>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/crank.pb.h"
#include "speech/tiv/tflite/tflite_model.h"
#include "util/cache/simple-lru-cache.h"

namespace keyboard::decoder::crank {

// A token that may come next.
struct TokenPrediction {
  float score;  // a natural logarithm
  int32_t token;
};

// A recurrent network that reads a text token by token and says what comes next.
//
// The host asks after every key press, and the text has hardly changed. So the state of the network
// is kept after each text that it has read: one more word is one step.
//
// Not thread-safe.
class TFLiteRnnModel {
 public:
  // Makes predictions of the network's output, a log probability for each token.
  using ScoreModifier =
      std::function<std::vector<TokenPrediction>(const std::vector<float>& scores)>;

  // `type` is the engine that uses the model, for the log.
  TFLiteRnnModel(const std::string& path, int32_t cache_size, EngineType type,
                 ScoreModifier score_modifier);
  ~TFLiteRnnModel();

  // False when the file holds no such network; the model must not run then.
  bool is_ready() const { return ready_; }

  // Passes over tokens that the network refuses; empty after one.
  std::vector<TokenPrediction> RunInference(const std::vector<int32_t>& context);

 private:
  struct Memory {
    tiv::TfliteInterpreter::State state;
    std::vector<TokenPrediction> predictions;
  };

  bool BuildInterpreter();
  void ClearState();
  // Reads one more token; false when the network refuses it.
  bool Step(int32_t token, std::vector<TokenPrediction>* predictions);

  const std::string engine_;
  const ScoreModifier score_modifier_;
  util::cache::SimpleLRUCache<std::vector<int32_t>, Memory> cache_;  // by what was read
  std::unique_ptr<tiv::TfliteModel> model_;
  std::unique_ptr<tiv::TfliteInterpreter> interpreter_;
  bool ready_ = false;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_RNN_MODEL_H_
