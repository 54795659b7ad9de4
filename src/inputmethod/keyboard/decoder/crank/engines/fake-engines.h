/*
 * Two engines with fixed answers, which need no files, parameters or context. Their Handle methods
 * don't look at the mode; the lists given to the Engine constructor decide when they take part.
 * Both do so at the start of a sentence, where their different texts tell them apart.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_FAKE_ENGINES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_FAKE_ENGINES_H_

#include <string>

#include "inputmethod/keyboard/decoder/crank/engines/engine.h"

namespace keyboard::decoder::crank {

// Always suggests the same word, for hosts that test their side.
class FakeEngine : public Engine {
 public:
  FakeEngine() : Engine(FAKE, {SUGGESTION_MODE_NEXT_WORD, SUGGESTION_MODE_SENTENCE_START}) {}

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface*,
                                 const EngineOperationContext&) override {
    EngineOperationResponse response;
    // Only the text is set; score, kind and mask keep their protobuf defaults.
    response.add_candidates()->set_text("fake");
    return response;
  }
  std::string GetDump(bool) const override { return ""; }
};

// The same for an engine that depends on another one.
class FakeDependentEngine : public Engine {
 public:
  // Nothing in the class refers to another engine; what differs from FakeEngine is the type, the
  // shorter mode list and the text.
  FakeDependentEngine() : Engine(FAKE_DEPENDENT, {SUGGESTION_MODE_SENTENCE_START}) {}

  EngineOperationResponse Handle(bad_word::BadWordServiceInterface*,
                                 const EngineOperationContext&) override {
    EngineOperationResponse response;
    response.add_candidates()->set_text("fake_d");
    return response;
  }
  std::string GetDump(bool) const override { return ""; }
};

}  // namespace keyboard::decoder::crank

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_ENGINES_FAKE_ENGINES_H_
