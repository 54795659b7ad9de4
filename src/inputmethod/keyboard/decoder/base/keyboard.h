#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {

constexpr float kPi = 3.14159265f;

constexpr float Square(float x) { return x * x; }

struct Point {
  float x;
  float y;
};

// The direction from one point to another in radians, 0 when they are the same.
float Direction(Point from, Point to);

// The squared distance from a point to the nearest point of the segment from `a` to `b`.
float SegmentDistanceSquared(Point point, Point a, Point b);

// The geometry of the keys that can be decoded. Keys go by their index, in the order of the layout.
class Keyboard {
 public:
  struct KeyPair {
    uint16_t from;
    uint16_t to;
    float angle;  // may lie outside of -pi to pi
  };

  // Null when the layout has no such key.
  static std::unique_ptr<Keyboard> Create(const KeyboardLayout& layout);

  // The sizes of a typical key and of the whole keyboard.
  float key_width() const { return key_width_; }
  float key_height() const { return key_height_; }
  float width() const { return width_; }
  float height() const { return height_; }

  int size() const { return static_cast<int>(keys_.size()); }
  int32_t code(int key) const { return keys_[key].code; }
  Point center(int key) const { return keys_[key].center; }

  // The first key with the code, -1 when there is none.
  int GetKeyIndex(int32_t code) const;
  // The code of the key whose centre is nearest.
  int32_t NearestKeyCode(float x, float y) const;

  // Between the centres of two keys.
  float Distance(int key, int other) const;
  // From the point to the centre of the key or, for a wide key, to the line through its middle.
  float SquaredDistanceToKey(float x, float y, int key) const;

  // The pairs of different keys whose direction lies within pi/4 of the angle, itself between -pi
  // and pi.
  absl::Span<const KeyPair> KeyPairsInDirection(float angle) const;

  // A flagged key fits no tap.
  bool IsKeyFlagged(int key) const { return key >= 0 && key < size() && keys_[key].flagged; }
  void FlagKey(int key) { keys_[key].flagged = true; }

 private:
  struct KeyGeometry {
    int32_t code;
    Point center;
    float width;
    bool flagged;
  };

  Keyboard() = default;
  void FindKeyPairs();

  float key_width_;
  float key_height_;
  float width_;
  float height_;
  std::vector<KeyGeometry> keys_;
  std::vector<KeyPair> pairs_;  // by angle
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_KEYBOARD_H_
