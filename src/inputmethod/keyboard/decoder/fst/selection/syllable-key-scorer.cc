/*
 * Rates how well a touch fits a key code, using key centres copied from the layout at
 * construction. Letter layouts get a penalty that grows with the squared distance, while nine-key
 * and stroke layouts get 0 for a hit and kNoFit for a miss. For these two the centres have to be
 * collected first, because MeasureKeys() derives from them the key size that IsInside() checks
 * against.
 */
#include "inputmethod/keyboard/decoder/fst/selection/syllable-key-scorer.h"

#include <algorithm>
#include <cmath>

#include "base/logging.h"
#include "speech/decoder2/costs.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr float kNoFit = -speech_decoder::kImpossible;
constexpr float kTolerance = 0.00001f;

constexpr int32_t kAnyStroke = '*';
constexpr int32_t kStrokes[] = {0x4E00, 0x4E28, 0x4E3F, 0x4E40, 0x4E5B};

}  // namespace

// A larger spread makes both weights smaller, so distance costs less.
SyllableKeyScorer::SyllableKeyScorer(const KeyboardLayout& layout, float spread)
    : kind_(layout.name() == "9key"     ? Kind::kNineKeys
            : layout.name() == "stroke" ? Kind::kStrokes
                                        : Kind::kLetters),
      key_width_(layout.key_width()),
      key_height_(layout.key_height()),
      x_weight_(1 / (1.68f + 0.0075f * spread)),
      y_weight_(1 / (1.33f + 0.0108f * spread)) {
  for (const Key& key : layout.keys()) {
    if (key.exclude_from_decoding()) continue;
    // Of several keys with the same code the first one counts, and codes_ lists the code once.
    if (centers_.try_emplace(key.code(), Point{key.x(), key.y()}).second) {
      codes_.push_back(key.code());
    }
  }
  if (kind_ == Kind::kNineKeys) MeasureKeys({'g', 'j', 'm', 'a', 'j', 't'});
  if (kind_ == Kind::kStrokes) MeasureKeys({0x4E36, 0x4E5B, kAnyStroke, 0x4E28, 0x4E5B, 0xFF01});
}

// The keys fill the space between their centres.
void SyllableKeyScorer::MeasureKeys(const Cross& cross) {
  // These sizes stay in force if one of the keys below is missing, since the function then returns
  // early.
  half_width_ = 0.5f * key_width_;
  half_height_ = 0.5f * key_height_;
  for (const int32_t code :
       {cross.left, cross.middle, cross.right, cross.top, cross.row, cross.bottom}) {
    if (!centers_.contains(code)) return;
  }
  const float left = centers_[cross.middle].x - centers_[cross.left].x;
  const float right = centers_[cross.right].x - centers_[cross.middle].x;
  const float above = centers_[cross.row].y - centers_[cross.top].y;
  const float below = centers_[cross.bottom].y - centers_[cross.row].y;
  // Uneven gaps are only logged, and the wider one counts: 200 and 180 give a half width of 100.
  if (left != right || above != below) {
    LOG(ERROR) << "The distances of two adjacent keys are not totally same on "
               << (kind_ == Kind::kNineKeys ? "9-key" : "stroke") << " layout.";
  }
  half_width_ = 0.5f * std::max(left, right);
  half_height_ = 0.5f * std::max(above, below);
}

bool SyllableKeyScorer::IsInside(int32_t code, float x, float y) const {
  const auto center = centers_.find(code);
  return center != centers_.end() && std::abs(x - center->second.x) < half_width_ + kTolerance &&
         std::abs(y - center->second.y) < half_height_ + kTolerance;
}

float SyllableKeyScorer::Score(int32_t code, float x, float y) const {
  const auto center = centers_.find(code);
  // A stroke without a key of its own ends here, even for a touch on the kAnyStroke key.
  if (center == centers_.end()) return kNoFit;
  if (kind_ == Kind::kLetters) {
    // Distances are in key sizes: two key widths off cost four times as much as one.
    return -Square((x - center->second.x) / key_width_) * x_weight_ -
           Square((y - center->second.y) / key_height_) * y_weight_;
  }
  const bool is_stroke =
      kind_ == Kind::kStrokes &&
      std::find(std::begin(kStrokes), std::end(kStrokes), code) != std::end(kStrokes);
  return IsInside(code, x, y) || (is_stroke && IsInside(kAnyStroke, x, y)) ? 0 : kNoFit;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
