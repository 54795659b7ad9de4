#ifndef BASE_TIMER_H_
#define BASE_TIMER_H_

#include <time.h>

#include <cstdint>

// A cycle is a nanosecond of the monotonic clock, on every processor.
constexpr int64_t kCyclesPerSecond = 1'000'000'000;

inline int64_t CycleClockNow() {
  timespec now;
  clock_gettime(CLOCK_MONOTONIC, &now);
  return now.tv_sec * kCyclesPerSecond + now.tv_nsec;
}

constexpr int64_t CyclesToMicroseconds(int64_t cycles) { return cycles / 1000; }
constexpr int64_t CyclesToMilliseconds(int64_t cycles) { return cycles / 1'000'000; }

// Measures the time since it was made.
class Timer {
 public:
  int64_t ElapsedMicroseconds() const { return CyclesToMicroseconds(CycleClockNow() - start_); }
  int64_t ElapsedMilliseconds() const { return CyclesToMilliseconds(CycleClockNow() - start_); }

 private:
  const int64_t start_ = CycleClockNow();
};

#endif  // BASE_TIMER_H_
