#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_UTILS_H_

#include <vector>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/spatial_model/unwarping_offsets_table.pb.h"

namespace keyboard {
namespace decoder {

// A stroke is one gesture, or the taps between two gestures. Spatial models keep the strokes of an
// input as one TouchData each and extend them while the user goes on.

struct TouchSegment {
  int end;  // it starts at the end of the one before
  bool is_gesture;
};

std::vector<TouchSegment> SplitTouchPointSegments(const TouchPointRange& range);

// Appends the strokes of the range from number `first_segment` on.
void SplitIntoTouchData(const TouchPointRange& range, int first_segment,
                        std::vector<TouchData>* strokes);

// Whether the range starts with the points of the strokes.
bool TouchDataMatchesPrefix(const std::vector<TouchData>& strokes, const TouchPointRange& range);

// Adds the points that the range has beyond the strokes. False, with nothing changed, when the
// range does not continue them: they have to be split anew then.
bool AppendTouchData(std::vector<TouchData>* strokes, const TouchPointRange& range);

// Moves a tap to where the user meant it to be, by the offsets of its place on a keyboard of the
// given size.
void UnwarpTouchPoint(const spatial_model::UnwarpingOffsetsTable& table, int width, int height,
                      TouchPoint* point);

// AppendTouchData for strokes whose taps are unwarped. Empty strokes take the whole range.
bool AppendTouchDataAndUnwarp(std::vector<TouchData>* strokes, const TouchPointRange& range,
                              const spatial_model::UnwarpingOffsetsTable& table, int width,
                              int height);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_TOUCH_UTILS_H_
