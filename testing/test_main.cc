#include <gtest/gtest.h>

#include <cstdlib>

#include "absl/synchronization/mutex.h"
#include "testing/files.h"

namespace {

// In a temporary directory of its own: somebody else may run the same tests on this machine.
int RunTests() {
  if (std::getenv("TEST_TMPDIR") != nullptr)
    return RUN_ALL_TESTS();  // as a death test's child does
  const fixtures::TemporaryDirectory directory;
  setenv("TEST_TMPDIR", (directory.path() + "/").c_str(), /*overwrite=*/1);
  return RUN_ALL_TESTS();
}

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  testing::GTEST_FLAG(death_test_style) = "threadsafe";
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kAbort);
  return RunTests();
}
