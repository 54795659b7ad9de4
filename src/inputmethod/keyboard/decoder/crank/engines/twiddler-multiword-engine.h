#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TWIDDLER_MULTIWORD_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TWIDDLER_MULTIWORD_ENGINE_H_

#include <string>

#include "inputmethod/keyboard/decoder/crank/engines/engine.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"

namespace keyboard::decoder::crank {

// Suggests whole phrases that the host offered around the text field: those that begin with the
// decoder's words while a word is being typed, else those that go on where the text ends.
class TwiddlerMultiwordEngine : public Engine {
 public:
  explicit TwiddlerMultiwordEngine(const EngineDefinition& definition);

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface* bad_words,
                                 const EngineOperationContext& context) override;
  std::string GetDump(bool flag) const override;

 private:
  // A word that the phrases go on from, or none, with what its phrases get.
  struct Start {
    std::string word;
    DecodedCandidate::Kind kind;
    float score;
  };

  // False when there is no phrase.
  bool AddPhrases(const std::string& context, const Start& start,
                  EngineOperationResponse* response) const;

  const lm::TwiddlerState* const phrases_;
  const float score_boost_;
  const float suggest_score_;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_TWIDDLER_MULTIWORD_ENGINE_H_
