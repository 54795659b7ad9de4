#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_MODULE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_MODULE_H_

#include <memory>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/proto/decoder-evaluation.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/adaptation/stats-logger.h"

namespace keyboard {
namespace decoder {
namespace adaptation {

// Adapts one parameter of a language's decoder, or the same one for each of its language models.
//
// The state of a language keeps what was learnt while there is no module, and after the session.
class AdaptationModule {
 public:
  virtual ~AdaptationModule() = default;

  virtual std::string_view GetName() const = 0;
  virtual void ApplyToParams(DecoderAdaptationParams* params) const = 0;

  // These do nothing where values are given, not learnt.
  virtual void SaveState(AdaptationState*) const {}
  // `info` belongs to the evaluated span: it remembers what the module has made of it so far, and
  // only the difference counts when the span is evaluated again.
  virtual void Learn(const SpanEvaluation&, AdaptationInfo*) {}
  virtual void LogStats() const {}
};

// What a module is made from. All but the logger is only looked at while it is made.
struct ModuleSource {
  const StatsLogger* logger;
  int locale_id;
  const DecoderAdaptationParams& base_params;
  const AdaptationSettings& settings;
  const AdaptationState& state;
};

// The modules that the settings ask for. Invalid settings are in the log and make no module.
std::vector<std::unique_ptr<AdaptationModule>> MakeAdaptationModules(const ModuleSource& source);

// One module each, null when the settings don't want it.
std::unique_ptr<AdaptationModule> MakeAutocorrectionAdaptation(const ModuleSource& source);
std::unique_ptr<AdaptationModule> MakeLmScaleAdaptation(const ModuleSource& source);
std::unique_ptr<AdaptationModule> MakeOovCostAdaptation(const ModuleSource& source);
std::unique_ptr<AdaptationModule> MakeTapCompletionCostModule(const ModuleSource& source);
std::unique_ptr<AdaptationModule> MakeGestureCompletionCostModule(const ModuleSource& source);

// What the decoder offered first for a span, and what the user settled for; empty without any.
const CandidateEvaluation& TopCandidate(const SpanEvaluation& evaluation);
const CandidateEvaluation& FinalCandidate(const SpanEvaluation& evaluation);

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_ADAPTATION_MODULE_H_
