#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_NWP_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_NWP_ENGINE_H_

#include <cstdint>
#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/engines/token-engine.h"

namespace keyboard::decoder::crank {

// Suggests the next word of a sentence.
//
// Its files are the network and the table of its words.
class TFLiteNwpEngine : public TokenEngine {
 public:
  explicit TFLiteNwpEngine(const EngineDefinition& definition);

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface* bad_words,
                                 const EngineOperationContext& context) override;
  std::string GetDump(bool flag) const override;

 private:
  // Answers what the metrics say about it: 0 when all went well.
  int SetUp(const EngineDefinition& definition);
  std::vector<TokenPrediction> PickWords(const std::vector<float>& scores) const;

  int64_t sentence_start_ = -1;
  int64_t sentence_end_ = -1;
  int32_t num_predictions_ = 0;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_NWP_ENGINE_H_
