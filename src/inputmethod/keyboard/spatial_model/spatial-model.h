#ifndef INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_SPATIAL_MODEL_H_
#define INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_SPATIAL_MODEL_H_

#include <cstdint>
#include <string>

#include "speech/decoder2/keyboard_score_cache.h"

namespace keyboard {
namespace decoder {

class KeyboardLayout;
class TouchPointRange;

namespace fst {

// Turns the touch points of one input, taps or a gesture, into frames and tells the search what
// each key label costs in each of them.
//
// Frames are numbered from 0 in the order they are made, and keep their numbers when the model
// releases old ones. Label 0 is epsilon, 1 to 9 are special labels; the others stand for pairs of
// keys, as KeyPairLabels has them. Used by one decode at a time.
class SpatialModel : public speech_decoder::keyboard::KeyboardScoreCache {
 public:
  // Whether the touches are a gesture: a mixed model then answers with its second model.
  virtual void SelectSecondModel(bool /*is_gesture*/) {}

  // Makes the frames of the touch points. True when it went on after the frames that it had, false
  // when it began anew at frame 0; with `incremental` it goes on wherever it can.
  virtual bool ComputeScores(const TouchPointRange& range, bool incremental) = 0;
  virtual int32_t NumFrames() const = 0;
  // How many frames part a gesture from the letter or the space that was typed right before it: the
  // word before ends there.
  virtual int32_t NumFramesBeforeGesture(bool after_letter) const = 0;

  virtual void SetKeyboardLayout(const KeyboardLayout& layout) = 0;

  // The share of the spatial model in what it costs to begin a literal.
  virtual float GetSpatialWeight() const = 0;
  virtual void SetSpatialWeight(float weight) = 0;

  // The frames up to this one are searched: a model may forget them when it is the last.
  virtual void ReleaseFramesUpTo(int32_t /*frame*/) {}

  virtual std::string Name() const = 0;

  // The number of touch points covered by the frames up to and including this one, and the number
  // of frames after that touch point; -1 when unknown.
  virtual int32_t PointOfFrame(int32_t /*frame*/) const { return -1; }
  virtual int32_t FrameOfPoint(int32_t /*point*/) const { return -1; }

  virtual bool IsMixed() const { return false; }
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_SPATIAL_MODEL_H_
