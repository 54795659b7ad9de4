#ifndef INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_SINGLE_THREAD_BACKGROUND_WORKER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_SINGLE_THREAD_BACKGROUND_WORKER_H_

#include <cstddef>
#include <deque>
#include <functional>
#include <thread>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/concurrent/background-worker.h"

namespace keyboard::decoder::concurrent {

// Runs its jobs one after another, in the order in which they came, on a thread of its own.
//
// A job may queue others. Destruction, on another thread, first runs what is queued. When the
// system refuses the thread, jobs run where they are queued.
class SingleThreadBackgroundWorker : public BackgroundWorker {
 public:
  enum class Priority {
    kLow,     // typing comes first
    kNormal,  // typing waits for the jobs
  };

  // At most `limit` jobs may wait; the one that runs does not count.
  explicit SingleThreadBackgroundWorker(Priority priority = Priority::kLow, size_t limit = 50);
  ~SingleThreadBackgroundWorker() override;

  bool Enqueue(const std::function<void()>& job) override;

 private:
  void RunJobs();
  // Waits for a job; false when none is left and none is to be waited for.
  bool TakeJob(std::function<void()>* job);

  const size_t limit_;
  Mutex mutex_;
  CondVar changed_;
  std::deque<std::function<void()>> queue_ ABSL_GUARDED_BY(mutex_);
  bool stopping_ ABSL_GUARDED_BY(mutex_) = false;
  // For want of a thread, one that queued a job runs the queue.
  bool caller_runs_ ABSL_GUARDED_BY(mutex_) = false;
  std::thread thread_;  // last: it uses the others
};

}  // namespace keyboard::decoder::concurrent

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CONCURRENT_SINGLE_THREAD_BACKGROUND_WORKER_H_
