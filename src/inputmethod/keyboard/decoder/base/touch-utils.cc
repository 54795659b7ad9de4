/*
 * Cuts a run of touch points into strokes, each a gesture or a group of taps, and extends an
 * earlier cut when more points arrive. Extending first checks that the old strokes still match the
 * start of the points and of their segments, and otherwise fails without changing them. Touches
 * can be corrected with a table of offsets beforehand; old and new points then have to go through
 * the same table and keyboard size to match.
 */
#include "inputmethod/keyboard/decoder/base/touch-utils.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

// The last point of a range cannot start a gesture yet; it counts as a tap until its successor
// arrives.
bool StartsGesture(const TouchPointRange& range, int i) {
  if (i + 1 >= range.size() || range[i].action() != ACTION_DOWN) return false;
  const TouchAction next = range[i + 1].action();
  return next == ACTION_MOVE || next == ACTION_CANCEL;
}

void AddPoints(const TouchPointRange& range, int first, int last, TouchData* stroke) {
  for (int i = first; i < last; ++i) *stroke->add_touch_points() = range[i];
}

void AddStrokes(const TouchPointRange& range, const std::vector<TouchSegment>& segments,
                size_t first_segment, std::vector<TouchData>* strokes) {
  for (size_t k = first_segment; k < segments.size(); ++k) {
    TouchData& stroke = strokes->emplace_back();
    stroke.set_is_gesture(segments[k].is_gesture);
    AddPoints(range, k == 0 ? 0 : segments[k - 1].end, segments[k].end, &stroke);
  }
}

}  // namespace

// A segment starts where the previous one ended, and its own end is exclusive, so together they
// cover the range. DOWN, DOWN, MOVE, UP, DOWN gives the ends 1, 4 and 5: a tap, a gesture, a tap.
std::vector<TouchSegment> SplitTouchPointSegments(const TouchPointRange& range) {
  std::vector<TouchSegment> segments;
  // A range marked as a gesture starts inside one, even without ACTION_DOWN.
  bool in_gesture = range.is_gesture();
  int start = 0;
  for (int i = 0; i < range.size(); ++i) {
    if (in_gesture) {
      if (range[i].action() == ACTION_UP) {
        segments.push_back({i + 1, true});
        start = i + 1;
        in_gesture = false;
      } else if (i > start && range[i].action() == ACTION_DOWN) {
        LOG(ERROR) << "Unexpected ACTION_DOWN event mid-gesture.";
      }
    } else if (StartsGesture(range, i)) {
      // Without this condition, a gesture right behind another would leave an empty tap segment
      // between them.
      if (start < i) segments.push_back({i, false});
      start = i;
      in_gesture = true;
    }
  }
  if (start < range.size()) segments.push_back({range.size(), in_gesture});
  return segments;
}

void SplitIntoTouchData(const TouchPointRange& range, int first_segment,
                        std::vector<TouchData>* strokes) {
  AddStrokes(range, SplitTouchPointSegments(range), first_segment, strokes);
}

bool TouchDataMatchesPrefix(const std::vector<TouchData>& strokes, const TouchPointRange& range) {
  int i = 0;
  for (const TouchData& stroke : strokes) {
    for (const TouchPoint& point : stroke.touch_points()) {
      if (i == range.size()) return false;
      const TouchPoint& other = range[i++];
      if (point.x() != other.x() || point.y() != other.y()) return false;
      // The tapped code counts where both coordinates are negative; elsewhere the position
      // decides. Time and action are not compared.
      const bool has_position = point.x() >= 0 || point.y() >= 0;
      if (!has_position && point.tapped_code() != other.tapped_code()) return false;
    }
  }
  return true;
}

bool AppendTouchData(std::vector<TouchData>* strokes, const TouchPointRange& range) {
  if (!TouchDataMatchesPrefix(*strokes, range)) return false;
  const std::vector<TouchSegment> segments = SplitTouchPointSegments(range);
  const size_t old_count = strokes->size();
  if (old_count > segments.size()) return false;
  int start = 0;
  for (size_t k = 0; k < old_count; ++k) {
    const TouchData& stroke = (*strokes)[k];
    // Earlier strokes must fill their segments exactly; the last may lack points, which are added
    // below. A stroke of one tap lacks 1 point when the range is DOWN, DOWN; with DOWN, MOVE the
    // segment is a gesture and the strokes cannot be extended.
    const int missing = segments[k].end - start - stroke.touch_points_size();
    const bool is_last = k + 1 == old_count;
    // A last tap can turn out to begin a gesture.
    if (missing < 0 || (missing > 0 && !is_last)) return false;
    if (is_last && stroke.is_gesture() != segments[k].is_gesture) return false;
    if (!is_last) start = segments[k].end;
  }
  if (old_count > 0) {
    TouchData& last = strokes->back();
    AddPoints(range, start + last.touch_points_size(), segments[old_count - 1].end, &last);
  }
  AddStrokes(range, segments, old_count, strokes);
  return true;
}

void UnwarpTouchPoint(const spatial_model::UnwarpingOffsetsTable& table, int width, int height,
                      TouchPoint* point) {
  const float x = point->x();
  const float y = point->y();
  if (width == 0 || height == 0 || point->action() != ACTION_DOWN) return;
  // The negated form also turns away NaN, whose comparisons are false.
  if (!(x >= 0 && x <= width && y >= 0 && y <= height)) return;
  if (table.rows().empty()) return;
  const int rows = table.rows_size();
  const int columns = table.rows(0).x_offsets_size();
  // The last row is reached just at the far edge: with 4 rows, half the height gives 1.5 and so
  // row 1, the full height row 3.
  const int r = std::min(rows - 1, static_cast<int>(std::floor(y / height * (rows - 1))));
  const int c = std::min(columns - 1, static_cast<int>(std::floor(x / width * (columns - 1))));
  const auto& row = table.rows(r);
  // c is -1 when the first row has no offsets, and rows can differ in length.
  if (c < 0 || c >= row.x_offsets_size() || c >= row.y_offsets_size()) return;
  // Offsets are fractions of the keyboard size: 0.02 at a width of 1000 takes 20 from x.
  point->set_x(x - row.x_offsets(c) * width);
  point->set_y(y - row.y_offsets(c) * height);
}

bool AppendTouchDataAndUnwarp(std::vector<TouchData>* strokes, const TouchPointRange& range,
                              const spatial_model::UnwarpingOffsetsTable& table, int width,
                              int height) {
  if (table.rows().empty() || table.rows(0).x_offsets().empty()) {
    return AppendTouchData(strokes, range);
  }
  // All points, not only the new ones: those of the strokes were moved, too.
  TouchData unwarped;
  unwarped.set_is_gesture(range.is_gesture());
  AddPoints(range, 0, range.size(), &unwarped);
  for (TouchPoint& point : *unwarped.mutable_touch_points()) {
    UnwarpTouchPoint(table, width, height, &point);
  }
  // The range is a view of the local copy, which lives long enough because the strokes take copies
  // of its points.
  return AppendTouchData(strokes, TouchPointRange(&unwarped));
}

}  // namespace decoder
}  // namespace keyboard
