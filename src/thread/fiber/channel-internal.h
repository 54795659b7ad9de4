#ifndef THREAD_FIBER_CHANNEL_INTERNAL_H_
#define THREAD_FIBER_CHANNEL_INTERNAL_H_

#include <cstddef>
#include <list>

#include "base/mutex.h"
#include "thread/fiber/select.h"

namespace thread::internal {

// A running select. It performs one case, its own thread or another one that meets it on a channel.
struct Selector {
  static constexpr int kNone = -1;

  Mutex mutex;
  CondVar condition;
  int picked = kNone;  // the index of the case performed
};

// One case of a running select.
struct Waiter {
  const Case* operation;
  int index;
  Selector* selector;
};

// A channel without the type of its values.
//
// Locks: first the channel's mutex, then those of one or two selectors, two by address. A selector
// is only touched under the mutex of a channel on which it waits, or by its own thread.
class ChannelState {
 public:
  explicit ChannelState(size_t capacity) : capacity_(capacity) {}
  ChannelState(const ChannelState&) = delete;
  ChannelState& operator=(const ChannelState&) = delete;

  // True when the waiter's select is done, through this case or another; otherwise the waiter may
  // have been queued.
  bool Try(Waiter* waiter, bool may_wait) {
    return waiter->operation->ok != nullptr ? TryRead(waiter, may_wait)
                                            : TryWrite(waiter, may_wait);
  }
  void CancelWait(Waiter* waiter);

  // No writer may be waiting or come later. Buffered values can still be read.
  void Close();

 protected:
  ~ChannelState() = default;

 private:
  virtual void Push(void* from) = 0;  // to the end of the buffer
  virtual void Pop(void* to) = 0;     // from its start
  virtual void Move(void* from, void* to) = 0;

  bool TryRead(Waiter* reader, bool may_wait);
  bool TryWrite(Waiter* writer, bool may_wait);
  void Notify(Waiter* waiter) REQUIRES(mutex_);

  const size_t capacity_;
  Mutex mutex_;
  size_t count_ ABSL_GUARDED_BY(mutex_) = 0;  // of buffered values
  bool closed_ ABSL_GUARDED_BY(mutex_) = false;
  std::list<Waiter*> waiting_readers_ ABSL_GUARDED_BY(mutex_);  // oldest first
  std::list<Waiter*> waiting_writers_ ABSL_GUARDED_BY(mutex_);
};

}  // namespace thread::internal

#endif  // THREAD_FIBER_CHANNEL_INTERNAL_H_
