#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_ENGINE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_ENGINE_H_

#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/crank/dumpable.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"

namespace keyboard::decoder::crank {

// Suggests words beside the decoder: with a model of its own, or what somebody else handed in.
//
// The engine graph owns it and has one thread for it. While `Handle` runs, the graph changes no
// parameters.
class Engine : public Dumpable {
 public:
  EngineType GetType() const { return type_; }
  // Whether it takes part in this operation.
  EngineOperationDispatchCriteria GetShouldTriggerCriteria(
      const EngineShouldTriggerCriteria& criteria) const;

  // False when its files could not be read; it is never run then.
  virtual bool IsReady() const { return true; }
  virtual EngineOperationResponse Handle(bad_word::BadWordServiceInterface* bad_words,
                                         const EngineOperationContext& context) = 0;
  virtual void SetRuntimeParams(const EngineRuntimeParams&) {}

 protected:
  // Takes part when suggestions are fetched in one of these modes.
  Engine(EngineType type, std::vector<SuggestionMode> modes);

 private:
  const EngineType type_;
  const std::vector<SuggestionMode> modes_;
};

// Null when there is no such engine. One whose files can't be read is made, but not ready.
std::unique_ptr<Engine> CreateEngine(const EngineDefinition& definition);

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_ENGINE_H_
