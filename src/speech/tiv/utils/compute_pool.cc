/*
 * Hands out work in numbered rounds. Run publishes the function and a new round under the mutex,
 * does the shards that have no thread itself, and waits until the threads have counted
 * `unfinished_` down to zero; one condition variable carries both signals.
 */
#include "speech/tiv/utils/compute_pool.h"

#include <system_error>

#include "base/logging.h"

namespace tiv {

ComputePool::ComputePool(int32_t num_shards) : num_shards_(num_shards) {
  for (int32_t shard = 0; shard < num_shards - 1; ++shard) {
    try {
      threads_.emplace_back([this, shard] { Work(shard); });
    } catch (const std::system_error& error) {
      LOG(ERROR) << "Thread create failed: " << error.what() << "\n";
      break;
    }
  }
}

ComputePool::~ComputePool() {
  {
    const std::lock_guard<std::mutex> lock(mutex_);
    is_over_ = true;
  }
  changed_.notify_all();
  for (std::thread& thread : threads_) thread.join();
}

void ComputePool::Run(const std::function<void(int32_t)>& work) {
  const int32_t num_threads = threads_.size();
  if (num_threads > 0) {
    const std::lock_guard<std::mutex> lock(mutex_);
    work_ = &work;
    unfinished_ = num_threads;
    ++round_;
    changed_.notify_all();
  }
  // Threads hold shards 0 to num_threads - 1. With four shards and one thread started, the caller
  // does 1, 2 and 3.
  for (int32_t shard = num_threads; shard < num_shards_; ++shard) work(shard);
  if (num_threads == 0) return;
  std::unique_lock<std::mutex> lock(mutex_);
  changed_.wait(lock, [this] { return unfinished_ == 0; });
}

void ComputePool::Work(int32_t shard) {
  std::unique_lock<std::mutex> lock(mutex_);
  // Starting from 0 lets a thread that first locks after Run still see round 1.
  for (int64_t done = 0;; done = round_) {
    changed_.wait(lock, [this, done] { return is_over_ || round_ != done; });
    if (is_over_) return;
    const auto& work = *work_;
    lock.unlock();
    work(shard);
    lock.lock();
    if (--unfinished_ == 0) changed_.notify_all();
  }
}

}  // namespace tiv
