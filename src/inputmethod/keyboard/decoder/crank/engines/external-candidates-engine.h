#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_EXTERNAL_CANDIDATES_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_EXTERNAL_CANDIDATES_ENGINE_H_

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/engines/engine.h"

namespace keyboard::decoder::crank {

// Suggests in an empty text field what the host application handed in, in its order.
class ExternalCandidatesEngine : public Engine {
 public:
  ExternalCandidatesEngine();

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface* bad_words,
                                 const EngineOperationContext& context) override;
  void SetRuntimeParams(const EngineRuntimeParams& params) override;
  std::string GetDump(bool flag) const override;

 private:
  std::vector<std::string> texts_;
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_EXTERNAL_CANDIDATES_ENGINE_H_
