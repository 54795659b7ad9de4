/*
 * Tries the cases in random order and, if none is ready, sleeps until another thread performs one
 * or the deadline passes. Selector and waiters live on this stack, so no channel may still refer
 * to them on return.
 */
#include "thread/fiber/select.h"

#include <algorithm>
#include <random>

#include "absl/container/inlined_vector.h"
#include "base/logging.h"
#include "thread/fiber/channel-internal.h"

namespace thread {

int Select(absl::Span<const Case> cases) {
  CHECK_GT(cases.size(), 0u) << "No cases provided";
  return SelectUntil(nullptr, absl::InfiniteFuture(), cases);
}

int SelectUntil(util::Clock* clock, absl::Time deadline, absl::Span<const Case> cases) {
  internal::Selector selector;
  absl::InlinedVector<internal::Waiter, 4> waiters;
  // The index is taken before the shuffle and so stays the caller's. The vector must not grow
  // later, as channels keep pointers to its elements.
  for (const Case& c : cases) waiters.push_back({&c, static_cast<int>(waiters.size()), &selector});
  if (cases.size() > 1) {
    thread_local std::minstd_rand random(std::random_device{}());
    std::shuffle(waiters.begin(), waiters.end(), random);
  }

  const bool may_wait = deadline != absl::InfinitePast();
  const auto tried = std::find_if(waiters.begin(), waiters.end(), [may_wait](auto& waiter) {
    return waiter.operation->channel->Try(&waiter, may_wait);
  });

  // No valid index and not kNone: with three cases it is 3.
  const int none = static_cast<int>(cases.size());
  if (tried == waiters.end()) {
    MutexLock lock(&selector.mutex);
    const auto picked = [&selector] { return selector.picked != internal::Selector::kNone; };
    if (may_wait) {
      (clock != nullptr ? clock : util::RealClock())
          ->WaitForCondition(&selector.mutex, &selector.condition, picked, deadline);
    }
    // Marks the select as over, so that a partner arriving from now on fails to claim it.
    if (!picked()) selector.picked = none;
  }
  // Waits until whoever performed a case has let go of the selector.
  if (may_wait) {
    // Only the cases before the one that ended the search can have been queued.
    for (auto waiter = waiters.begin(); waiter != tried; ++waiter) {
      waiter->operation->channel->CancelWait(&*waiter);
    }
  }
  MutexLock lock(&selector.mutex);
  return selector.picked == none ? -1 : selector.picked;
}

}  // namespace thread
