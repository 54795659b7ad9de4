#ifndef BASE_MUTEX_H_
#define BASE_MUTEX_H_

// The project's locks: abseil's, or the standard ones under ThreadSanitizer, which reports false
// races through abseil's. A waiting writer keeps new readers out: never take one reader lock twice
// on a thread.
//
// ABSL_GUARDED_BY says what a lock is for, REQUIRES that the caller of a function holds it, and
// `./run locks` sees to both.

#include "absl/base/thread_annotations.h"

#define REQUIRES(...) ABSL_EXCLUSIVE_LOCKS_REQUIRED(__VA_ARGS__)
#define REQUIRES_SHARED(...) ABSL_SHARED_LOCKS_REQUIRED(__VA_ARGS__)

#if defined(__SANITIZE_THREAD__)

#include <chrono>
#include <condition_variable>
#include <shared_mutex>

#include "absl/time/time.h"

class Mutex {
 public:
  void Lock() { mutex_.lock(); }
  void Unlock() { mutex_.unlock(); }
  void ReaderLock() { mutex_.lock_shared(); }
  void ReaderUnlock() { mutex_.unlock_shared(); }

 private:
  friend class CondVar;
  std::shared_mutex mutex_;
};

class CondVar {
 public:
  void Wait(Mutex* mutex) { condition_.wait(mutex->mutex_); }
  // True when the time ran out.
  bool WaitWithDeadline(Mutex* mutex, absl::Time deadline) {
    if (deadline == absl::InfiniteFuture()) {
      Wait(mutex);
      return false;
    }
    return condition_.wait_until(mutex->mutex_, absl::ToChronoTime(deadline)) ==
           std::cv_status::timeout;
  }
  void Signal() { condition_.notify_one(); }
  void SignalAll() { condition_.notify_all(); }

 private:
  std::condition_variable_any condition_;
};

class MutexLock {
 public:
  explicit MutexLock(Mutex* mutex) : mutex_(mutex) { mutex_->Lock(); }
  ~MutexLock() { mutex_->Unlock(); }
  MutexLock(const MutexLock&) = delete;
  MutexLock& operator=(const MutexLock&) = delete;

 private:
  Mutex* const mutex_;
};

class ReaderMutexLock {
 public:
  explicit ReaderMutexLock(Mutex* mutex) : mutex_(mutex) { mutex_->ReaderLock(); }
  ~ReaderMutexLock() { mutex_->ReaderUnlock(); }
  ReaderMutexLock(const ReaderMutexLock&) = delete;
  ReaderMutexLock& operator=(const ReaderMutexLock&) = delete;

 private:
  Mutex* const mutex_;
};

using WriterMutexLock = MutexLock;

#else

#include "absl/synchronization/mutex.h"

using Mutex = absl::Mutex;
using CondVar = absl::CondVar;
using MutexLock = absl::MutexLock;
using ReaderMutexLock = absl::ReaderMutexLock;
using WriterMutexLock = absl::WriterMutexLock;

#endif

#endif  // BASE_MUTEX_H_
