#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATS_LOGGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATS_LOGGER_H_

#include <string_view>

namespace keyboard {
namespace decoder {

class OstrelLoggerInterface;

namespace adaptation {

// What happened, as the usage log numbers it.
enum class Operation {
  kLearn = 1,         // a pass over one language
  kEvaluateSpan = 2,  // each time
  kEvaluateSpanFirstTime = 3,
  kPushParams = 4,
  kAutocorrectionRelevant = 5,
  kLearnWithoutLocaleId = 7,
  kAutocorrectionCalled = 8,
  kLmScaleCalled = 9,
  kLmScaleRelevant = 10,
  kLmScaleAdjusted = 11,
  kOovCostCalled = 12,
  kOovCostRelevant = 13,
  kOovCostAdjusted = 14,
  kAutocorrectionOutlier = 15,
  kAutocorrectionNoOutlier = 16,
  kPenaltyRaised = 17,
  kPenaltyLowered = 18,
  kPenaltyUnchanged = 19,  // at its bound
  kAutocorrectionAccepted = 20,
  kAutocorrectionReverted = 21,
  kTapCompletionCostRaised = 22,
  kTapCompletionCostLowered = 23,
  kTapCompletionCostUnchanged = 24,
  kGestureCompletionCostRaised = 25,
  kGestureCompletionCostLowered = 26,
  kGestureCompletionCostUnchanged = 27,
};

// Reports the adaptation to the usage log: values in thousandths.
class StatsLogger {
 public:
  // Without a log, which must outlive this object, nothing is reported.
  explicit StatsLogger(OstrelLoggerInterface* log) : log_(log) {}

  void LogOperation(Operation operation) const;
  void LogLiteralStartPenalty(float value) const;
  void LogTapCompletionCost(float value) const;
  void LogGestureCompletionCost(float value) const;
  // For a `LanguageModelDescriptor::LanguageModelType`.
  void LogLmScale(int lm_type, float value) const;
  void LogOovCost(int lm_type, float value) const;

 private:
  void LogValue(std::string_view name, float value) const;

  OstrelLoggerInterface* const log_;
};

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ADAPTATION_STATS_LOGGER_H_
