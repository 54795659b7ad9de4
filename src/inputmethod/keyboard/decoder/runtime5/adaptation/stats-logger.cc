/*
 * Turns adaptation events and values into integer histogram records, or does nothing when there is
 * no log.
 */
#include "inputmethod/keyboard/decoder/runtime5/adaptation/stats-logger.h"

#include <cmath>
#include <cstdint>
#include <limits>
#include <string>

#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard {
namespace decoder {
namespace adaptation {

// All operations share one histogram and are told apart by their enum numbers: kPushParams is
// recorded as 4.
void StatsLogger::LogOperation(Operation operation) const {
  if (log_ == nullptr) return;
  log_->RecordIntegerHistogram("Adaptation.Operations", static_cast<int32_t>(operation));
}

// Cuts what is beyond the third decimal towards zero: 1.2345 is recorded as 1234, -1.2345 as
// -1234.
void StatsLogger::LogValue(std::string_view name, float value) const {
  if (log_ == nullptr) return;
  // Doubles, since a float can't hold 2147483647: it would round up to 2147483648, which doesn't
  // fit an int32_t.
  constexpr double kMin = std::numeric_limits<int32_t>::min();
  constexpr double kMax = std::numeric_limits<int32_t>::max();
  // As floats: the float next to 0.7 is less than that, its thousandths are 700 all the same.
  const double thousandths = std::fmax(kMin, std::fmin(kMax, value * 1000.0f));
  // The limits keep this cast defined for infinities too. NaN is recorded as kMax, because fmin
  // prefers a number to NaN.
  log_->RecordIntegerHistogram(name, static_cast<int32_t>(thousandths));
}

void StatsLogger::LogLiteralStartPenalty(float value) const {
  LogValue("Adaptation.LiteralStartPenalty", value);
}

void StatsLogger::LogTapCompletionCost(float value) const {
  LogValue("Adaptation.TapCompletionCost", value);
}

void StatsLogger::LogGestureCompletionCost(float value) const {
  LogValue("Adaptation.GestureCompletionCost", value);
}

// Each model type has a histogram of its own. Protobuf gives an empty name for an unknown number,
// so such values land together under the bare prefix.
void StatsLogger::LogLmScale(int lm_type, float value) const {
  LogValue("Adaptation.LmScale." + LanguageModelDescriptor::LanguageModelType_Name(lm_type), value);
}

void StatsLogger::LogOovCost(int lm_type, float value) const {
  LogValue("Adaptation.OovCost." + LanguageModelDescriptor::LanguageModelType_Name(lm_type), value);
}

}  // namespace adaptation
}  // namespace decoder
}  // namespace keyboard
