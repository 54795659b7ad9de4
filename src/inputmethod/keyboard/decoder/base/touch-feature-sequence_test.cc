/*
 * Checks the merging of points, the shape features and the scores of strokes against values worked
 * out by hand. The last test feeds random strokes point by point and compares the outcome with a
 * single run over the whole, which guards the number of points that a rerun redoes.
 */
#include "inputmethod/keyboard/decoder/base/touch-feature-sequence.h"

#include <gtest/gtest.h>

#include <cmath>
#include <random>

#include "testing/typing.h"

namespace keyboard {
namespace decoder {
namespace {

// Points beyond the given actions are moves, so a trace without actions is a gesture still in
// progress. The pointer is left at its default of 0, the one that the tests ask for.
TouchData Trace(const std::vector<Point>& points, const std::vector<TouchAction>& actions = {}) {
  TouchData data;
  data.set_is_gesture(true);
  for (size_t i = 0; i < points.size(); ++i) {
    TouchPoint* point = data.add_touch_points();
    point->set_x(points[i].x);
    point->set_y(points[i].y);
    point->set_time(10 * i);
    point->set_action(i < actions.size() ? actions[i] : ACTION_MOVE);
  }
  return data;
}

TEST(TouchFeatureSequenceTest, MergesClosePointsOfAGesture) {
  // The second point is 5 from the first, below 6, and is dropped. The path then runs straight to
  // the third: about 9.49, not 5 + 5.
  TouchFeatureSequence dropped(Trace({{0, 0}, {3, 4}, {3, 9}}), 0, 6);
  ASSERT_EQ(dropped.size(), 2);
  EXPECT_FLOAT_EQ(dropped.points()[1].path_length, std::hypot(3, 9));

  // The same short step counts when it lifts the finger: the one stored point moves to its place.
  TouchFeatureSequence lifted(Trace({{0, 0}, {3, 4}}, {ACTION_DOWN, ACTION_UP}), 0, 6);
  ASSERT_EQ(lifted.size(), 1);
  EXPECT_EQ(lifted.points()[0].x, 3);
  EXPECT_EQ(lifted.points()[0].path_length, 5);
  EXPECT_FALSE(lifted.IsGestureInProgress());
}

TEST(TouchFeatureSequenceTest, FindsCornersAndPauses) {
  // Right, then down, with a rest on the way.
  TouchData data =
      Trace({{0, 0}, {50, 0}, {100, 0}, {150, 0}, {150, 50}, {150, 100}, {150, 150}, {150, 200}});
  // The times now run 30, 40, 350, 360, 370, so points 4 and 5 both have 320 between their
  // neighbours; the earlier of equal peaks is the pause.
  for (int i = 5; i < 8; ++i) data.mutable_touch_points(i)->set_time(300 + 10 * i);
  TouchFeatureSequence sequence(data, 0, 0);
  sequence.Compute(*Keyboard::Create(fixtures::QwertyLayout()), DecoderParams());
  const auto& points = sequence.points();
  EXPECT_FLOAT_EQ(points[1].direction, 0);
  EXPECT_FLOAT_EQ(points[3].direction, M_PI / 4);
  EXPECT_FLOAT_EQ(points[6].direction, M_PI / 2);
  // The direction turns from 0 over pi / 4 to pi / 2, so points 2 and 4 have a curvature of pi / 4
  // and point 3 stands out between them.
  EXPECT_FLOAT_EQ(points[3].curvature, M_PI / 2);
  for (int i = 0; i < sequence.size(); ++i) {
    EXPECT_EQ(points[i].is_corner, i == 3) << i;
    EXPECT_EQ(points[i].is_pause, i == 4) << i;
  }
}

TEST(TouchFeatureSequenceTest, ScoresKeysAndMoves) {
  const auto keyboard = Keyboard::Create(fixtures::QwertyLayout());
  const int f = keyboard->GetKeyIndex('f'), g = keyboard->GetKeyIndex('g');
  const int t = keyboard->GetKeyIndex('t'), h = keyboard->GetKeyIndex('h');
  DecoderParams params;
  params.mutable_tap_spatial_params()->set_other_key_score(-3);

  TouchFeatureSequence taps(fixtures::Taps("g"), 0, 0);
  taps.Compute(*keyboard, params);
  // The tap hits its nearest key exactly, so neither distance nor the score for other keys counts.
  EXPECT_EQ(taps.KeyScore(0, g), 0);
  EXPECT_NEAR(taps.KeyScore(0, f), -3 - 1 / 0.49, 1e-5);  // a key away, with a spread of 0.7
  // The tapped key itself is flagged, which rules out the other keys as well.
  keyboard->FlagKey(g);
  taps.Compute(*keyboard, params);
  EXPECT_EQ(taps.KeyScore(0, f), -1e20f);

  TouchFeatureSequence gesture(fixtures::Gesture("fh"), 0, 0);  // two keys to the right
  gesture.Compute(*keyboard, params);
  EXPECT_NEAR(gesture.KeyScore(0, g), -1 / 0.81, 1e-5);
  // Half a key width in the direction of the move, then across and against it.
  EXPECT_NEAR(gesture.TransitionScore(2, f, h), 0, 1e-6);
  // Half a key width over the squared spread, times the square of pi / 4, comes to about -0.63.
  const double edge = -0.5 / 0.49 * M_PI * M_PI / 16;
  EXPECT_NEAR(gesture.TransitionScore(2, g, t), edge, 1e-5);
  EXPECT_NEAR(gesture.TransitionScore(2, h, f), edge, 1e-5);
  EXPECT_EQ(gesture.TransitionScore(2, g, g), 0);

  gesture.ReleaseScoreRows();
  EXPECT_EQ(gesture.KeyScore(0, g), 0);
  EXPECT_EQ(gesture.TransitionScore(2, h, f), 0);
}

TEST(TouchFeatureSequenceTest, GrowsToTheSameFeatures) {
  const auto keyboard = Keyboard::Create(fixtures::QwertyLayout());
  const DecoderParams params;
  std::mt19937 random(1);
  for (const bool is_gesture : {true, false}) {
    TouchData data;
    data.set_is_gesture(is_gesture);
    for (int i = 0; i < 60; ++i) {
      TouchPoint* point = data.add_touch_points();
      point->set_action(is_gesture && i > 0 ? ACTION_MOVE : ACTION_DOWN);
      point->set_x(random() % 1000);
      point->set_y(random() % 600);
      point->set_time(i * 100 + random() % 100);
      point->set_pointer_id(random() % 8 == 0);  // now and then another finger
      point->set_tapped_code('a' + random() % 26);
    }
    TouchFeatureSequence at_once(data, 0, 0);
    at_once.Compute(*keyboard, params);
    TouchData part;
    // Set before the sequence is made, which reads the kind of stroke once.
    part.set_is_gesture(is_gesture);
    TouchFeatureSequence step_by_step(part, 0, 0);
    for (const TouchPoint& point : data.touch_points()) {
      *part.add_touch_points() = point;
      // Passes just the newest point, by its index in the data, where the other finger counts too.
      step_by_step.AddPoints(part, part.touch_points_size() - 1, 0);
      step_by_step.Compute(*keyboard, params);
    }
    ASSERT_EQ(step_by_step.size(), at_once.size());
    for (int i = 0; i < at_once.size(); ++i) {
      const TouchFeaturePoint& a = at_once.points()[i];
      const TouchFeaturePoint& b = step_by_step.points()[i];
      // Exact comparison works, as both ways end with the same arithmetic on the same values.
      EXPECT_EQ(a.tapped_code, b.tapped_code);
      EXPECT_EQ(a.nearest_code, b.nearest_code);
      EXPECT_EQ(a.direction, b.direction) << i;
      EXPECT_EQ(a.curvature, b.curvature) << i;
      EXPECT_EQ(a.duration, b.duration) << i;
      EXPECT_EQ(a.is_corner, b.is_corner) << i;
      EXPECT_EQ(a.is_pause, b.is_pause) << i;
      for (int key = 0; key < keyboard->size(); ++key) {
        EXPECT_EQ(at_once.KeyScore(i, key), step_by_step.KeyScore(i, key));
        // Taps have no transition rows.
        if (!is_gesture) continue;
        EXPECT_EQ(at_once.TransitionScore(i, key, 5), step_by_step.TransitionScore(i, key, 5));
      }
    }
  }
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
