/*
 * Runs queued jobs one by one, on a thread of its own or, if that cannot be made, on the thread
 * that queues them. Both ways go through the same loop, which takes a job under the lock and runs
 * it without, so that jobs can queue others.
 */
#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"

#include <sys/resource.h>

#include <algorithm>
#include <cerrno>
#include <system_error>
#include <utility>

#include "base/logging.h"

namespace keyboard::decoder::concurrent {
namespace {

constexpr int kLowNiceness = 10;

// A thread begins with the priority of the one that made it, which the system may not let it raise.
void SetPriority(SingleThreadBackgroundWorker::Priority priority) {
  // On Linux, 0 means the calling thread, so this has to run on the worker's thread.
  const int niceness = getpriority(PRIO_PROCESS, 0);
  // Low turns 5 into 10 but keeps 15; normal turns 5 into 0 but keeps -5.
  const int wanted = priority == SingleThreadBackgroundWorker::Priority::kLow
                         ? std::max(niceness, kLowNiceness)
                         : std::min(niceness, 0);
  if (wanted != niceness && setpriority(PRIO_PROCESS, 0, wanted) != 0) {
    LOG(WARNING) << "A background worker keeps its priority: error " << errno;
  }
}

}  // namespace

SingleThreadBackgroundWorker::SingleThreadBackgroundWorker(Priority priority, size_t limit)
    : limit_(limit) {
  try {
    thread_ = std::thread([this, priority] {
      SetPriority(priority);
      RunJobs();
    });
  } catch (const std::system_error& error) {
    LOG(ERROR) << "A background worker gets no thread: " << error.what();
  }
}

SingleThreadBackgroundWorker::~SingleThreadBackgroundWorker() {
  {
    MutexLock lock(&mutex_);
    stopping_ = true;
    changed_.SignalAll();
  }
  if (thread_.joinable()) thread_.join();
}

bool SingleThreadBackgroundWorker::Enqueue(const std::function<void()>& job) {
  {
    MutexLock lock(&mutex_);
    // A limit of 0 refuses every job.
    if (stopping_ || queue_.size() >= limit_) return false;
    queue_.push_back(job);
    changed_.SignalAll();
    if (thread_.joinable() || caller_runs_) return true;
    caller_runs_ = true;
  }
  // The lock is released by now, as TakeJob acquires it. A job that queues another returns above,
  // and this loop picks the new one up.
  RunJobs();
  return true;
}

void SingleThreadBackgroundWorker::RunJobs() {
  std::function<void()> job;
  while (TakeJob(&job)) {
    job();
    job = nullptr;  // what it holds must not outlive its run
  }
}

bool SingleThreadBackgroundWorker::TakeJob(std::function<void()>* job) {
  MutexLock lock(&mutex_);
  while (queue_.empty()) {
    // Looked at when the queue is empty, so stopping still drains it. Clearing the flag under the
    // same lock lets the next caller take over without leaving a job behind.
    if (stopping_ || caller_runs_) {
      caller_runs_ = false;
      return false;
    }
    changed_.Wait(&mutex_);
  }
  *job = std::move(queue_.front());
  queue_.pop_front();
  return true;
}

}  // namespace keyboard::decoder::concurrent
