/*
 * Turns the touch points of one finger into features and then into rows of log-likelihoods, one
 * row per point. Points are filtered and merged as they come in; Compute then finds the nearest
 * keys, for gestures also the shape and the scores of moves, and last the key scores, the later
 * steps reading what earlier ones stored. A rerun starts a few points before the end of the
 * previous one. Score rows can be released while the points stay, and first_row_ maps point
 * indices to the rows that are left.
 */
#include "inputmethod/keyboard/decoder/base/touch-feature-sequence.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kImpossible = -1e20f;

// How many of the last points can change when new ones follow.
constexpr int kUnsettledPoints = 3;

// The smaller of the two ways around, for angles up to 2 pi apart.
float AngleBetween(float a, float b) {
  // 3 and -3 differ by 6, more than pi, so the result is about 0.28.
  const float difference = std::abs(a - b);
  return difference < kPi ? difference : 2 * kPi - difference;
}

// Adds or takes one turn at most, so the angle must lie within 3 pi of zero: 4 becomes about
// -2.28.
float Normalized(float angle) {
  if (angle < -kPi) return angle + 2 * kPi;
  if (angle > kPi) return angle - 2 * kPi;
  return angle;
}

// Of equal neighbours the first wins: in 10, 30, 30, 10 with a threshold of 20, the second 30 is
// not above the value before it.
bool IsPeak(float before, float value, float after, float threshold) {
  return value >= threshold && value > before && value >= after;
}

}  // namespace

TouchFeatureSequence::TouchFeatureSequence(const TouchData& data, int pointer_id,
                                           float min_distance)
    : is_gesture_(data.is_gesture()), pointer_id_(pointer_id) {
  AddPoints(data, 0, min_distance);
}

// `first` is an index into the data, not into the points kept here, which can be fewer because
// other fingers are skipped.
void TouchFeatureSequence::AddPoints(const TouchData& data, int first, float min_distance) {
  for (int i = first; i < data.touch_points_size(); ++i) {
    const TouchPoint& point = data.touch_points(i);
    if (point.pointer_id() != pointer_id_) continue;
    if (is_gesture_) {
      AddPoint(point, min_distance);
    } else if (point.action() == ACTION_DOWN) {
      // No step is below 0, so repeated taps on one spot are not merged.
      AddPoint(point, 0);
    }
  }
}

void TouchFeatureSequence::AddPoint(const TouchPoint& point, float min_distance) {
  float path_length = 0;
  if (!points_.empty()) {
    TouchFeaturePoint& last = points_.back();
    const float step = std::hypot(point.x() - last.x, point.y() - last.y);
    path_length = last.path_length + step;
    // A dropped point adds nothing to the path, as the next step is measured from the last point
    // kept. A lift is merged into that point instead; otherwise the gesture would seem to go on.
    if (step < min_distance) {
      if (point.action() != ACTION_UP) return;
      last.action = ACTION_UP;
      last.x = point.x();
      last.y = point.y();
      last.time = point.time();
      last.path_length = path_length;
      return;
    }
  }
  points_.push_back({point.action(), point.x(), point.y(), point.time(),
                     is_gesture_ ? -1 : point.tapped_code(), path_length});
}

bool TouchFeatureSequence::IsGestureInProgress() const {
  return is_gesture_ && !points_.empty() && points_.back().action != ACTION_UP;
}

void TouchFeatureSequence::Compute(const Keyboard& keyboard, const DecoderParams& params) {
  // The layout of the rows depends on the number of keys, so a new number means starting over,
  // except for released rows.
  if (keyboard.size() != key_count_) processed_count_ = 0;
  key_count_ = keyboard.size();
  // When a point follows the last point n, the direction of n changes, with it the curvature of n
  // - 1, and with that the corner mark of n - 2. After 10 points the next run thus starts at index
  // 7.
  const int first = std::max(processed_count_ - kUnsettledPoints, 0);
  for (int i = first; i < size(); ++i) {
    points_[i].nearest_code = keyboard.NearestKeyCode(points_[i].x, points_[i].y);
  }
  const int first_score = std::max(first, first_row_);
  if (is_gesture_) {
    ComputeShape(first, params.gesture_spatial_params());
    ComputeTransitionScores(first_score, keyboard, params.gesture_spatial_params());
  }
  ComputeKeyScores(first_score, keyboard, params);
  processed_count_ = size();
}

void TouchFeatureSequence::ComputeShape(int first, const GestureSpatialParams& params) {
  const int last = size() - 1;
  if (last < 1) return;
  const int inner = std::max(first, 1);
  for (int i = inner; i < last; ++i) points_[i].direction = Direction(At(i - 1), At(i + 1));
  // The ends lack a neighbour on one side and borrow the direction next to them. This has to
  // happen before the curvatures are computed, which read it.
  points_[0].direction = points_[1].direction;
  points_[last].direction = points_[last - 1].direction;
  for (int i = inner; i < last; ++i) {
    const TouchFeaturePoint& before = points_[i - 1];
    const TouchFeaturePoint& after = points_[i + 1];
    points_[i].curvature = AngleBetween(before.direction, after.direction);
    // Widened first, since the difference of two 32-bit times can overflow.
    points_[i].duration = static_cast<int64_t>(after.time) - before.time;
  }
  // Point 0 has no curvature or duration to compare with, so point 1 is left out. The last point
  // has none either, so the marks of the one before it are provisional until more points follow.
  for (int i = std::max(first, 2); i < last; ++i) {
    const TouchFeaturePoint& before = points_[i - 1];
    const TouchFeaturePoint& after = points_[i + 1];
    TouchFeaturePoint& point = points_[i];
    point.is_pause =
        IsPeak(before.duration, point.duration, after.duration, params.pause_duration_threshold());
    point.is_corner = IsPeak(before.curvature, point.curvature, after.curvature,
                             params.corner_curvature_threshold());
  }
}

void TouchFeatureSequence::ComputeTransitionScores(int first, const Keyboard& keyboard,
                                                   const GestureSpatialParams& params) {
  const float precision = Square(1 / params.direction_spread());
  transition_scores_.resize(size() - first_row_);
  for (int i = first; i < size(); ++i) {
    const TouchFeaturePoint& point = points_[i];
    // The weight grows with the distance from the previous point in key widths, so a straight move
    // is judged about the same however densely it is sampled. The first point has no such step and
    // counts as a whole key width.
    const float weight = i == 0 ? precision
                                : precision / keyboard.key_width() *
                                      (point.path_length - points_[i - 1].path_length);
    const float pause = point.is_pause ? params.pause_score() : 0;
    const float corner = point.is_corner ? params.corner_weight() * point.curvature : 0;

    // Pairs in other directions score like those at the edge of the window.
    ScoreRow& row = transition_scores_[i - first_row_];
    row.assign(key_count_ * key_count_, pause - weight * Square(kPi / 4) + corner);
    for (int key = 0; key < key_count_; ++key) row[key * key_count_ + key] = 0;
    for (const Keyboard::KeyPair& pair : keyboard.KeyPairsInDirection(point.direction)) {
      const float deviation = AngleBetween(point.direction, Normalized(pair.angle));
      row[pair.to * key_count_ + pair.from] = pause - weight * Square(deviation) + corner;
    }
  }
}

void TouchFeatureSequence::ComputeKeyScores(int first, const Keyboard& keyboard,
                                            const DecoderParams& params) {
  const float spread = is_gesture_ ? params.gesture_spatial_params().key_score_spread()
                                   : params.tap_spatial_params().key_score_spread();
  // With a spread of 0.9, a key one key width away scores -1 / 0.81, about -1.23.
  const float scale = Square(1 / (spread * keyboard.key_width()));
  key_scores_.resize(size() - first_row_);
  for (int i = first; i < size(); ++i) {
    const TouchFeaturePoint& point = points_[i];
    ScoreRow& row = key_scores_[i - first_row_];
    row.resize(key_count_);
    for (int key = 0; key < key_count_; ++key) {
      row[key] = -scale * keyboard.SquaredDistanceToKey(point.x, point.y, key);
    }
    if (!is_gesture_) AdjustTapScores(point, keyboard, params.tap_spatial_params(), &row);
  }
}

void TouchFeatureSequence::AdjustTapScores(const TouchFeaturePoint& point, const Keyboard& keyboard,
                                           const TapSpatialParams& params, ScoreRow* row) {
  // A flagged key under the tap rules out the whole row; otherwise a flagged key rules out itself
  // alone. The nearest code used below must already be set, as Compute does.
  const bool is_flagged = keyboard.IsKeyFlagged(keyboard.GetKeyIndex(point.tapped_code));
  for (int key = 0; key < keyboard.size(); ++key) {
    if (is_flagged || keyboard.IsKeyFlagged(key)) {
      (*row)[key] = kImpossible;
    } else if (keyboard.code(key) != point.nearest_code) {
      (*row)[key] += params.other_key_score();
    }
  }
}

const TouchFeatureSequence::ScoreRow* TouchFeatureSequence::FindRow(
    const std::vector<ScoreRow>& rows, int point) const {
  // With 10 rows released, point 12 is in row 2 and point 4 has none.
  const int row = point - first_row_;
  if (row >= 0 && row < static_cast<int>(rows.size())) return &rows[row];
  LOG(ERROR) << "Invalid index: " << point << " - " << first_row_;
  return nullptr;
}

float TouchFeatureSequence::KeyScore(int point, int key) const {
  const ScoreRow* row = FindRow(key_scores_, point);
  return row == nullptr ? 0 : (*row)[key];
}

float TouchFeatureSequence::TransitionScore(int point, int from, int to) const {
  const ScoreRow* row = FindRow(transition_scores_, point);
  return row == nullptr ? 0 : (*row)[to * key_count_ + from];
}

// Rows of points that could still change go too, and later runs do not rebuild them. The key
// scores give the count, as taps have no transition rows.
void TouchFeatureSequence::ReleaseScoreRows() {
  first_row_ += static_cast<int>(key_scores_.size());
  key_scores_.clear();
  transition_scores_.clear();
}

}  // namespace decoder
}  // namespace keyboard
