#ifndef THREAD_FIBER_SELECT_H_
#define THREAD_FIBER_SELECT_H_

#include "absl/time/time.h"
#include "absl/types/span.h"
#include "util/time/clock.h"

namespace thread {

namespace internal {
class ChannelState;
}

// A read or a write that a select may perform; a channel makes it (channel.h).
struct Case {
  internal::ChannelState* channel;
  void* value;  // where a value read goes, or a value written comes from
  bool* ok;     // of a read: whether a value came, or the channel was closed and empty; else null
};

// Waits until one of the cases can be performed, performs it and returns its index. Among several
// that are ready, chance decides.
int Select(absl::Span<const Case> cases);

// Waits for one of the cases until a deadline, after which it returns -1. The infinite past
// performs only what is ready now. Without a clock the real one counts.
int SelectUntil(util::Clock* clock, absl::Time deadline, absl::Span<const Case> cases);

}  // namespace thread

#endif  // THREAD_FIBER_SELECT_H_
