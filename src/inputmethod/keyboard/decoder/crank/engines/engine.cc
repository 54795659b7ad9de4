/*
 * Holds what the engines have in common: the choice of operations they take part in, and the
 * factory that makes one from its definition. An engine hands its type and modes to the base
 * constructor, and both stay fixed for its life.
 */
#include "inputmethod/keyboard/decoder/crank/engines/engine.h"

#include <algorithm>
#include <utility>

#include "inputmethod/keyboard/decoder/crank/engines/external-candidates-engine.h"
#include "inputmethod/keyboard/decoder/crank/engines/fake-engines.h"
#include "inputmethod/keyboard/decoder/crank/engines/tflite-emoji-pred-engine.h"
#include "inputmethod/keyboard/decoder/crank/engines/tflite-nwp-engine.h"
#include "inputmethod/keyboard/decoder/crank/engines/twiddler-multiword-engine.h"

namespace keyboard::decoder::crank {

Engine::Engine(EngineType type, std::vector<SuggestionMode> modes)
    : type_(type), modes_(std::move(modes)) {}

EngineOperationDispatchCriteria Engine::GetShouldTriggerCriteria(
    const EngineShouldTriggerCriteria& criteria) const {
  EngineOperationDispatchCriteria result;
  // Only fetching suggestions in a listed mode counts. A mode listed twice changes nothing, as a
  // count of 2 is as true as 1; with no modes the engine never takes part.
  result.set_should_dispatch(criteria.operation() == DecoderOperation::FetchSuggestions &&
                             std::count(modes_.begin(), modes_.end(), criteria.suggestion_mode()));
  return result;
}

std::unique_ptr<Engine> CreateEngine(const EngineDefinition& definition) {
  switch (definition.type()) {
    case FAKE:
      return std::make_unique<FakeEngine>();
    case FAKE_DEPENDENT:
      return std::make_unique<FakeDependentEngine>();
    case TFLITE_NWP:
      return std::make_unique<TFLiteNwpEngine>(definition);
    case HOST_APPLICATION_CANDIDATE_ENGINE:
      return std::make_unique<ExternalCandidatesEngine>();
    case TFLITE_EMOJI_PRED:
      return std::make_unique<TFLiteEmojiPredEngine>(definition);
    case TWIDDLER_MULTIWORD:
      return std::make_unique<TwiddlerMultiwordEngine>(definition);
    // Callers must check for null first, and then ask IsReady before running the engine.
    default:
      return nullptr;
  }
}

}  // namespace keyboard::decoder::crank
