#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_EMOJI_PRED_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_EMOJI_PRED_ENGINE_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "inputmethod/keyboard/decoder/crank/engines/token-engine.h"

namespace keyboard::decoder::crank {

// Suggests emoji that go with a sentence. Some emoji are frequent everywhere; the network's
// likelihoods are divided by how often each one is used, so that the others get their turn.
//
// Its files are the network, the table of the words that it reads, the table of its emoji, and how
// often each emoji was used: lines of an emoji, a comma and a number.
class TFLiteEmojiPredEngine : public TokenEngine {
 public:
  explicit TFLiteEmojiPredEngine(const EngineDefinition& definition);

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface* bad_words,
                                 const EngineOperationContext& context) override;
  std::string GetDump(bool flag) const override;

 private:
  // Answers what the metrics say about it: 0 when all went well.
  int SetUp(const EngineDefinition& definition);
  int ReadAdditionalFiles(const EngineDefinition& definition);
  bool ReadEmojiDistributionFile(const std::string& path, float scaling_factor);

  // Empty when there is a word that the network doesn't know, or none that it does.
  std::vector<int32_t> FindTokens(const std::vector<std::string>& words) const;
  std::vector<TokenPrediction> PickEmoji(const std::vector<float>& scores) const;

  std::unique_ptr<::fst::SymbolTable> words_;
  absl::flat_hash_map<int64_t, float> scales_;  // by emoji; those above 0 and finite
  bool filter_preceding_text_ = true;
  float unknown_threshold_ = 0;
  int32_t num_predictions_ = 0;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TFLITE_EMOJI_PRED_ENGINE_H_
