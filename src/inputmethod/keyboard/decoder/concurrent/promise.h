#ifndef INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_PROMISE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_PROMISE_H_

#include <memory>
#include <utility>

#include "base/mutex.h"
#include "thread/fiber/channel.h"
#include "util/task/statusor.h"

namespace keyboard::decoder::concurrent {

// The receiving end of a Deferred, which it may outlive.
template <typename T>
class Future {
 public:
  explicit Future(std::shared_ptr<thread::Channel<T>> channel) : channel_(std::move(channel)) {}

  // Waits for the value; false when the promise went without keeping its word.
  bool WaitFulfilled(T* value) { return thread::ChannelRead(channel_.get(), value); }

 private:
  const std::shared_ptr<thread::Channel<T>> channel_;
};

// A promise of one value, given by one thread to another.
template <typename T>
class Deferred {
 public:
  Deferred() : channel_(std::make_shared<thread::Channel<T>>(1)) {}
  ~Deferred() {
    MutexLock lock(&mutex_);
    if (!fulfilled_) channel_->Close();
  }
  Deferred(const Deferred&) = delete;
  Deferred& operator=(const Deferred&) = delete;

  // To be called once.
  util::StatusOr<std::unique_ptr<Future<T>>> GetFuture() {
    MutexLock lock(&mutex_);
    if (std::exchange(future_made_, true)) {
      return util::MakeResourceExhaustedError("Promise has already been made, only allow one");
    }
    return std::make_unique<Future<T>>(channel_);
  }

  // The first value counts.
  util::Status Fulfill(T value) {
    MutexLock lock(&mutex_);
    if (std::exchange(fulfilled_, true)) {
      return util::MakeFailedPreconditionError("Promise has already been fulfilled");
    }
    thread::ChannelWrite(channel_.get(), std::move(value));
    channel_->Close();
    return util::Status();
  }

 private:
  const std::shared_ptr<thread::Channel<T>> channel_;
  Mutex mutex_;
  bool fulfilled_ ABSL_GUARDED_BY(mutex_) = false;
  bool future_made_ ABSL_GUARDED_BY(mutex_) = false;
};

}  // namespace keyboard::decoder::concurrent

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_PROMISE_H_
