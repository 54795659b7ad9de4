/*
 * Fills both caches past their limit and checks which states are dropped, which lists are replaced
 * and what a tie in work does.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/prediction-cache.h"

#include <gtest/gtest.h>

namespace keyboard {
namespace decoder {
namespace {

TEST(PredictionCacheTest, ForgetsTheStateUnusedForLongest) {
  PredictionCache<int32_t> cache(2);
  cache.Insert(7, {{1, 0.5f}});
  cache.Insert(8, {});
  // This lookup moves 7 ahead of 8, so the insertion of 9 drops 8.
  ASSERT_NE(cache.Lookup(7), nullptr);
  cache.Insert(9, {});
  EXPECT_EQ(cache.Lookup(8), nullptr);
  cache.Insert(7, {{2, 1}});
  EXPECT_EQ(cache.Size(), 2);
  ASSERT_NE(cache.Lookup(7), nullptr);
  EXPECT_EQ(cache.Lookup(7)->front().first, 2);
  EXPECT_NE(cache.Lookup(9), nullptr);
}

TEST(WorkCacheTest, ForgetsTheStateThatTookTheLeastWork) {
  WorkCache<int32_t> cache(3);
  cache.Pin(0)->push_back(5);
  EXPECT_NE(cache.Insert(1, 10, {1}), nullptr);
  EXPECT_NE(cache.Insert(2, 20, {2}), nullptr);
  // The cache is full with 0, 1 and 2, and a tie with the least work, 10 against 10, is not
  // admitted.
  EXPECT_EQ(cache.Insert(3, 10, {3}), nullptr);
  EXPECT_NE(cache.Insert(3, 11, {3}), nullptr);
  EXPECT_EQ(cache.Find(1), nullptr);
  EXPECT_NE(cache.Insert(2, 30, {4}), nullptr);  // in place of its own
  for (const int32_t state : {0, 2, 3}) EXPECT_NE(cache.Find(state), nullptr) << state;
  EXPECT_EQ(cache.Find(2)->front(), 4);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
