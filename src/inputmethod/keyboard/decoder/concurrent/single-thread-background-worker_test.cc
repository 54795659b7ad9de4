/*
 * Checks the worker's order, limit, shutdown and fallback without a thread, and the wrapper that
 * lets a job own a promise. Channels without a buffer hold jobs at known points, so the results do
 * not hang on timing.
 */
#include "inputmethod/keyboard/decoder/concurrent/single-thread-background-worker.h"

#include <gtest/gtest.h>
#include <pthread.h>
#include <sys/resource.h>

#include <algorithm>
#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/concurrent/promise.h"
#include "util/functional/callable_once.h"

namespace keyboard::decoder::concurrent {
namespace {

using util::functional::SharedCallWrapperAtMostOnce;
using Priority = SingleThreadBackgroundWorker::Priority;

// A job that answers with `value`, and the future of its answer.
std::pair<std::function<void()>, std::unique_ptr<Future<int>>> Answering(int value) {
  auto promise = std::make_unique<Deferred<int>>();
  auto future = std::move(promise->GetFuture()).value();
  // std::function needs a callable that can be copied, which a lambda owning a unique_ptr is not;
  // the wrapper makes it so.
  return {SharedCallWrapperAtMostOnce(
              [promise = std::move(promise), value] { EXPECT_TRUE(promise->Fulfill(value).ok()); }),
          std::move(future)};
}

TEST(BackgroundWorkerTest, RunsAllJobsInOrderBeforeItEnds) {
  std::vector<int> order;
  int niceness = 0, value;
  thread::Channel<int> queued(0);
  {
    // The end of this scope joins the thread, after which the results can be read without a lock.
    SingleThreadBackgroundWorker worker;
    EXPECT_TRUE(worker.Enqueue([&] {
      niceness = getpriority(PRIO_PROCESS, 0);
      for (int i = 0; i < 20; ++i) EXPECT_TRUE(worker.Enqueue([&order, i] { order.push_back(i); }));
      ChannelWrite(&queued, 1);
    }));
    // Without this wait the worker could begin to stop while the first job is still queueing, and
    // would refuse the rest.
    ChannelRead(&queued, &value);
  }
  EXPECT_GE(niceness, 10);
  ASSERT_EQ(order.size(), 20u);
  EXPECT_TRUE(std::is_sorted(order.begin(), order.end()));
}

TEST(BackgroundWorkerTest, RefusesWhatDoesNotFit) {
  SingleThreadBackgroundWorker worker(Priority::kLow, 2);
  thread::Channel<int> started(0), go_on(0);
  int value;
  EXPECT_TRUE(worker.Enqueue([&] {
    int received;
    ChannelWrite(&started, 1);
    ChannelRead(&go_on, &received);
  }));
  ChannelRead(&started, &value);  // the running job no longer counts

  std::vector<std::unique_ptr<Future<int>>> futures;
  for (int i = 0; i < 3; ++i) {
    // Both go at the end of the round, so a refused job has no copy left and its promise breaks.
    auto [job, future] = Answering(i);
    EXPECT_EQ(worker.Enqueue(job), i < 2);
    futures.push_back(std::move(future));
  }
  EXPECT_FALSE(futures[2]->WaitFulfilled(&value));  // the refused job has let go of its promise
  // Until now the first job was held up, so jobs 0 and 1 filled the queue of two and job 2 was
  // refused.
  ChannelWrite(&go_on, 1);
  for (int i = 0; i < 2; ++i) {
    EXPECT_TRUE(futures[i]->WaitFulfilled(&value));
    EXPECT_EQ(value, i);
  }
  EXPECT_FALSE(SingleThreadBackgroundWorker(Priority::kLow, 0).Enqueue([] {}));
}

TEST(BackgroundWorkerTest, DoesTheWorkItselfWithoutAThread) {
  pthread_attr_t usual, impossible;
  ASSERT_EQ(pthread_getattr_default_np(&usual), 0);
  ASSERT_EQ(pthread_getattr_default_np(&impossible), 0);
  // A stack this large cannot be had, and std::thread uses the default attributes, so its
  // constructor throws. The shift keeps the size a multiple of the page size.
  ASSERT_EQ(pthread_attr_setstacksize(&impossible, ~size_t{0} << 24), 0);
  ASSERT_EQ(pthread_setattr_default_np(&impossible), 0);
  SingleThreadBackgroundWorker worker(Priority::kLow, 2);
  ASSERT_EQ(pthread_setattr_default_np(&usual), 0);

  std::vector<int> order;
  // The inner call just queues its job, as a caller is already running the queue; hence 1 comes
  // before 2, and both are done when the outer call returns.
  EXPECT_TRUE(worker.Enqueue([&] {
    EXPECT_TRUE(worker.Enqueue([&] { order.push_back(2); }));
    order.push_back(1);
  }));
  EXPECT_EQ(order, std::vector<int>({1, 2}));
  EXPECT_TRUE(worker.Enqueue([&] { order.push_back(3); }));
  EXPECT_EQ(order.size(), 3u);
}

TEST(CallableOnceTest, ASecondCallEndsTheProcess) {
  const SharedCallWrapperAtMostOnce job([] {});
  // Copies share the one permitted call, so calling the original uses up this one too.
  const auto copy = job;
  job();
  EXPECT_DEATH(copy(), "Functor was already called");
}

}  // namespace
}  // namespace keyboard::decoder::concurrent
