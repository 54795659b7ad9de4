/*
 * Checks that a promise hands over its first value even when it is destroyed before the reading,
 * and that one destroyed without a value ends the wait with false.
 */
#include "inputmethod/keyboard/decoder/concurrent/promise.h"

#include <gtest/gtest.h>

#include <string>

namespace keyboard::decoder::concurrent {
namespace {

TEST(PromiseTest, KeepsItsFirstValueAfterItsEnd) {
  auto promise = std::make_unique<Deferred<std::string>>();
  auto future = promise->GetFuture();
  ASSERT_TRUE(future.ok());
  EXPECT_EQ(promise->GetFuture().status().ToString(),
            "generic::resource_exhausted: Promise has already been made, only allow one");
  EXPECT_TRUE(promise->Fulfill("first").ok());
  EXPECT_EQ(promise->Fulfill("second").ToString(),
            "generic::failed_precondition: Promise has already been fulfilled");
  // Nobody has read yet: the value sits in the channel's single slot, and the future's share in
  // the channel keeps it alive.
  promise.reset();

  std::string value;
  EXPECT_TRUE((*future)->WaitFulfilled(&value));
  EXPECT_EQ(value, "first");
}

TEST(PromiseTest, ABrokenPromiseEndsTheWaiting) {
  auto promise = std::make_unique<Deferred<std::string>>();
  auto future = std::move(promise->GetFuture()).value();
  promise.reset();
  std::string value;
  EXPECT_FALSE(future->WaitFulfilled(&value));
}

}  // namespace
}  // namespace keyboard::decoder::concurrent
