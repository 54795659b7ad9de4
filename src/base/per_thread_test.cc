/*
 * Checks when per-thread values are released, what happens when the slots run out, and that values
 * start afresh for a new thread or owner. The chain test links six keys through their destructors:
 * a value in the last slot makes one destructor after another fill the slot before it, so the
 * length of released tells how many passes were made. The ThreadLocal test counts live Counted
 * objects while a thread ends and an owner goes away.
 */
#include "base/per_thread.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

namespace {

PerThreadKey chained_keys[6];
std::vector<int> released;  // by the one thread that fills the chain

// Leaves a value in the slot before, which is looked at in the next pass only.
template <int kSlot>
void ReleaseAndGoOn(void*) {
  released.push_back(kSlot);
  if (kSlot > 0) *PerThreadGet(chained_keys[kSlot - 1]) = &released;
}

TEST(PerThreadTest, ReleasesWhatDestructorsLeaveInAtMostFourPasses) {
  PerThreadEnsureKey(&chained_keys[0], ReleaseAndGoOn<0>);
  PerThreadEnsureKey(&chained_keys[1], ReleaseAndGoOn<1>);
  PerThreadEnsureKey(&chained_keys[2], ReleaseAndGoOn<2>);
  PerThreadEnsureKey(&chained_keys[3], ReleaseAndGoOn<3>);
  PerThreadEnsureKey(&chained_keys[4], ReleaseAndGoOn<4>);
  PerThreadEnsureKey(&chained_keys[5], ReleaseAndGoOn<5>);
  std::thread([] { *PerThreadGet(chained_keys[5]) = &released; }).join();
  // The fourth pass releases slot 2, whose destructor fills slot 1; no fifth pass comes for that,
  // so 1 and 0 are missing.
  EXPECT_EQ(released, (std::vector<int>{5, 4, 3, 2}));
  EXPECT_EQ(*PerThreadGet(chained_keys[5]), nullptr);
}

TEST(PerThreadTest, RunsOutOfSlots) {
  const auto allocate = [] {
    std::vector<PerThreadKey> keys(kPerThreadSlots);
    for (PerThreadKey& key : keys) {
      PerThreadEnsureKey(&key, nullptr);
      if (key == kPerThreadSlots - 1) std::fputs("the last one\n", stderr);
    }
  };
  EXPECT_DEATH(allocate(),
               "the last one\n.*Check next_free_key < kPerThreadSlots failed: too many "
               "PerThread keys in use");
}

struct Counted {
  Counted() { ++alive; }
  ~Counted() { --alive; }
  static std::atomic<int> alive;
  int value = 0;
};
std::atomic<int> Counted::alive{0};

TEST(ThreadLocalTest, ValuesGoWithTheirThreadOrTheirOwner) {
  auto first = std::make_unique<ThreadLocal<Counted>>();
  ThreadLocal<Counted> second;
  ThreadLocal<int> seven([] { return std::make_shared<int>(7); });
  first->Get()->value = 1;
  second.Get()->value = 2;
  std::thread([&] {
    EXPECT_EQ(first->Get()->value, 0);
    EXPECT_EQ(second.Get()->value, 0);
    EXPECT_EQ(*seven.Get(), 7);
    // Two for this thread and two for the main one; seven holds an int and is not counted.
    EXPECT_EQ(Counted::alive, 4);
  }).join();
  EXPECT_EQ(Counted::alive, 2);

  first.reset();
  EXPECT_EQ(Counted::alive, 1);
  ThreadLocal<Counted> third;  // in the place of the first
  // The 1 that first had stored on this thread must not show through.
  EXPECT_EQ(third.Get()->value, 0);
  EXPECT_EQ(second.Get()->value, 2);
}

}  // namespace
