#ifndef UTIL_TIME_CLOCK_H_
#define UTIL_TIME_CLOCK_H_

#include "absl/functional/function_ref.h"
#include "absl/time/time.h"
#include "base/mutex.h"

namespace util {

// Tells the time and waits by it.
class Clock {
 public:
  virtual ~Clock() = default;

  virtual absl::Time Now() = 0;
  virtual void SleepFor(absl::Duration duration) = 0;
  virtual void SleepUntil(absl::Time time) = 0;
  // Waits until `condition` holds (true) or the deadline has passed. Whoever makes it hold signals
  // `changed`. The caller holds `mutex`, which is free while it waits.
  virtual bool WaitForCondition(Mutex* mutex, CondVar* changed, absl::FunctionRef<bool()> condition,
                                absl::Time deadline) = 0;
};

// The system's clock, which is never destroyed.
Clock* RealClock();

}  // namespace util

#endif  // UTIL_TIME_CLOCK_H_
