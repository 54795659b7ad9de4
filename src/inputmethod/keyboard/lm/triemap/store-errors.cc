/*
 * Reports store errors to the metrics as samples of one integer histogram, with the enum's number
 * as the value, so renumbering a code changes what its samples mean.
 */
#include "inputmethod/keyboard/lm/triemap/store-errors.h"

#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"

namespace keyboard::lm::triemap {

void RecordStoreError(StoreError error) {
  if (error == StoreError::kNone) return;
  using decoder::metrics::MetricsManager;
  MetricsManager::GetInstance()->RecordIntegerHistogram(decoder::metrics::DEBUG_DYNAMIC_LM_ERROR,
                                                        static_cast<int>(error));
}

}  // namespace keyboard::lm::triemap
