/*
 * Takes the one MetricsManager from disabled to enabled, fills it from two threads with different
 * clients and empties it by both kinds of fetch. The instance lives as long as the process and has
 * no way back to disabled, so the check of that state has to come before Enable.
 */
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "absl/strings/str_cat.h"
#include "absl/time/clock.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"

namespace keyboard {
namespace decoder {
namespace metrics {
namespace {

// Every event in short: counters "name", histograms "name=value", log events "code".
std::string Text(const MetricsInfo& info) {
  // Goes through the events kind by kind, so the text does not show in which order events of
  // different kinds were recorded.
  std::string text;
  for (const auto& event : info.counters()) absl::StrAppend(&text, event.name(), " ");
  for (const auto& event : info.integer_histograms()) {
    absl::StrAppend(&text, event.name(), "=", event.value(), " ");
  }
  for (const auto& event : info.long_histograms()) {
    absl::StrAppend(&text, event.name(), "=", event.value(), " ");
  }
  for (const auto& event : info.log_events()) absl::StrAppend(&text, event.event_code(), " ");
  return text;
}

TEST(MetricsManagerTest, FilesWhatIsRecordedUnderTheClientOfTheThread) {
  MetricsManager* const manager = MetricsManager::GetInstance();
  manager->IncrementCounter(DEBUG_DYNAMIC_LM_ERROR);  // dropped: nobody has enabled it yet
  manager->Enable();
  EXPECT_EQ(manager->GetAllPendingMetrics().metrics_size(), 0);

  std::thread first([=] {
    manager->SetCurrentClientId(1);
    manager->IncrementCounter(DYNAMIC_LM_WRITE_FILE_COUNT);
    manager->IncrementCounter(DYNAMIC_LM_WRITE_FILE_COUNT);
    manager->RecordIntegerHistogram(METRIC_9, 7);  // has no name
    manager->RecordIntegerHistogram(SYLLABLE_MODE_USAGE, 7);
    manager->RecordLongHistogramByName("any name", 1LL << 40);
    manager->ClearCurrentClientId();
    // Same thread, but the client has been cleared: this is filed under kNoClient.
    manager->RecordIntegerHistogramByName("nobody's", -1);
  });
  std::thread second([=] {
    manager->SetCurrentClientId(2);
    PelltraxLogEvent event;
    event.set_event_code(103);
    manager->AddLogEvent(event);
    const int64_t now = absl::ToUnixSeconds(absl::Now());
    // This is 86,299 seconds ago, 100 short of the last second that counts as 0 days, which leaves
    // room for a slow run.
    manager->RecordDaysSince(DYNAMIC_LM_WRITE_FILE_TIME, now - 86'399 + 100);
    // Exactly one day: a delay before the manager reads the clock only adds to it, and the result
    // stays 1.
    manager->RecordDaysSince(DYNAMIC_LM_WRITE_FILE_TIME, now - 86'400);
  });
  // Both threads must have finished recording before anything is fetched.
  first.join();
  second.join();

  // The metric without a name left no trace, and 1LL << 40 came through without being cut to 32
  // bits.
  EXPECT_EQ(Text(manager->GetMetricsByClientId(1)),
            "DynamicLm.writeFileCount DynamicLm.writeFileCount SyllableMode.usage=7 "
            "any name=1099511627776 ");
  EXPECT_EQ(Text(manager->GetMetricsByClientId(1)), "");
  EXPECT_EQ(Text(manager->GetMetricsByClientId(MetricsManager::kNoClient)), "nobody's=-1 ");

  const MetricsArray rest = manager->GetAllPendingMetrics();
  // Client 1 and kNoClient were taken out above, so client 2 alone is left. Its log event was
  // recorded first but comes last in Text.
  ASSERT_EQ(rest.metrics_size(), 1);
  EXPECT_EQ(Text(rest.metrics(0)), "DynamicLm.writeFile-time=0 DynamicLm.writeFile-time=1 103 ");
  EXPECT_EQ(manager->GetAllPendingMetrics().metrics_size(), 0);
}

}  // namespace
}  // namespace metrics
}  // namespace decoder
}  // namespace keyboard
