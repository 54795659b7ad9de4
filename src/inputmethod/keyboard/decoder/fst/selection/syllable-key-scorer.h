#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_KEY_SCORER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_KEY_SCORER_H_

#include <cstdint>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "inputmethod/keyboard/decoder/base/keyboard.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {
namespace fst {

// How well a touch fits a key, when syllables are spelt from touches. By distance, but on layouts
// with nine keys and of strokes a touch is on a key or it is not.
class SyllableKeyScorer {
 public:
  SyllableKeyScorer(const KeyboardLayout& layout, float spread);

  // Higher is better; the best score is 0.
  float Score(int32_t code, float x, float y) const;
  // The keys that can be scored, in the order of the layout.
  const std::vector<int32_t>& codes() const { return codes_; }

 private:
  enum class Kind { kLetters, kNineKeys, kStrokes };

  // The keys left of, at and right of the middle of the layout, and those above and below it.
  struct Cross {
    int32_t left, middle, right, top, row, bottom;
  };

  void MeasureKeys(const Cross& cross);
  bool IsInside(int32_t code, float x, float y) const;

  const Kind kind_;
  const float key_width_;
  const float key_height_;
  const float x_weight_;
  const float y_weight_;
  std::vector<int32_t> codes_;
  absl::flat_hash_map<int32_t, Point> centers_;
  float half_width_ = 0;
  float half_height_ = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_KEY_SCORER_H_
