#include <gtest/gtest.h>

#include <cstdlib>
#include <optional>

#include "absl/synchronization/mutex.h"
#include "testing/files.h"

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kAbort);
  // Somebody else may run the same tests on this machine. A death test's child shares its parent's.
  std::optional<fixtures::TemporaryDirectory> directory;
  if (std::getenv("TEST_TMPDIR") == nullptr) {
    setenv("TEST_TMPDIR", (directory.emplace().path() + "/").c_str(), /*overwrite=*/1);
  }
  return RUN_ALL_TESTS();
}
