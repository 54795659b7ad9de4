/*
 * Defines a weight with which the library's algorithms can work on lattices, and the step that
 * leads back to frames. Plus chooses one whole weight and Times adds part by part, so a duration
 * stays with the costs of its own path. The operations are free functions that the library finds
 * by argument-dependent lookup, so they must stay in the namespace of the weight. Equality covers
 * all three parts, which makes Zero one exact value that Plus and Times test for before they
 * calculate.
 */
#ifndef SPEECH_PORTABLE_FST_LATTICE_DURATION_ARC_H_
#define SPEECH_PORTABLE_FST_LATTICE_DURATION_ARC_H_

#include <fst/arc.h>
#include <fst/float-weight.h>
#include <fst/mutable-fst.h>
#include <fst/weight.h>

#include <cmath>
#include <cstdint>
#include <cstring>
#include <istream>
#include <limits>
#include <ostream>
#include <string>

#include "speech/portable/fst/lattice_arc.h"

namespace speech {

// The weight of a lattice whose arcs keep their length in time while arcs are joined: two costs,
// whose sum orders weights, and a number of frames. Absolute frames would not survive that.
template <typename W>
struct LatticeDurationWeight {
  using ReverseWeight = LatticeDurationWeight;

  W value1 = W::One();  // the input cost
  W value2 = W::One();  // the graph cost
  int32_t duration = 0;

  LatticeDurationWeight() = default;
  LatticeDurationWeight(W value1, W value2, int32_t duration)
      : value1(value1), value2(value2), duration(duration) {}

  // With the longest duration, Zero also loses ties against other weights of infinite cost.
  static const LatticeDurationWeight& Zero() {
    static const LatticeDurationWeight zero(W::Zero(), W::Zero(),
                                            std::numeric_limits<int32_t>::max());
    return zero;
  }
  static const LatticeDurationWeight& One() {
    static const LatticeDurationWeight one;
    return one;
  }
  // For float weights the costs are NaN, so NoWeight does not even equal itself; Member is the way
  // to detect it.
  static const LatticeDurationWeight& NoWeight() {
    static const LatticeDurationWeight none(W::NoWeight(), W::NoWeight(), 0);
    return none;
  }
  // The name becomes the arc type in FST files, so changing it makes existing files unreadable.
  static const std::string& Type() {
    static const std::string type = "lattice_duration_" + W::Type();
    return type;
  }
  // kPath and kIdempotent hold because Plus returns one of its arguments; shortest-path algorithms
  // rely on that.
  static constexpr uint64_t Properties() {
    return fst::kLeftSemiring | fst::kRightSemiring | fst::kCommutative | fst::kPath |
           fst::kIdempotent;
  }

  // The combined cost.
  float Sum() const { return value1.Value() + value2.Value(); }
  // Comparisons with NaN are false, so NaN is rejected along with minus infinity. Plus infinity
  // passes, as Zero must be a member.
  bool Member() const {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    return value1.Value() > -kInfinity && value2.Value() > -kInfinity;
  }
  LatticeDurationWeight Reverse() const { return *this; }
  // Only the costs are rounded; durations are whole frames and must match exactly.
  LatticeDurationWeight Quantize(float delta = fst::kDelta) const {
    return {value1.Quantize(delta), value2.Quantize(delta), duration};
  }
  // Rotates the bits of the sum left by five and mixes in the duration. Weights that split the
  // same sum differently, such as (1, 2, 5) and (2, 1, 5), collide, and equality has to tell them
  // apart.
  size_t Hash() const {
    const float sum = Sum();
    uint32_t bits;
    std::memcpy(&bits, &sum, sizeof bits);
    return static_cast<uint32_t>(duration) ^ (bits >> 27 | bits << 5);
  }

  // The order of the fields must stay that of Write.
  std::istream& Read(std::istream& stream) {
    value1.Read(stream);
    value2.Read(stream);
    return fst::ReadType(stream, &duration);
  }
  std::ostream& Write(std::ostream& stream) const {
    value1.Write(stream);
    value2.Write(stream);
    return fst::WriteType(stream, duration);
  }
};

// Infinite costs alone do not make a Zero: with a duration of 5 the weight compares as different.
template <typename W>
bool operator==(const LatticeDurationWeight<W>& a, const LatticeDurationWeight<W>& b) {
  return a.duration == b.duration && a.value1 == b.value1 && a.value2 == b.value2;
}
template <typename W>
bool operator!=(const LatticeDurationWeight<W>& a, const LatticeDurationWeight<W>& b) {
  return !(a == b);
}
// `delta` loosens the comparison of the costs only.
template <typename W>
bool ApproxEqual(const LatticeDurationWeight<W>& a, const LatticeDurationWeight<W>& b,
                 float delta = fst::kDelta) {
  return a.duration == b.duration && ApproxEqual(a.value1, b.value1, delta) &&
         ApproxEqual(a.value2, b.value2, delta);
}

// The cheaper of the two; of equally cheap ones that with the smaller first cost, then the shorter,
// then `b`.
template <typename W>
LatticeDurationWeight<W> Plus(const LatticeDurationWeight<W>& a,
                              const LatticeDurationWeight<W>& b) {
  using Weight = LatticeDurationWeight<W>;
  if (!a.Member() || !b.Member()) return Weight::NoWeight();
  if (a == Weight::Zero()) return b;
  if (b == Weight::Zero()) return a;
  // The sum decides before the length does: (3, 0, 9) with sum 3 beats (1, 3, 1) with sum 4.
  const float sum_a = a.Sum(), sum_b = b.Sum();
  if (sum_a != sum_b) return sum_a < sum_b ? a : b;
  const float first_a = a.value1.Value(), first_b = b.value1.Value();
  if (first_a != first_b) return first_a < first_b ? a : b;
  return a.duration < b.duration ? a : b;
}

namespace internal {

// Durations of impossible weights may leave the range of an int32; they then wrap around.
inline int32_t AddDurations(int32_t a, int32_t b) {
  // Unsigned arithmetic wraps where signed overflow would be undefined: 2147483647 + 1 gives
  // -2147483648.
  return static_cast<int32_t>(static_cast<uint32_t>(a) + static_cast<uint32_t>(b));
}
inline int32_t SubtractDurations(int32_t a, int32_t b) {
  return static_cast<int32_t>(static_cast<uint32_t>(a) - static_cast<uint32_t>(b));
}

}  // namespace internal

// Joins two weights along a path: (1, 2, 3) and (10, 20, 30) give (11, 22, 33).
template <typename W>
LatticeDurationWeight<W> Times(const LatticeDurationWeight<W>& a,
                               const LatticeDurationWeight<W>& b) {
  using Weight = LatticeDurationWeight<W>;
  // Comes before the test for Zero, so that an invalid weight is not hidden by a Zero on the other
  // side.
  if (!a.Member() || !b.Member()) return Weight::NoWeight();
  // Without this, adding a duration to that of Zero would wrap around, and the result would no
  // longer equal Zero.
  if (a == Weight::Zero() || b == Weight::Zero()) return Weight::Zero();
  return {W(a.value1.Value() + b.value1.Value()), W(a.value2.Value() + b.value2.Value()),
          internal::AddDurations(a.duration, b.duration)};
}

// Undoes Times part by part; the side does not matter, as Times is commutative. Durations may
// become negative: (5, 3, 7) by (1, 1, 9) gives (4, 2, -2). Zero has no special case: divided by
// (1, 1, 9) it keeps its infinite costs, but its duration becomes 2147483638.
template <typename W>
LatticeDurationWeight<W> Divide(const LatticeDurationWeight<W>& a,
                                const LatticeDurationWeight<W>& b,
                                fst::DivideType = fst::DIVIDE_ANY) {
  const auto divide = [](const W& dividend, const W& divisor) {
    // Also false for a NaN divisor, so the result is NaN either way.
    return divisor.Value() > -std::numeric_limits<float>::infinity()
               ? W(dividend.Value() - divisor.Value())
               : W(std::numeric_limits<float>::quiet_NaN());
  };
  return {divide(a.value1, b.value1), divide(a.value2, b.value2),
          internal::SubtractDurations(a.duration, b.duration)};
}

template <typename W>
std::ostream& operator<<(std::ostream& stream, const LatticeDurationWeight<W>& weight) {
  fst::CompositeWeightWriter writer(stream);
  writer.WriteBegin();
  writer.WriteElement(weight.value1);
  writer.WriteElement(weight.value2);
  writer.WriteElement(weight.duration);
  writer.WriteEnd();
  return stream;
}

template <typename W>
std::istream& operator>>(std::istream& stream, LatticeDurationWeight<W>& weight) {
  fst::CompositeWeightReader reader(stream);
  reader.ReadBegin();
  reader.ReadElement(&weight.value1);
  reader.ReadElement(&weight.value2);
  // `true` marks the last element, after which no separator is expected.
  reader.ReadElement(&weight.duration, true);
  reader.ReadEnd();
  return stream;
}

using LatticeDurationArc = fst::ArcTpl<LatticeDurationWeight<fst::TropicalWeight>>;

// Turns durations back into frames: an arc starts when the best path to its state ends. Replaces
// what `lattice` held.
void ConvertToFrames(const fst::Fst<LatticeDurationArc>& durations,
                     fst::MutableFst<fst::StdLatticeArc>* lattice);

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_LATTICE_DURATION_ARC_H_
