/*
 * Stands in for the usage logger and keeps in memory what a test may want to check. Histogram
 * values are collected under their names, while the logging operations leave just their own name
 * in one shared list, which shows the order they were called in. Their arguments are dropped.
 */
#ifndef TESTING_USAGE_LOG_H_
#define TESTING_USAGE_LOG_H_

#include <map>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/metrics/pelltrax-logger-interface.h"

namespace fixtures {

// Keeps what was recorded, for tests.
class UsageLog : public keyboard::decoder::PelltraxLoggerInterface {
 public:
  // Values stand in the order they were recorded: 3 and then 5 under one name give {3, 5}. A name
  // is added with its first value, so a missing one was never recorded. std::less<> allows lookups
  // by string_view.
  std::map<std::string, std::vector<int64_t>, std::less<>> histograms;
  std::vector<std::string> events;  // the names of the operations called

  void RecordIntegerHistogram(std::string_view name, int32_t value) override {
    histograms[std::string(name)].push_back(value);
  }
  // Shares the map with the 32-bit values, which are widened to fit.
  void RecordLongHistogram(std::string_view name, int64_t value) override {
    histograms[std::string(name)].push_back(value);
  }
  // Settings leave no trace, neither here nor in `events`.
  void SetKeyboardLayout(const keyboard::decoder::KeyboardLayout&) override {}
  void SetExperimentParams(const keyboard::decoder::DecoderExperimentParams&) override {}
  void LogNewSpan(const keyboard::decoder::TextSpan&,
                  const keyboard::decoder::DecoderResponseMetadata&,
                  const keyboard::decoder::TextSpan*) override {
    events.push_back("LogNewSpan");
  }
  void LogSessionContext(const keyboard::decoder::InputContext&) override {
    events.push_back("LogSessionContext");
  }
  void LogRevertedSpan(const keyboard::decoder::TextSpan&) override {
    events.push_back("LogRevertedSpan");
  }
  void LogDeletedSpan(const keyboard::decoder::TextSpan&) override {
    events.push_back("LogDeletedSpan");
  }
  void LogSpaceCommitted(const keyboard::decoder::TextSpan&) override {
    events.push_back("LogSpaceCommitted");
  }
  void LogSpaceDeleted(const keyboard::decoder::TextSpan&) override {
    events.push_back("LogSpaceDeleted");
  }
  void LogLanguageSwitching(int32_t, const keyboard::decoder::InputContext&) override {
    events.push_back("LogLanguageSwitching");
  }
  void LogGlobeKey(bool, bool, int32_t) override { events.push_back("LogGlobeKey"); }
};

}  // namespace fixtures

#endif  // TESTING_USAGE_LOG_H_
