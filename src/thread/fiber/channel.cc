/*
 * Matches reads with writes under the channel's mutex, directly between two selects or through the
 * buffer. Each attempt claims the selectors involved, transfers the value, and then ends the
 * claims with Notify, which records the case and wakes the owner. A waiter whose select finished
 * elsewhere may still be queued; claiming it fails, and its own thread removes it with CancelWait.
 */
#include "thread/fiber/channel.h"

#include <algorithm>
#include <functional>

#include "base/logging.h"

namespace thread::internal {
namespace {

// Locks the waiter's selector, unless that has picked a case already. The compiler cannot follow
// claims: they pass from function to function, two at a time.
bool Claim(Waiter* waiter) ABSL_NO_THREAD_SAFETY_ANALYSIS {
  waiter->selector->mutex.Lock();
  // On true the mutex stays locked, and the caller must end the claim with Notify or Unclaim.
  if (waiter->selector->picked == Selector::kNone) return true;
  waiter->selector->mutex.Unlock();
  return false;
}

void Unclaim(Waiter* waiter) ABSL_NO_THREAD_SAFETY_ANALYSIS { waiter->selector->mutex.Unlock(); }

// Finds a partner on the other side of the channel and claims both; null when there is none.
Waiter* ClaimPair(const std::list<Waiter*>& partners, Waiter* waiter) {
  for (Waiter* partner : partners) {
    // A select may both read and write this channel; pairing it with itself would lock one mutex
    // twice.
    if (partner->selector == waiter->selector) continue;
    // One order for all threads: two selects that meet on two channels at once could otherwise
    // each hold the mutex the other needs.
    const bool partner_first = std::less<>()(partner->selector, waiter->selector);
    Waiter* const first = partner_first ? partner : waiter;
    Waiter* const second = partner_first ? waiter : partner;
    if (!Claim(first)) continue;
    if (Claim(second)) return partner;
    Unclaim(first);
  }
  return nullptr;
}

}  // namespace

// Ends a claim: the waiter's case was performed.
void ChannelState::Notify(Waiter* waiter) {
  CHECK_EQ(waiter->selector->picked, Selector::kNone) << "Double-notifing selector";
  waiting_readers_.remove(waiter);
  waiting_writers_.remove(waiter);
  // Signalled before unlocking, since the selector lives on its owner's stack and may be gone once
  // the owner can lock it.
  waiter->selector->picked = waiter->index;
  waiter->selector->condition.Signal();
  Unclaim(waiter);
}

bool ChannelState::TryRead(Waiter* reader, bool may_wait) {
  MutexLock lock(&mutex_);
  if (count_ > 0) {
    // Another channel has completed this select, so the value stays in the buffer.
    if (!Claim(reader)) return true;
    Pop(reader->operation->value);
    --count_;
    *reader->operation->ok = true;
    Notify(reader);
    // The freed place goes to the oldest writer still undecided, which find_if leaves claimed. The
    // reader was notified first, so a write case of its own select fails the claim here instead of
    // locking its mutex again.
    const auto writer = std::find_if(waiting_writers_.begin(), waiting_writers_.end(), Claim);
    if (writer != waiting_writers_.end()) {
      Push((*writer)->operation->value);
      ++count_;
      Notify(*writer);
    }
    return true;
  }

  if (Waiter* const writer = ClaimPair(waiting_writers_, reader)) {
    // Both values must be moved before Notify, after which their owners may return and destroy
    // them.
    Move(writer->operation->value, reader->operation->value);
    *reader->operation->ok = true;
    Notify(reader);
    Notify(writer);
    return true;
  }
  // No pair can also mean that the reader itself is done; this claim tells the two apart.
  if (!Claim(reader)) return true;
  if (closed_) {
    *reader->operation->ok = false;
    Notify(reader);
    return true;
  }
  if (may_wait) waiting_readers_.push_back(reader);
  Unclaim(reader);
  return false;
}

bool ChannelState::TryWrite(Waiter* writer, bool may_wait) {
  MutexLock lock(&mutex_);
  CHECK(!closed_) << "Calling Write() on closed channel";
  // Readers queue only while the buffer is empty, so a direct handover overtakes no earlier value.
  if (Waiter* const reader = ClaimPair(waiting_readers_, writer)) {
    Move(writer->operation->value, reader->operation->value);
    *reader->operation->ok = true;
    Notify(reader);
    Notify(writer);
    return true;
  }
  if (!Claim(writer)) return true;
  if (count_ < capacity_) {
    Push(writer->operation->value);
    ++count_;
    Notify(writer);
    return true;
  }
  if (may_wait) waiting_writers_.push_back(writer);
  Unclaim(writer);
  return false;
}

void ChannelState::CancelWait(Waiter* waiter) {
  MutexLock lock(&mutex_);
  waiting_readers_.remove(waiter);
  waiting_writers_.remove(waiter);
}

void ChannelState::Close() {
  MutexLock lock(&mutex_);
  CHECK(!closed_) << "Calling Close() on closed channel";
  CHECK(waiting_writers_.empty()) << "Calling Close() on channel with blocked writers";
  closed_ = true;
  // A copy, because Notify removes the reader from the list being walked.
  for (Waiter* reader : std::list<Waiter*>(waiting_readers_)) {
    if (!Claim(reader)) continue;
    *reader->operation->ok = false;
    Notify(reader);
  }
}

}  // namespace thread::internal
