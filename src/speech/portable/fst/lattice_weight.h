/*
 * Defines a weight for the FST library that keeps two costs apart and carries a frame span along
 * with them. Value() merges the costs into one number, by which Plus picks a winner and returns it
 * whole; Times and Divide treat each cost separately and take the frames of their left operand.
 * Kind supplies just a name and the equality test, so both instantiations share the arithmetic. A
 * NaN cost makes a weight invalid, which Member() reports.
 */
#ifndef SPEECH_PORTABLE_FST_LATTICE_WEIGHT_H_
#define SPEECH_PORTABLE_FST_LATTICE_WEIGHT_H_

#include <fst/float-weight.h>
#include <fst/weight.h>

#include <cmath>
#include <cstdint>
#include <cstring>
#include <istream>
#include <limits>
#include <ostream>
#include <string>

namespace fst {

// The weight of a word lattice: two costs, whose sum orders weights, and the frames between which
// an arc lies. `Kind` names the weight and tells when two of them are equal.
template <typename Kind>
struct LatticeWeight {
  using ReverseWeight = LatticeWeight;

  float input_cost = 0;  // what does not come from the decoding graph
  float graph_cost = 0;  // what does
  int32_t start_frame = 0;
  int32_t end_frame = 0;

  LatticeWeight() = default;
  LatticeWeight(float input_cost, float graph_cost, int32_t start_frame = 0, int32_t end_frame = 0)
      : input_cost(input_cost),
        graph_cost(graph_cost),
        start_frame(start_frame),
        end_frame(end_frame) {}

  static const LatticeWeight& Zero() {
    static const LatticeWeight zero(std::numeric_limits<float>::infinity(),
                                    std::numeric_limits<float>::infinity());
    return zero;
  }
  static const LatticeWeight& One() {
    static const LatticeWeight one;
    return one;
  }
  static const LatticeWeight& NoWeight() {
    static const LatticeWeight none(std::numeric_limits<float>::quiet_NaN(),
                                    std::numeric_limits<float>::quiet_NaN());
    return none;
  }
  static const std::string& Type() {
    static const std::string type = Kind::kType;
    return type;
  }
  // kPath promises that Plus returns one of its operands, which the library's shortest-path search
  // needs. kCommutative holds for Times as far as == can see: the frames do depend on the order.
  static constexpr uint64_t Properties() {
    return kLeftSemiring | kRightSemiring | kCommutative | kPath | kIdempotent;
  }

  // The combined cost. A cost of +infinity wins over one of -infinity.
  float Value() const {
    // Comes before the infinity test, which would otherwise turn (+infinity, NaN) into a plain
    // infinity and hide the NaN from Member().
    if (std::isnan(input_cost) || std::isnan(graph_cost)) {
      return std::numeric_limits<float>::quiet_NaN();
    }
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    // Adding +infinity and -infinity gives NaN, which would make the weight invalid.
    if (input_cost == kInfinity || graph_cost == kInfinity) return kInfinity;
    return input_cost + graph_cost;
  }
  bool Member() const { return !std::isnan(Value()); }
  LatticeWeight Reverse() const { return *this; }

  // Rounds each cost to the nearest multiple of delta, which must not be 0: with a delta of 0.25,
  // a cost of 0.4 gives 1.6, then floor(2.1) = 2 steps, hence 0.5. An infinite cost stays
  // infinite.
  LatticeWeight Quantize(float delta = kDelta) const {
    return {std::floor(input_cost / delta + 0.5f) * delta,
            std::floor(graph_cost / delta + 0.5f) * delta, start_frame, end_frame};
  }
  size_t Hash() const {
    const float value = Value();
    uint32_t bits;
    std::memcpy(&bits, &value, sizeof bits);
    return bits;
  }

  // The order of the fields is the binary format and has to match Write.
  std::istream& Read(std::istream& stream) {
    ReadType(stream, &input_cost);
    ReadType(stream, &graph_cost);
    ReadType(stream, &start_frame);
    return ReadType(stream, &end_frame);
  }
  std::ostream& Write(std::ostream& stream) const {
    WriteType(stream, input_cost);
    WriteType(stream, graph_cost);
    WriteType(stream, start_frame);
    return WriteType(stream, end_frame);
  }
};

// Equal when both costs are; the frames do not count.
struct TropicalLatticeKind {
  static constexpr char kType[] = "tropical lattice";
  template <typename Weight>
  static bool Equal(const Weight& a, const Weight& b) {
    return a.input_cost == b.input_cost && a.graph_cost == b.graph_cost;
  }
};

// Equal when the combined costs are.
struct LogLatticeKind {
  static constexpr char kType[] = "log lattice";
  template <typename Weight>
  static bool Equal(const Weight& a, const Weight& b) {
    // (+infinity, 1) equals Zero() here, since both combined costs are infinite; the tropical kind
    // tells them apart.
    return a.Value() == b.Value();
  }
};

using StdLatticeWeight = LatticeWeight<TropicalLatticeKind>;
using LogLatticeWeight = LatticeWeight<LogLatticeKind>;

template <typename Kind>
bool operator==(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b) {
  return Kind::Equal(a, b);
}
template <typename Kind>
bool operator!=(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b) {
  return !(a == b);
}
// Compares combined costs for either kind, so (1, 2) and (2, 1) are approximately equal even where
// == says they differ.
template <typename Kind>
bool ApproxEqual(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b, float delta = kDelta) {
  return FloatApproxEqual(a.Value(), b.Value(), delta);
}

// The cheaper of the two, with its frames; `b` when they cost the same.
template <typename Kind>
LatticeWeight<Kind> Plus(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b) {
  // A comparison with NaN is false, so without this a NaN in `a` would be lost and `b` returned.
  if (!a.Member() || !b.Member()) return LatticeWeight<Kind>::NoWeight();
  const auto is_zero = [](const LatticeWeight<Kind>& w) {
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    return w.input_cost == kInfinity && w.graph_cost == kInfinity;
  };
  if (is_zero(a)) return b;
  // Keeps Zero() neutral for an `a` like (+infinity, 1), whose combined cost is infinite too: the
  // comparison below would see a tie and return `b`.
  if (is_zero(b)) return a;
  return a.Value() < b.Value() ? a : b;
}

// Keeps the frames of `a`.
template <typename Kind>
LatticeWeight<Kind> Times(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b) {
  return {a.input_cost + b.input_cost, a.graph_cost + b.graph_cost, a.start_frame, a.end_frame};
}

template <typename Kind>
LatticeWeight<Kind> Divide(const LatticeWeight<Kind>& a, const LatticeWeight<Kind>& b,
                           DivideType = DIVIDE_ANY) {
  // A divisor of -infinity or NaN fails the comparison and yields NaN, so that the quotient is no
  // longer a member.
  const auto divide = [](float dividend, float divisor) {
    return divisor > -std::numeric_limits<float>::infinity()
               ? dividend - divisor
               : std::numeric_limits<float>::quiet_NaN();
  };
  return {divide(a.input_cost, b.input_cost), divide(a.graph_cost, b.graph_cost), a.start_frame,
          a.end_frame};
}

template <typename Kind>
std::ostream& operator<<(std::ostream& stream, const LatticeWeight<Kind>& weight) {
  CompositeWeightWriter writer(stream);
  writer.WriteBegin();
  // FloatWeight spells an infinite cost as a word that operator>> can read back.
  writer.WriteElement(FloatWeight(weight.input_cost));
  writer.WriteElement(FloatWeight(weight.graph_cost));
  writer.WriteElement(weight.start_frame);
  writer.WriteElement(weight.end_frame);
  writer.WriteEnd();
  return stream;
}

template <typename Kind>
std::istream& operator>>(std::istream& stream, LatticeWeight<Kind>& weight) {
  CompositeWeightReader reader(stream);
  reader.ReadBegin();
  FloatWeight input_cost, graph_cost;
  reader.ReadElement(&input_cost);
  reader.ReadElement(&graph_cost);
  reader.ReadElement(&weight.start_frame);
  reader.ReadElement(&weight.end_frame, true);
  reader.ReadEnd();
  weight.input_cost = input_cost.Value();
  weight.graph_cost = graph_cost.Value();
  return stream;
}

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_LATTICE_WEIGHT_H_
