#include "absl/synchronization/mutex.h"

namespace {

// Unless told otherwise, Debian's abseil watches the order of locks: every lock takes several times
// as long, and an order that might deadlock one day ends the host's process. Tests turn it back on.
[[maybe_unused]] const bool lock_order_is_free = [] {
  absl::SetMutexDeadlockDetectionMode(absl::OnDeadlockCycle::kIgnore);
  return true;
}();

}  // namespace
