#ifndef TESTING_TYPING_SCORE_CACHE_H_
#define TESTING_TYPING_SCORE_CACHE_H_

#include <array>
#include <cstdint>
#include <random>
#include <string_view>
#include <vector>

#include "speech/decoder2/keyboard_score_cache.h"
#include "testing/keyboard-model.h"

namespace fixtures {

// The cost of each key of BuildKeyboardModel in one frame.
using KeyCosts = std::array<float, kNumKeySymbols>;

// Taps on a QWERTY keyboard, one frame for each, without a spatial model: a key costs more the
// farther it is from the tap. Words end without a tap or by the space key.
class TypingScoreCache : public speech_decoder::keyboard::KeyboardScoreCache {
 public:
  explicit TypingScoreCache(std::vector<KeyCosts> frames = {});

  std::vector<KeyCosts> frames;

  void Reset() override {}
  int32_t NumLabels() const override { return static_cast<int32_t>(properties_.size()); }
  const uint8_t* LabelProperties() const override { return properties_.data(); }
  float StayCost(int32_t, int32_t) const override { return speech_decoder::keyboard::kImpossible; }
  float AdvanceCost(int32_t frame, int32_t label) const override {
    return frames[frame][(label - 9) / kNumKeySymbols];
  }
  bool DirectAdvanceForAllKeys() const override { return false; }
  const float* SpecialLabelCosts(int32_t) const override { return special_costs_.data(); }
  const float* InitialSpecialLabelCosts(int32_t) const override { return special_costs_.data(); }
  bool HasHoldCosts() const override { return false; }
  float HoldCost(int32_t) const override { return speech_decoder::keyboard::kImpossible; }
  int32_t InputTypeIndex(int32_t) const override { return 1; }

 private:
  std::vector<uint8_t> properties_;
  std::array<float, speech_decoder::keyboard::kNumSpecialLabels> special_costs_;
};

// One tap for each letter and blank of the text, beside the middle of its key by a normal
// distribution whose deviation is given in key widths. 0: only the intended key is possible.
std::vector<KeyCosts> TypeTaps(std::string_view text, float deviation, std::mt19937* random);

}  // namespace fixtures

#endif  // TESTING_TYPING_SCORE_CACHE_H_
