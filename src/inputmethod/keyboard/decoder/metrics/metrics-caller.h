#ifndef INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_CALLER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_CALLER_H_

#include <cstdint>

#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"

namespace keyboard {
namespace decoder {
namespace metrics {

// While it lives, what its thread records counts to this client.
class MetricsCaller {
 public:
  explicit MetricsCaller(int64_t client_id) {
    MetricsManager::GetInstance()->SetCurrentClientId(client_id);
  }
  ~MetricsCaller() { MetricsManager::GetInstance()->ClearCurrentClientId(); }
  MetricsCaller(const MetricsCaller&) = delete;
  MetricsCaller& operator=(const MetricsCaller&) = delete;
};

}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_CALLER_H_
