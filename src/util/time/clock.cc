/*
 * Tells and waits by the system's time, through one shared object that is created on first use.
 */
#include "util/time/clock.h"

#include "absl/time/clock.h"
#include "base/logging.h"

namespace util {
namespace {

class RealTimeClock : public Clock {
 public:
  ~RealTimeClock() override { LOG(FATAL) << "RealTimeClock should never be destroyed"; }

  absl::Time Now() override { return absl::Now(); }
  void SleepFor(absl::Duration duration) override { absl::SleepFor(duration); }
  void SleepUntil(absl::Time time) override {
    const absl::Duration left = time - Now();
    // A time that has already passed returns at once.
    if (left > absl::ZeroDuration()) SleepFor(left);
  }
  bool WaitForCondition(Mutex* mutex, CondVar* changed, absl::FunctionRef<bool()> condition,
                        absl::Time deadline) override {
    while (!condition()) {
      // The condition is tested once more at the deadline, since it may have come to hold during
      // the last wait.
      if (changed->WaitWithDeadline(mutex, deadline)) return condition();
    }
    return true;
  }
};

}  // namespace

Clock* RealClock() {
  // Held by a pointer that is not deleted, so the fatal destructor doesn't run at exit.
  static Clock* const clock = new RealTimeClock;
  return clock;
}

}  // namespace util
