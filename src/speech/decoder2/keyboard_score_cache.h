#ifndef SPEECH_DECODER2_KEYBOARD_SCORE_CACHE_H_
#define SPEECH_DECODER2_KEYBOARD_SCORE_CACHE_H_

#include <cstdint>
#include <vector>

#include "speech/decoder/interfaces/score_cache_interface.h"
#include "speech/decoder2/costs.h"

namespace speech_decoder {
namespace keyboard {

using speech_decoder::kImpossible;

// Input labels below this are epsilon (0) and the special labels (1 to 9), whose costs the frame
// gives; all others are keys.
constexpr int32_t kFirstKeyLabel = 10;
constexpr int kNumSpecialLabels = 9;
// The one special label that stands for something typed: the end of a word.
constexpr int32_t kWordEndLabel = 2;

// Bits of an input label's properties.
enum LabelProperty : uint8_t {
  kDirectAdvance = 1,   // the key may be finished in the frame in which it is entered
  kNoLoop = 2,          // the key cannot last from one frame to the next
  kNoOmission = 4,      // the key cannot be omitted
  kUseOwnToken = 8,     // with hold costs, the key is entered from the state's own token
  kLookaheadStop = 16,  // the lookahead check stops here
};

// Tells the search what each key costs in each frame. A spatial model implements it from touches.
//
// Costs are tropical: smaller is better, 0 is free. The same frame and label are asked for again
// and again, so implementations keep tables.
class KeyboardScoreCache : public speech::ScoreCacheInterface {
 public:
  // One byte of LabelProperty bits for each input label; never null.
  virtual const uint8_t* LabelProperties() const = 0;

  // The cost of being on the key of `label` during `frame`, and that of finishing it there.
  virtual float StayCost(int32_t frame, int32_t label) const = 0;
  virtual float AdvanceCost(int32_t frame, int32_t label) const = 0;
  // Every key may be finished in the frame in which it is entered.
  virtual bool DirectAdvanceForAllKeys() const = 0;

  // The costs of the special labels 1 to 9 after `frame`, and after a first key was omitted.
  virtual const float* SpecialLabelCosts(int32_t frame) const = 0;
  virtual const float* InitialSpecialLabelCosts(int32_t frame) const = 0;

  // Whether a state may hold its token for a frame without a key, and what that costs.
  virtual bool HasHoldCosts() const = 0;
  virtual float HoldCost(int32_t frame) const = 0;

  // 0 for a gesture frame, 1 for a tap frame.
  virtual int32_t InputTypeIndex(int32_t frame) const = 0;

  // Added to the beam of the frame.
  virtual float BeamAdjustment(int32_t /*frame*/) const { return 0; }
  // The extra beam of the lookahead; off at 0 and below.
  virtual float LookaheadBeam(int32_t /*frame*/) const { return 0; }
  // The processor time that the running decode has taken so far, in milliseconds.
  virtual void SetElapsedTime(int64_t /*milliseconds*/) {}

  // The key of a label (-1: none), the keys that a frame could stand for, and their number (-1: the
  // keys are not numbered). Only the lookahead needs them.
  virtual int32_t KeyIndex(int32_t /*label*/) const { return -1; }
  virtual std::vector<bool> FrameKeys(int32_t /*frame*/) const { return {}; }
  virtual int32_t NumKeys() const { return -1; }
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_KEYBOARD_SCORE_CACHE_H_
