#include "inputmethod/keyboard/decoder/base/keyboard.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

float SquaredDistance(Point a, Point b) { return Square(a.y - b.y) + Square(a.x - b.x); }

}  // namespace

float Direction(Point from, Point to) {
  const float dx = to.x - from.x;
  const float dy = to.y - from.y;
  return dx == 0 && dy == 0 ? 0 : std::atan2(dy, dx);
}

float SegmentDistanceSquared(Point point, Point a, Point b) {
  const float length_squared = SquaredDistance(b, a);
  if (length_squared == 0) return SquaredDistance(a, point);
  const float t = ((point.y - a.y) * (b.y - a.y) + (point.x - a.x) * (b.x - a.x)) / length_squared;
  if (t < 0) return SquaredDistance(a, point);
  if (t > 1) return SquaredDistance(b, point);
  return SquaredDistance({a.x + t * (b.x - a.x), a.y + t * (b.y - a.y)}, point);
}

std::unique_ptr<Keyboard> Keyboard::Create(const KeyboardLayout& layout) {
  std::unique_ptr<Keyboard> keyboard(new Keyboard);
  keyboard->key_width_ = layout.key_width();
  keyboard->key_height_ = layout.key_height();
  keyboard->width_ = layout.width();
  keyboard->height_ = layout.height();
  for (const Key& key : layout.keys()) {
    if (key.code() < 1 || key.exclude_from_decoding()) continue;
    keyboard->keys_.push_back({key.code(), {key.x(), key.y()}, key.width(), false});
  }
  if (keyboard->keys_.empty()) {
    LOG(ERROR) << "Cannot create a keyboard with 0 valid keys";
    return nullptr;
  }
  keyboard->FindKeyPairs();
  return keyboard;
}

void Keyboard::FindKeyPairs() {
  for (int from = 0; from < size(); ++from) {
    for (int to = 0; to < size(); ++to) {
      const float angle = Direction(center(from), center(to));
      if (from == to || std::isnan(angle)) continue;
      const auto add = [&](float a) {
        pairs_.push_back({static_cast<uint16_t>(from), static_cast<uint16_t>(to), a});
      };
      add(angle);
      // Once more at the other end, where a search near -pi or pi goes on.
      if (angle < -0.75f * kPi) add(angle + 2 * kPi);
      if (angle > 0.75f * kPi) add(angle - 2 * kPi);
    }
  }
  pairs_.shrink_to_fit();
  std::sort(pairs_.begin(), pairs_.end(),
            [](const KeyPair& a, const KeyPair& b) { return a.angle < b.angle; });
}

int Keyboard::GetKeyIndex(int32_t code) const {
  for (int key = 0; key < size(); ++key) {
    if (keys_[key].code == code) return key;
  }
  return -1;
}

int32_t Keyboard::NearestKeyCode(float x, float y) const {
  float nearest = std::numeric_limits<float>::infinity();
  int32_t code = 0;
  for (const KeyGeometry& key : keys_) {
    const float distance = std::hypot(x - key.center.x, y - key.center.y);
    if (distance < nearest) {
      nearest = distance;
      code = key.code;
    }
  }
  return code;
}

float Keyboard::Distance(int key, int other) const {
  return std::hypot(center(key).x - center(other).x, center(key).y - center(other).y);
}

float Keyboard::SquaredDistanceToKey(float x, float y, int key) const {
  const Point center = keys_[key].center;
  const float width = keys_[key].width;
  if (width <= 2 * key_width_) return SquaredDistance(center, {x, y});
  const float half = (width - key_width_) * 0.5f;
  return SegmentDistanceSquared({x, y}, {center.x - half, center.y}, {center.x + half, center.y});
}

absl::Span<const Keyboard::KeyPair> Keyboard::KeyPairsInDirection(float angle) const {
  const auto first =
      std::lower_bound(pairs_.begin(), pairs_.end(), angle - kPi / 4,
                       [](const KeyPair& pair, float bound) { return pair.angle < bound; });
  const auto last =
      std::upper_bound(first, pairs_.end(), angle + kPi / 4,
                       [](float bound, const KeyPair& pair) { return bound < pair.angle; });
  return absl::MakeConstSpan(pairs_).subspan(first - pairs_.begin(), last - first);
}

}  // namespace decoder
}  // namespace keyboard
