#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_INPUT_CONTEXT_EVALUATOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_INPUT_CONTEXT_EVALUATOR_H_

#include <functional>

namespace keyboard {
namespace decoder {

class AdaptationInfo;
class InputContext;
class LanguageUtilsInterface;
class SpanEvaluation;

namespace adaptation {

class StatsLogger;

// `info` belongs to the evaluated span and stays with it.
using SpanEvaluationCallback =
    std::function<void(const SpanEvaluation& evaluation, AdaptationInfo* info)>;

// Judges what the decoder offered by what the user made of it: the spans that changed, and what
// stood in their place before, are compared with the text that is there now.
void EvaluateChanges(const InputContext& before, const LanguageUtilsInterface& language_utils,
                     const StatsLogger& logger, const SpanEvaluationCallback& callback,
                     InputContext* after);
// The same for all spans of a text.
void EvaluateAll(const LanguageUtilsInterface& language_utils, const StatsLogger& logger,
                 const SpanEvaluationCallback& callback, InputContext* context);

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_INPUT_CONTEXT_EVALUATOR_H_
