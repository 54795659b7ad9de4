#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"

#include <sys/resource.h>

#include <cerrno>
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

SingleThreadBackgroundWorker::SingleThreadBackgroundWorker(size_t limit)
    : limit_(limit), thread_([this] { Run(); }) {}

SingleThreadBackgroundWorker::~SingleThreadBackgroundWorker() {
  {
    MutexLock lock(&mutex_);
    stopping_ = true;
    changed_.SignalAll();
  }
  thread_.join();
}

bool SingleThreadBackgroundWorker::Enqueue(const std::function<void()>& job) {
  MutexLock lock(&mutex_);
  if (stopping_ || queue_.size() >= limit_) return false;
  queue_.push_back(job);
  changed_.SignalAll();
  return true;
}

void SingleThreadBackgroundWorker::Run() {
  LowerPriority();
  std::function<void()> job;
  while (TakeJob(&job)) {
    job();
    job = nullptr;  // what it holds must not outlive its run
  }
}

bool SingleThreadBackgroundWorker::TakeJob(std::function<void()>* job) {
  MutexLock lock(&mutex_);
  while (queue_.empty()) {
    if (stopping_) return false;
    changed_.Wait(&mutex_);
  }
  *job = std::move(queue_.front());
  queue_.pop_front();
  return true;
}

}  // namespace keyboard::decoder::concurrent
