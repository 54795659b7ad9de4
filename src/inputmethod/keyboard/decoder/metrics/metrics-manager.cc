#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"

namespace keyboard {
namespace decoder {
namespace metrics {

MetricsManager* MetricsManager::GetInstance() {
  static MetricsManager* const manager = new MetricsManager;
  return manager;
}

// A manager that nobody has enabled drops what it is given, and so far nobody can enable it.
void MetricsManager::IncrementCounter(MetricId) {}
void MetricsManager::RecordIntegerHistogram(MetricId, int32_t) {}
void MetricsManager::RecordLongHistogram(MetricId, int64_t) {}
void MetricsManager::RecordIntegerHistogramByName(std::string_view, int32_t) {}
void MetricsManager::RecordLongHistogramByName(std::string_view, int64_t) {}
void MetricsManager::RecordDaysSince(MetricId, int64_t) {}

}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard
