#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"

#include <sys/resource.h>

#include <cerrno>
#include <system_error>
#include <utility>

#include "base/logging.h"

namespace keyboard::decoder::concurrent {
namespace {

constexpr int kNiceness = 10;

// Typing comes first. A process that runs at a lower priority already may not raise it.
void LowerPriority() {
  if (getpriority(PRIO_PROCESS, 0) >= kNiceness) return;
  if (setpriority(PRIO_PROCESS, 0, kNiceness) != 0) {
    LOG(WARNING) << "A background worker keeps its priority: error " << errno;
  }
}

}  // namespace

SingleThreadBackgroundWorker::SingleThreadBackgroundWorker(size_t limit) : limit_(limit) {
  try {
    thread_ = std::thread([this] {
      LowerPriority();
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
    if (stopping_ || queue_.size() >= limit_) return false;
    queue_.push_back(job);
    changed_.SignalAll();
    if (thread_.joinable() || caller_runs_) return true;
    caller_runs_ = true;
  }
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
