#ifndef SPEECH_TIV_UTILS_COMPUTE_POOL_H_
#define SPEECH_TIV_UTILS_COMPUTE_POOL_H_

#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>
#include <thread>
#include <vector>

namespace tiv {

// Threads that share a piece of work. The calling thread does the last part itself, so a pool of
// one shard has no thread and costs nothing. Parts of threads that could not be started are done by
// the caller, too.
//
// One caller at a time.
class ComputePool {
 public:
  explicit ComputePool(int32_t num_shards);
  ~ComputePool();
  ComputePool(const ComputePool&) = delete;
  ComputePool& operator=(const ComputePool&) = delete;

  int32_t num_shards() const { return num_shards_; }

  // Calls `work` with each shard from 0 on, side by side, and returns when all are done.
  void Run(const std::function<void(int32_t shard)>& work);

 private:
  void Work(int32_t shard);

  const int32_t num_shards_;
  std::mutex mutex_;
  std::condition_variable changed_;
  const std::function<void(int32_t)>* work_ = nullptr;
  int64_t round_ = 0;
  int32_t unfinished_ = 0;
  bool is_over_ = false;
  std::vector<std::thread> threads_;
};

}  // namespace tiv

#endif  // SPEECH_TIV_UTILS_COMPUTE_POOL_H_
