#include "inputmethod/keyboard/decoder/base/keyboard-layout.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <random>

#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kNoPosition = -std::numeric_limits<float>::infinity();

// Written out because std::normal_distribution differs between libraries.
class NormalDistribution {
 public:
  explicit NormalDistribution(double deviation) : deviation_(deviation) {}

  double Draw(std::minstd_rand* random) {
    if (has_kept_) {
      has_kept_ = false;
      return deviation_ * kept_;
    }
    double u, v, s;
    do {
      u = 2 * Uniform(random) - 1;
      v = 2 * Uniform(random) - 1;
      s = u * u + v * v;
    } while (s > 1 || s == 0);
    const double f = std::sqrt(-2 * std::log(s) / s);
    kept_ = v * f;
    has_kept_ = true;
    return deviation_ * u * f;
  }

 private:
  static double Uniform(std::minstd_rand* random) {
    constexpr double kRange = std::minstd_rand::max() - std::minstd_rand::min() + 1.0;
    const double low = (*random)() - std::minstd_rand::min();
    const double high = (*random)() - std::minstd_rand::min();
    return (low + high * kRange) / (kRange * kRange);
  }

  const double deviation_;
  bool has_kept_ = false;
  double kept_ = 0;
};

std::minstd_rand* ThreadRandom() {
  thread_local std::minstd_rand random(1);
  return &random;
}

// What a finger at the point types when it was meant to type `c`.
int32_t TypedCode(const KeyboardLayout& layout, float x, float y, int32_t c) {
  if (GetVisibleKeyGeometryAnyCase(layout, ToLowerBaseForm(c)) == nullptr) return c;
  const int32_t code = FindNearestKey(layout, x, y, /*visible_only=*/true)->code();
  if (code < 'a' || code > 'z') return c;
  return c >= 'A' && c <= 'Z' ? code - 'a' + 'A' : code;
}

}  // namespace

bool KeysEqual(const Key& a, const Key& b) {
  return a.code() == b.code() && a.label() == b.label() && a.x() == b.x() && a.y() == b.y() &&
         a.width() == b.width() && a.height() == b.height();
}

bool KeyboardLayoutsEqual(const KeyboardLayout& a, const KeyboardLayout& b) {
  return a.key_width() == b.key_width() && a.key_height() == b.key_height() &&
         a.height() == b.height() && a.width() == b.width() &&
         std::equal(a.keys().begin(), a.keys().end(), b.keys().begin(), b.keys().end(), KeysEqual);
}

const Key* GetKeyGeometry(const KeyboardLayout& layout, int32_t code) {
  for (const Key& key : layout.keys()) {
    if (key.code() == code) return &key;
  }
  return nullptr;
}

const Key* GetVisibleKeyGeometry(const KeyboardLayout& layout, int32_t code) {
  for (const Key& key : layout.keys()) {
    if (key.code() == code && !key.exclude_from_decoding()) return &key;
  }
  return nullptr;
}

const Key* GetVisibleKeyGeometryAnyCase(const KeyboardLayout& layout, int32_t code) {
  const Key* key = GetVisibleKeyGeometry(layout, ToLowerCodepointSimple(code));
  return key != nullptr ? key : GetVisibleKeyGeometry(layout, ToLowerBaseForm(code));
}

const Key* FindNearestKey(const KeyboardLayout& layout, float x, float y, bool visible_only) {
  const Key* nearest = nullptr;
  float best = std::numeric_limits<float>::infinity();
  for (const Key& key : layout.keys()) {
    if (visible_only && key.exclude_from_decoding()) continue;
    const float distance = std::hypot(x - key.x(), y - key.y());
    if (nearest != nullptr && !(distance < best)) continue;
    nearest = &key;
    best = distance;
  }
  return nearest;
}

TouchData SynthesizeNoisyTouchData(std::string_view text, float x_scale, float y_scale,
                                   const KeyboardLayout& layout) {
  NormalDistribution x_noise(layout.key_width() * x_scale);
  NormalDistribution y_noise(layout.key_width() * y_scale);
  TouchData data;
  data.set_is_gesture(false);
  for (const int32_t c : CodepointsFromUtf8(text)) {
    TouchPoint* point = data.add_touch_points();
    point->set_action(ACTION_DOWN);
    point->set_pointer_id(0);
    point->set_x(kNoPosition);
    point->set_y(kNoPosition);
    point->set_time(0);
    point->set_tapped_code(c);
    const Key* key = GetKeyGeometry(layout, ToLowerBaseForm(c));
    if (key == nullptr) continue;
    point->set_x(key->x() + x_noise.Draw(ThreadRandom()));
    point->set_y(key->y() + y_noise.Draw(ThreadRandom()));
    point->set_tapped_code(TypedCode(layout, point->x(), point->y(), c));
  }
  return data;
}

}  // namespace decoder
}  // namespace keyboard
