#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_FEATURE_SEQUENCE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_FEATURE_SEQUENCE_H_

#include <cstdint>
#include <vector>

#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/proto/decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

struct TouchFeaturePoint {
  int action;
  float x;
  float y;
  int32_t time;
  int32_t tapped_code;  // -1 in gestures
  float path_length;    // up to this point

  int32_t nearest_code = 0;
  // Gestures alone have these. The curvature is the change of direction.
  float direction = 0;
  float curvature = 0;
  float duration = 0;  // between the neighbours of the point
  bool is_corner = false;
  bool is_pause = false;
};

// The shape of one stroke, and how well each of its points fits each key. It grows with the input;
// every computation redoes only the points whose features new ones can change.
class TouchFeatureSequence {
 public:
  // Takes the points of one finger. Those of a gesture that lie closer together than `min_distance`
  // count as one.
  TouchFeatureSequence(const TouchData& data, int pointer_id, float min_distance);

  void AddPoints(const TouchData& data, int first, float min_distance);
  void Compute(const Keyboard& keyboard, const DecoderParams& params);

  bool is_gesture() const { return is_gesture_; }
  bool IsGestureInProgress() const;
  int size() const { return static_cast<int>(points_.size()); }
  const std::vector<TouchFeaturePoint>& points() const { return points_; }

  // Log-likelihoods, 0 for points whose scores were released: that the point belongs to the key,
  // and that a gesture moves from one key to the other there.
  float KeyScore(int point, int key) const;
  float TransitionScore(int point, int from, int to) const;
  // Frees the scores computed so far.
  void ReleaseScoreRows();

 private:
  using ScoreRow = std::vector<float>;

  void AddPoint(const TouchPoint& point, float min_distance);
  Point At(int i) const { return {points_[i].x, points_[i].y}; }
  void ComputeShape(int first, const GestureSpatialParams& params);
  void ComputeTransitionScores(int first, const Keyboard& keyboard,
                               const GestureSpatialParams& params);
  void ComputeKeyScores(int first, const Keyboard& keyboard, const DecoderParams& params);
  static void AdjustTapScores(const TouchFeaturePoint& point, const Keyboard& keyboard,
                              const TapSpatialParams& params, ScoreRow* row);
  const ScoreRow* FindRow(const std::vector<ScoreRow>& rows, int point) const;

  const bool is_gesture_;
  const int pointer_id_;
  std::vector<TouchFeaturePoint> points_;
  int processed_count_ = 0;
  int key_count_ = 0;

  int first_row_ = 0;  // the point that the first score rows belong to
  std::vector<ScoreRow> key_scores_;
  std::vector<ScoreRow> transition_scores_;  // [to * key_count_ + from]
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_FEATURE_SEQUENCE_H_
