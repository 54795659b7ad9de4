/*
 * Measures the time between StartFrame and FinalizeFrame and logs the minimum, maximum and average
 * when the search ends. Each measured frame updates the shared Times record, which Reset replaces
 * with a fresh one.
 */
#include <algorithm>
#include <cstdint>
#include <limits>

#include "base/logging.h"
#include "base/timer.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

// Measures the time that each frame takes.
class TimerInspector : public Inspector {
 public:
  void Reset() override { times_ = Times(); }
  void StartFrame(int32_t frame, int64_t /*time*/) override {
    frame_ = frame;
    start_ = CycleClockNow();
  }
  void FinalizeFrame() override {
    // Frame 0 stays out of the statistics.
    if (frame_ == 0) return;
    // The difference is taken in cycles and converted once.
    const int64_t time = CyclesToMicroseconds(CycleClockNow() - start_);
    times_.max = std::max(times_.max, time);
    times_.min = std::min(times_.min, time);
    times_.sum += time;
    ++times_.count;
    VLOG(2) << "frame: " << frame_ << " time: " << time << " usec";
  }
  void FinalizeSearch() override {
    LOG(INFO) << "runtime per frame in usec; min: " << times_.min << " max: " << times_.max
              << " avg: " << static_cast<double>(times_.sum) / times_.count
              << " # frames: " << times_.count;
  }

 private:
  struct Times {
    // The extremes start reversed so that the first frame replaces both: a first time of 120 makes
    // min and max 120.
    int64_t max = std::numeric_limits<int64_t>::min();
    int64_t min = std::numeric_limits<int64_t>::max();
    int64_t sum = 0;
    int32_t count = 0;
  };

  int32_t frame_ = -1;
  int64_t start_ = 0;
  Times times_;
};

const bool kRegistered = InspectorRegistry::Get().RegisterClass<TimerInspector>("TimerInspector");

}  // namespace
}  // namespace speech_decoder
