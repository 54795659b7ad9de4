#ifndef INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_

#include <cstdint>
#include <string_view>

namespace keyboard {
namespace decoder {
namespace metrics {

enum MetricId : int;

// Collects counters and histograms for the host. One instance, never destroyed; any thread may
// record.
class MetricsManager {
 public:
  static MetricsManager* GetInstance();

  void IncrementCounter(MetricId id);
  void RecordIntegerHistogram(MetricId id, int32_t value);
  void RecordLongHistogram(MetricId id, int64_t value);
  void RecordIntegerHistogramByName(std::string_view name, int32_t value);
  void RecordLongHistogramByName(std::string_view name, int64_t value);
  // `time` is in seconds since the epoch.
  void RecordDaysSince(MetricId id, int64_t time);
};

}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_
