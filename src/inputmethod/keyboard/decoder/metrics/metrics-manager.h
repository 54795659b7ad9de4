#ifndef INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "absl/container/flat_hash_map.h"
#include "base/mutex.h"

namespace keyboard {
namespace decoder {
namespace metrics {

class MetricsArray;
class MetricsInfo;
class PelltraxLogEvent;
enum MetricId : int;

// Collects counters, histograms and usage-log events until the host fetches them. What is recorded
// counts to the client whose call runs on the recording thread. One instance, never destroyed; any
// thread may use it.
class MetricsManager {
 public:
  static constexpr int64_t kNoClient = -1;

  static MetricsManager* GetInstance();

  // Until then everything recorded is dropped.
  void Enable();

  // The client of the calling thread. A thread that works for another one takes over its client.
  void SetCurrentClientId(int64_t client_id);
  void ClearCurrentClientId() { SetCurrentClientId(kNoClient); }
  int64_t GetCurrentClientId() const;

  void AddLogEvent(PelltraxLogEvent event);
  void IncrementCounter(MetricId id);
  void RecordIntegerHistogram(MetricId id, int32_t value);
  void RecordLongHistogram(MetricId id, int64_t value);
  void RecordIntegerHistogramByName(std::string_view name, int32_t value);
  void RecordLongHistogramByName(std::string_view name, int64_t value);
  // Records whole days. `time` is in seconds since the epoch.
  void RecordDaysSince(MetricId id, int64_t time);

  // These hand over what was recorded: the next call starts anew.
  MetricsInfo GetMetricsByClientId(int64_t client_id);
  MetricsArray GetAllPendingMetrics();

 private:
  MetricsManager();
  ~MetricsManager();

  template <typename Fill>
  void Record(Fill fill);
  template <typename Fill>
  void RecordNamed(MetricId id, Fill fill);

  Mutex mutex_;
  bool enabled_ ABSL_GUARDED_BY(mutex_) = false;
  // By client, a serialised MetricsInfo: as messages, they would take 20 times the memory.
  absl::flat_hash_map<int64_t, std::string> pending_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_METRICS_METRICS_MANAGER_H_
