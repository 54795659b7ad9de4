/*
 * Keeps a cost as a whole number of steps, with 254 for infinite and 255 for no valid weight, and
 * defines the semiring operations on it. Plus picks the smaller cost, Times adds and Divide
 * subtracts. Sums and differences are formed as int and limited before they return to a byte, so
 * they cannot wrap around.
 */
#ifndef SPEECH_PORTABLE_FST_TROPICAL_SHORT_WEIGHT_H_
#define SPEECH_PORTABLE_FST_TROPICAL_SHORT_WEIGHT_H_

#include <fst/weight.h>

#include <algorithm>
#include <cstdint>
#include <istream>
#include <ostream>
#include <string>

namespace fst {

// A tropical weight in one byte, counted in steps whose size belongs to the FST that stores it.
class TropicalShortWeight {
 public:
  using ReverseWeight = TropicalShortWeight;

  // Leaves the byte unset in a plain declaration; assign a weight before reading it.
  TropicalShortWeight() = default;
  constexpr explicit TropicalShortWeight(uint8_t steps) : steps_(steps) {}

  static constexpr TropicalShortWeight Zero() { return TropicalShortWeight(254); }  // infinite
  static constexpr TropicalShortWeight One() { return TropicalShortWeight(0); }
  static constexpr TropicalShortWeight NoWeight() { return TropicalShortWeight(255); }
  static const std::string& Type() {
    static const std::string type = "short_tropical";
    return type;
  }
  static constexpr uint64_t Properties() {
    // Path and idempotent hold because Plus returns one of its two arguments.
    return kLeftSemiring | kRightSemiring | kCommutative | kPath | kIdempotent;
  }

  constexpr uint8_t Value() const { return steps_; }
  constexpr bool Member() const { return steps_ != 255; }
  // Steps are whole numbers already, so there is nothing to round.
  TropicalShortWeight Quantize(float = kDelta) const { return *this; }
  TropicalShortWeight Reverse() const { return *this; }
  size_t Hash() const { return steps_; }

  std::istream& Read(std::istream& stream) { return ReadType(stream, &steps_); }
  std::ostream& Write(std::ostream& stream) const { return WriteType(stream, steps_); }

 private:
  uint8_t steps_;
};

static_assert(sizeof(TropicalShortWeight) == 1, "files hold it as a byte");

constexpr bool operator==(TropicalShortWeight a, TropicalShortWeight b) {
  return a.Value() == b.Value();
}
constexpr bool operator!=(TropicalShortWeight a, TropicalShortWeight b) { return !(a == b); }
// Compares exactly and ignores the tolerance.
inline bool ApproxEqual(TropicalShortWeight a, TropicalShortWeight b, float = kDelta) {
  return a == b;
}

inline TropicalShortWeight Plus(TropicalShortWeight a, TropicalShortWeight b) {
  if (!a.Member() || !b.Member()) return TropicalShortWeight::NoWeight();
  // Infinite is larger than any finite count, so it loses: 3 and 254 give 3.
  return a.Value() < b.Value() ? a : b;
}

inline TropicalShortWeight Times(TropicalShortWeight a, TropicalShortWeight b) {
  if (!a.Member() || !b.Member()) return TropicalShortWeight::NoWeight();
  // Stops at infinite: 200 and 100 give 254, not 300 - 256 = 44.
  return TropicalShortWeight(
      std::min<int>(a.Value() + b.Value(), TropicalShortWeight::Zero().Value()));
}

inline TropicalShortWeight Divide(TropicalShortWeight a, TropicalShortWeight b,
                                  DivideType = DIVIDE_ANY) {
  // Dividing by infinite has no answer, even for an infinite dividend.
  if (!a.Member() || !b.Member() || b == TropicalShortWeight::Zero()) {
    return TropicalShortWeight::NoWeight();
  }
  // Infinite must stay infinite; subtracting 4 steps would make it a finite 250.
  if (a == TropicalShortWeight::Zero()) return a;
  // A larger divisor gives 0, as in 5 - 7.
  return TropicalShortWeight(std::max(a.Value() - b.Value(), 0));
}

inline std::ostream& operator<<(std::ostream& stream, TropicalShortWeight weight) {
  // Without the cast the byte would print as a character.
  return stream << static_cast<int>(weight.Value());
}
inline std::istream& operator>>(std::istream& stream, TropicalShortWeight& weight) {
  // Reads a number by way of int, since a byte would take one character. On failure the weight
  // keeps its value.
  int steps;
  if (stream >> steps) weight = TropicalShortWeight(steps);
  return stream;
}

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_TROPICAL_SHORT_WEIGHT_H_
