#include "inputmethod/keyboard/decoder/base/touch-point-range.h"

#include <gtest/gtest.h>

namespace keyboard {
namespace decoder {
namespace {

TEST(TouchPointRangeTest, IsNarrowedWithinItsPoints) {
  TouchData data;
  for (int i = 0; i < 9; ++i) data.add_touch_points();
  const TouchPointRange range(&data, 1, 7, /*committed_count=*/2);
  const struct {
    int first, last;
    int first_index, size, committed_count;
  } kCases[] = {
      {0, 5, 1, 5, 2},   // without the last point
      {1, 6, 2, 5, 1},   // a committed point is gone
      {3, 99, 4, 3, 0},  // stays in the range, where the data goes on
      {-1, 2, 1, 2, 2}, {5, 4, 6, 0, 0},
  };
  for (const auto& c : kCases) {
    const TouchPointRange narrowed = range.Narrowed(c.first, c.last);
    EXPECT_EQ(narrowed.first_index(), c.first_index) << c.first;
    EXPECT_EQ(narrowed.size(), c.size) << c.first;
    EXPECT_EQ(narrowed.committed_count(), c.committed_count) << c.first;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
