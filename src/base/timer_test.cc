/*
 * Brackets a Timer between two readings of the steady clock, which bound its result from above.
 */
#include "base/timer.h"

#include <gtest/gtest.h>

#include <chrono>
#include <thread>

namespace {

TEST(TimerTest, MeasuresTime) {
  const auto start = std::chrono::steady_clock::now();
  const Timer timer;
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  // Milliseconds are read first, so the later microseconds cannot come out smaller.
  const int64_t milliseconds = timer.ElapsedMilliseconds();
  const int64_t microseconds = timer.ElapsedMicroseconds();
  const std::chrono::duration<double, std::micro> all = std::chrono::steady_clock::now() - start;
  EXPECT_GE(milliseconds, 5);
  EXPECT_GE(microseconds, 1000 * milliseconds);
  EXPECT_LE(microseconds, all.count());
}

}  // namespace
