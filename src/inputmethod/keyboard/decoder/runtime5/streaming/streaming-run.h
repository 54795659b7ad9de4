#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_RUN_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_RUN_H_

#include <map>
#include <optional>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"

namespace keyboard {
namespace decoder {

class LanguageUtilsInterface;

// What was typed for a span, also when a correction has taken its place.
const TouchData& GetSpanTouchData(const TextSpan& span);
bool IsGestureSpan(const TextSpan& span);
// Such as "well-" and "l'": a gesture behind it is another word, and tells nothing about this one.
bool LeadsToNextWord(const TextSpan& span);

// The touch points of consecutive spans, which are decoded as one input.
//
// Each key press adds its point to those before, so that a decoder can go on where it stopped, and
// later words can correct earlier ones. To bring the results back onto the spans, the run knows the
// decoder's frame count at the end of each. A space has no words: the word before it ends where the
// space does, and the space has no end of its own (-1). "teh car" ends at 7, -1, 12. Letters right
// before a gesture end where its frames begin.
class StreamingRun {
 public:
  struct Rules {
    const LanguageUtilsInterface* language_utils = nullptr;
    bool parts_gestures = false;  // taps and gestures don't mix in one run
    // That part a gesture from what was typed right before it.
    int frames_after_letter = 0;
    int frames_after_space = 0;
  };

  // Begins with the last composing span.
  void Restart(const InputContext& context);
  // Takes in what was typed since. False when the spans are not those of the run with something
  // added at the end; the run is of no use then.
  bool Advance(const InputContext& context, const Rules& rules);
  // The spans are exactly those of the run.
  bool Matches(const InputContext& context, const Rules& rules) const;
  // The next Advance fails.
  void Drop();

  // Notes how many frames the decoder has for the first `num_points` points, or for all so far.
  void SetFrames(int num_points, int frames) { frames_[num_points] = frames; }
  void SetFrames(int frames) { SetFrames(touch_data_.touch_points_size(), frames); }
  // Notes how many there are at the end of the last of `num_spans` spans.
  void SetLastSpanEnd(int num_spans, int frames);
  // The spans from `begin` up to `end`, counted in the context, became one. A run that does not
  // know them is dropped.
  void MergeSpans(int begin, int end);

  bool empty() const { return touch_data_.touch_points().empty(); }
  // The number of points up to the end of a space at which the decoder did not stop, so that the
  // end of the word before it is unknown; 0 when there is none.
  int skipped_space() const { return skipped_space_; }
  // The first span.
  int start() const { return start_; }
  const TouchData& touch_data() const { return touch_data_; }
  // For each span the frame count at its end.
  const std::vector<int>& span_ends() const { return span_ends_; }
  // The frame at which a span of the run begins.
  int SpanBegin(int index) const;

 private:
  struct Continuation {
    std::vector<const TouchPoint*> new_points;
    std::vector<int> span_ends;
    int skipped_space = 0;
  };

  std::optional<Continuation> Compare(const InputContext& context, const Rules& rules) const;
  // The number of frames that part a gesture from the points before it.
  int FramesBeforeGesture(int num_points, const Rules& rules) const;
  bool CompareSpan(const TextSpan& span, bool is_last, const Rules& rules, int* num_points,
                   Continuation* continuation) const;

  int start_ = 0;
  TouchData touch_data_;
  std::vector<int> span_ends_;
  int skipped_space_ = 0;
  std::map<int, int> frames_;  // by the number of touch points
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_RUN_H_
