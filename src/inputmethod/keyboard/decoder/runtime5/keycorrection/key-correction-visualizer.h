#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_VISUALIZER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_VISUALIZER_H_

#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {

class KeyCorrectionLanguageModel;
class KeyCorrectionSpatialModel;

// Shows, for debugging, where the borders between the keys lie once taps are corrected: a grid with
// a cell for each unit of the layout.
class KeyCorrectionVisualizer {
 public:
  // Null for a layout with too many cells. All arguments must outlive the visualizer. Neighbours
  // with a score below `min_key_score` never win.
  static std::unique_ptr<KeyCorrectionVisualizer> Make(
      const KeyboardLayout& layout, const KeyCorrectionSpatialModel& spatial_model,
      const KeyCorrectionLanguageModel& language_model, float min_key_score);

  // After new predictions.
  void UpdateKeyBorders();
  const KeyCorrectionVisualInfo& visual_info() const { return visual_info_; }

 private:
  struct Rectangle {
    int left, right, top, bottom;  // right and bottom are excluded
  };
  // The two factors of a key's spatial score for each column and row.
  struct Factors {
    std::vector<float> columns, rows;
  };

  KeyCorrectionVisualizer(const KeyboardLayout& layout,
                          const KeyCorrectionSpatialModel& spatial_model,
                          const KeyCorrectionLanguageModel& language_model, float min_key_score);

  Rectangle Cells(const Key& key) const;
  void FindWinners(int key, std::vector<int>* winners) const;

  const KeyboardLayout& layout_;
  const KeyCorrectionSpatialModel& spatial_model_;
  const KeyCorrectionLanguageModel& language_model_;
  const float min_key_score_;
  const int width_;
  const int height_;
  std::vector<Factors> factors_;  // for each key
  KeyCorrectionVisualInfo visual_info_;
};

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_KEYCORRECTION_KEY_CORRECTION_VISUALIZER_H_
