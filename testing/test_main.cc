#include <gtest/gtest.h>

#include "absl/synchronization/mutex.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kAbort);
  return RUN_ALL_TESTS();
}
