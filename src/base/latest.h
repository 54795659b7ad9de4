#ifndef BASE_LATEST_H_
#define BASE_LATEST_H_

#include <memory>
#include <utility>

#include "base/mutex.h"

// A value that is replaced as a whole while other threads read it: a reader keeps what it took.
template <typename T>
class Latest {
 public:
  Latest() : value_(std::make_shared<const T>()) {}

  // Never null.
  std::shared_ptr<const T> Get() const {
    MutexLock lock(&mutex_);
    return value_;
  }

  void Set(T value) {
    auto next = std::make_shared<const T>(std::move(value));
    MutexLock lock(&mutex_);
    value_.swap(next);
  }

 private:
  mutable Mutex mutex_;
  std::shared_ptr<const T> value_ ABSL_GUARDED_BY(mutex_);
};

#endif  // BASE_LATEST_H_
