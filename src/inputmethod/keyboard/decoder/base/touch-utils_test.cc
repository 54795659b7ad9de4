/*
 * Checks how touch points are cut into strokes, how strokes grow with their input, and how taps
 * are moved by a table of offsets. Inputs are short strings of letters, and strokes are compared
 * by their serialized bytes. The central claim is that strokes extended step by step equal those
 * split from the same points at once. Fixed cases pin down the segment borders, the refusals and
 * the table cells.
 */
#include "inputmethod/keyboard/decoder/base/touch-utils.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace keyboard {
namespace decoder {
namespace {

// One point for each letter: d(own), u(p), m(ove), c(ancel).
TouchData Points(std::string_view actions, bool is_gesture = false) {
  TouchData data;
  data.set_is_gesture(is_gesture);
  for (const char action : actions) {
    TouchPoint* point = data.add_touch_points();
    point->set_action(action == 'd'   ? ACTION_DOWN
                      : action == 'u' ? ACTION_UP
                      : action == 'm' ? ACTION_MOVE
                                      : ACTION_CANCEL);
    // The size already counts the new point, so x runs 10, 20, 30 and the points of a string
    // differ in place.
    point->set_x(10 * data.touch_points_size());
    point->set_y(5);
  }
  return data;
}

std::string Describe(const std::vector<TouchData>& strokes) {
  std::string text;
  for (const TouchData& stroke : strokes) text += stroke.SerializeAsString() + "|";
  return text;
}

TEST(TouchUtilsTest, SplitsIntoStrokes) {
  // A move or cancel makes the down before it the start of a gesture: in "dddcud" the third d
  // leaves the taps for DCU, which the up ends.
  const struct {
    const char* actions;
    bool is_gesture;
    const char* segments;  // the points of each, gestures in capitals
  } kCases[] = {
      {"", false, ""},
      {"du", false, "du"},
      {"dmmudu", false, "DMMU du"},
      {"dddcud", false, "dd DCU d"},
      {"dmudm", false, "DMU DM"},
      {"dddd", false, "dddd"},
      {"mmu", true, "MMU"},
      {"dmdmud", true, "DMDMU d"},  // the second down belongs to the gesture
      {"d", true, "D"},
  };
  for (const auto& c : kCases) {
    const TouchData data = Points(c.actions, c.is_gesture);
    std::string segments;
    // Runs on across segments, since a segment tells its end but not its start.
    int start = 0;
    for (const TouchSegment& segment : SplitTouchPointSegments(TouchPointRange(&data))) {
      if (start > 0) segments += ' ';
      for (; start < segment.end; ++start) {
        segments += segment.is_gesture ? std::toupper(c.actions[start]) : c.actions[start];
      }
    }
    EXPECT_EQ(segments, c.segments) << c.actions;
  }
}

TEST(TouchUtilsTest, GrownStrokesEqualThoseSplitAtOnce) {
  spatial_model::UnwarpingOffsetsTable table;
  for (int r = 0; r < 3; ++r) {
    auto* row = table.add_rows();
    for (int c = 0; c < 4; ++c) {
      row->add_x_offsets(0.01f * (c + 1));
      row->add_y_offsets(-0.02f * r);
    }
  }
  // The C++ standard fixes this engine's sequence, so each run of the test draws the same strings
  // and the count at the end is stable.
  std::mt19937 random(1);
  int extended = 0;
  for (int run = 0; run < 300; ++run) {
    std::string actions;
    for (int i = 0; i < 12; ++i) actions += "ddddmmuc"[random() % 8];
    const TouchData data = Points(actions, run % 5 == 0);
    std::vector<TouchData> strokes;
    for (int size = 1; size <= data.touch_points_size(); size += 1 + random() % 3) {
      const TouchPointRange range(&data, 0, size);
      if (AppendTouchDataAndUnwarp(&strokes, range, table, 130, 20)) {
        ++extended;
      } else {
        // Growth can regroup old points: once "dd" becomes "ddm", the second d belongs to a
        // gesture, so the old strokes are of no use.
        strokes.clear();
        ASSERT_TRUE(AppendTouchDataAndUnwarp(&strokes, range, table, 130, 20));
      }
      std::vector<TouchData> at_once;
      SplitIntoTouchData(range, 0, &at_once);
      for (TouchData& stroke : at_once) {
        for (TouchPoint& point : *stroke.mutable_touch_points()) {
          UnwarpTouchPoint(table, 130, 20, &point);
        }
      }
      ASSERT_EQ(Describe(strokes), Describe(at_once)) << actions << " " << size;
      // The same range again must add nothing, and must not move the taps a second time.
      ASSERT_TRUE(AppendTouchDataAndUnwarp(&strokes, range, table, 130, 20));
      ASSERT_EQ(Describe(strokes), Describe(at_once));
    }
  }
  EXPECT_GT(extended, 1000);  // most of them
}

TEST(TouchUtilsTest, RefusesAnotherInput) {
  TouchData data = Points("ddd");
  for (TouchPoint& point : *data.mutable_touch_points()) point.set_y(-1);
  // With x and y both -1 this point has no position; the first one, at x 10, still has.
  data.mutable_touch_points(1)->set_x(-1);
  std::vector<TouchData> strokes;
  SplitIntoTouchData(TouchPointRange(&data), 0, &strokes);
  EXPECT_TRUE(AppendTouchData(&strokes, TouchPointRange(&data)));
  EXPECT_FALSE(AppendTouchData(&strokes, TouchPointRange(&data, 0, 2)));
  // The strokes hold their own copies, so a change to the data makes the two differ. A code counts
  // where it is the only sign of what was tapped.
  data.mutable_touch_points(0)->set_tapped_code('x');  // has a position
  EXPECT_TRUE(AppendTouchData(&strokes, TouchPointRange(&data)));
  data.mutable_touch_points(1)->set_tapped_code('x');
  EXPECT_FALSE(AppendTouchData(&strokes, TouchPointRange(&data)));
}

TEST(TouchUtilsTest, UnwarpsTapsOnTheKeyboard) {
  spatial_model::UnwarpingOffsetsTable table;
  for (const float y : {0.1f, 0.2f}) {
    auto* row = table.add_rows();
    for (const float x : {0.01f, 0.02f, 0.03f}) row->add_x_offsets(x);
    row->add_y_offsets(y);
    row->add_y_offsets(y);
    if (y < 0.15f) row->add_y_offsets(y);  // the second row is cut
  }
  // Three columns over a width of 100 put 49 in column 0, 50 in column 1 and 100 in column 2: 50 -
  // 0.02 * 100 = 48. Likewise y 199 is in row 0 and 200 in row 1, giving 200 - 0.2 * 200 = 160. At
  // (100, 200) the y offset is missing, and x stays as well.
  const struct {
    float x, y;
    TouchAction action;
    float new_x, new_y;
  } kCases[] = {
      {0, 0, ACTION_DOWN, -1, -20},
      {49, 199, ACTION_DOWN, 48, 179},
      {50, 0, ACTION_DOWN, 48, -20},
      {100, 0, ACTION_DOWN, 97, -20},
      {50, 200, ACTION_DOWN, 48, 160},
      {100, 200, ACTION_DOWN, 100, 200},
      {50, 0, ACTION_UP, 50, 0},
      {101, 0, ACTION_DOWN, 101, 0},
      {-INFINITY, 0, ACTION_DOWN, -INFINITY, 0},
  };
  for (const auto& c : kCases) {
    TouchPoint point;
    point.set_x(c.x);
    point.set_y(c.y);
    point.set_action(c.action);
    UnwarpTouchPoint(table, 100, 200, &point);
    EXPECT_FLOAT_EQ(point.x(), c.new_x) << c.x << " " << c.y;
    EXPECT_FLOAT_EQ(point.y(), c.new_y) << c.x << " " << c.y;
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
