#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TOKEN_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TOKEN_ENGINE_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/engines/engine.h"
#include "inputmethod/keyboard/decoder/crank/engines/tflite-rnn-model.h"

namespace keyboard::decoder::crank {

// What the engines share that suggest with a recurrent network what follows the words of a
// sentence.
class TokenEngine : public Engine {
 public:
  bool IsReady() const override { return model_ != nullptr && model_->is_ready(); }

 protected:
  // All candidates are made like `prototype`.
  TokenEngine(EngineType type, DecodedCandidate prototype);

  // What follows `tokens`, which stand for `preceding_text`, into `response`.
  void Predict(const std::vector<int32_t>& tokens, const std::string& preceding_text,
               bad_word::BadWordServiceInterface* bad_words,
               EngineOperationResponse* response) const;

  // Adds the score of whatever the network has no token for.
  void AddUnknown(const std::vector<float>& scores,
                  std::vector<TokenPrediction>* predictions) const;

  std::unique_ptr<TFLiteRnnModel> model_;
  std::unique_ptr<::fst::SymbolTable> outputs_;  // what the network's outputs stand for
  int64_t unknown_output_ = -1;
  bool filter_candidates_ = true;  // suggest no bad words

 private:
  const DecodedCandidate prototype_;
};

// The words of the last sentence, without those that are only white space.
std::vector<std::string> GetLastWords(const PredictionContext& context);

// The number of a word as it is written, else of its lower-case form, else -1.
int64_t FindWord(const ::fst::SymbolTable& symbols, const std::string& word);

// The best `count`, best first. What is no number comes last.
std::vector<TokenPrediction> KeepBest(std::vector<TokenPrediction> predictions, int32_t count);

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TOKEN_ENGINE_H_
