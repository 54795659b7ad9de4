/*
 * Adds one sample to an integer histogram of the metrics singleton, using the enum's number as the
 * value, so renumbering the enum changes what is recorded.
 */
#include "inputmethod/keyboard/decoder/runtime5/transform/syllable-mode-usage.h"

#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"

namespace keyboard {
namespace decoder {

void RecordSyllableModeUsage(SyllableModeUsage usage) {
  metrics::MetricsManager::GetInstance()->RecordIntegerHistogram(metrics::SYLLABLE_MODE_USAGE,
                                                                 static_cast<int>(usage));
}

}  // namespace decoder
}  // namespace keyboard
