/*
 * Collects metrics in memory, by client, until they are fetched. An event ends up in Record, which
 * drops it while the manager is disabled and otherwise appends it in serialised form to the entry
 * of the calling thread's client. Methods that take a MetricId first go through RecordNamed to
 * find the name to report. The client id is thread-local, while enabled_ and pending_ are shared
 * between threads and guarded by mutex_. Fetching removes what it returns.
 */
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"

#include <iterator>
#include <string>
#include <utility>

#include "absl/time/clock.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"

namespace keyboard {
namespace decoder {
namespace metrics {
namespace {

constexpr int64_t kSecondsPerDay = 24 * 60 * 60;

// Each thread has its own copy, starting as kNoClient, so a new thread does not inherit the client
// of the thread that started it.
thread_local int64_t current_client_id = MetricsManager::kNoClient;

// By MetricId; ids without a name are not reported.
constexpr const char* kNames[] = {
    nullptr,
    "Debug.dynamicLmError",
    "DynamicLm.writeFile-time",
    "DynamicLm.copyFile-time",
    "SyllableMode.usage",
    "DynamicLm.USER_HISTORY.invocabUsageInterval",
    "DynamicLm.USER_HISTORY.oovUsageInterval",
    nullptr,
    nullptr,
    nullptr,
    "DynamicLm.writeFileCount",
    "DynamicLm.USER_HISTORY.loadFailFound",
    "DynamicLm.USER_HISTORY.unigramAddCount",
    "DynamicLm.USER_HISTORY.unigramRemoveCount",
    "DynamicLm.USER_HISTORY.pruneUnigramCount",
    "DynamicLm.writeFileFailCount",
    "DynamicLm.USER_HISTORY.pruneNgramsOlderThanDays",
    "DynamicLm.USER_HISTORY.pruneNgramsBelowCount",
    "DynamicLm.USER_HISTORY.prunedUnigramCountByCount",
    "DynamicLm.USER_HISTORY.lexiconAgePruneTargetCount",
    "DynamicLm.USER_HISTORY.lexiconCountPruneTargetCount",
    "DynamicLm.USER_HISTORY.lexiconAgePrunedUnigramCount",
    "DynamicLm.USER_HISTORY.lexiconCountPrunedUnigramCount",
    "DynamicLm.USER_HISTORY.prePruneUnigramCount",
    "DynamicLm.USER_HISTORY.postPruneUnigramCount",
    "DynamicLm.USER_HISTORY.loadFailCountNotFound",
    "DynamicLm.USER_HISTORY.loadFailCountBufferSmall",
    "DynamicLm.USER_HISTORY.loadFailCountBadMagicNumber",
};
// Stops the build when an id is added at the end of the enum without an entry here. Only the
// length is checked: the entries must still stand in the order of the ids.
static_assert(std::size(kNames) == MetricId_MAX + 1);

}  // namespace

MetricsManager::MetricsManager() = default;
MetricsManager::~MetricsManager() = default;

MetricsManager* MetricsManager::GetInstance() {
  // The initialisation of a local static is thread-safe. As the object is never deleted, threads
  // that still record while the process exits find it intact.
  static MetricsManager* const manager = new MetricsManager;
  return manager;
}

void MetricsManager::Enable() {
  MutexLock lock(&mutex_);
  enabled_ = true;
}

void MetricsManager::SetCurrentClientId(int64_t client_id) { current_client_id = client_id; }
int64_t MetricsManager::GetCurrentClientId() const { return current_client_id; }

// Serialised protobuf messages may be joined end to end: parsing the result merges them, and
// repeated fields keep the events of all. So an event is added without parsing what is already
// there. `fill` runs with mutex_ held and should do no more than fill in the message.
template <typename Fill>
void MetricsManager::Record(Fill fill) {
  MutexLock lock(&mutex_);
  if (!enabled_) return;
  MetricsInfo info;
  fill(&info);
  info.AppendToString(&pending_[current_client_id]);
}

// `fill` adds an event and returns it, so that the name can be set here whatever the event's type.
// Record takes mutex_ itself, hence the lock for the error message is taken only after that
// branch.
template <typename Fill>
void MetricsManager::RecordNamed(MetricId id, Fill fill) {
  // The validity check guards the array: an id outside the enum could index past kNames.
  const char* const name = MetricId_IsValid(id) ? kNames[id] : nullptr;
  if (name != nullptr) {
    Record([&](MetricsInfo* info) { fill(info)->set_name(name); });
    return;
  }
  MutexLock lock(&mutex_);
  if (enabled_) LOG(ERROR) << "Failed to find name for " << static_cast<int>(id);
}

void MetricsManager::AddLogEvent(PelltraxLogEvent event) {
  Record([&](MetricsInfo* info) { *info->add_log_events() = std::move(event); });
}

void MetricsManager::IncrementCounter(MetricId id) {
  RecordNamed(id, [](MetricsInfo* info) { return info->add_counters(); });
}

void MetricsManager::RecordIntegerHistogram(MetricId id, int32_t value) {
  RecordNamed(id, [=](MetricsInfo* info) {
    IntegerHistogramEvent* event = info->add_integer_histograms();
    event->set_value(value);
    return event;
  });
}

void MetricsManager::RecordLongHistogram(MetricId id, int64_t value) {
  RecordNamed(id, [=](MetricsInfo* info) {
    LongHistogramEvent* event = info->add_long_histograms();
    event->set_value(value);
    return event;
  });
}

// Reports the name as given, without a look at kNames.
void MetricsManager::RecordIntegerHistogramByName(std::string_view name, int32_t value) {
  Record([=](MetricsInfo* info) {
    IntegerHistogramEvent* event = info->add_integer_histograms();
    event->set_name(std::string(name));
    event->set_value(value);
  });
}

void MetricsManager::RecordLongHistogramByName(std::string_view name, int64_t value) {
  Record([=](MetricsInfo* info) {
    LongHistogramEvent* event = info->add_long_histograms();
    event->set_name(std::string(name));
    event->set_value(value);
  });
}

// The division drops the fraction: 86,399 seconds give 0 days, 86,400 give 1. A time a day or more
// ahead gives a negative number.
void MetricsManager::RecordDaysSince(MetricId id, int64_t time) {
  RecordLongHistogram(id, (absl::ToUnixSeconds(absl::Now()) - time) / kSecondsPerDay);
}

MetricsInfo MetricsManager::GetMetricsByClientId(int64_t client_id) {
  MutexLock lock(&mutex_);
  if (!enabled_) {
    LOG(ERROR) << "Metrics logging is not enabled";
    return {};
  }
  MetricsInfo info;
  // Takes the entry out of the map. For a client with nothing recorded the handle is empty, and so
  // is the message returned.
  if (const auto pending = pending_.extract(client_id)) info.ParseFromString(pending.mapped());
  return info;
}

MetricsArray MetricsManager::GetAllPendingMetrics() {
  MetricsArray all;
  MutexLock lock(&mutex_);
  if (!enabled_) {
    LOG(ERROR) << "Metrics logging is not enabled";
    return all;
  }
  // One message per client, kNoClient included, in no fixed order and without the client's id. The
  // lock is held past clear(), so no event can slip in between and be lost.
  for (const auto& [client_id, info] : pending_) all.add_metrics()->ParseFromString(info);
  pending_.clear();
  return all;
}

}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard
