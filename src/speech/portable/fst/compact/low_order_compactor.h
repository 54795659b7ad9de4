/*
 * Packs arcs into small fixed elements and back, and checks beforehand or afterwards whether an
 * FST fits. Compact narrows each field without a check, Expand widens it again, and Compatible
 * finds the labels and states that narrowing would spoil. The three share one convention: a field
 * with all bits set means none, so that value is not available to real labels and states. The
 * field widths are template parameters and show up in the type name and in the element size, both
 * of which files depend on.
 */
#ifndef SPEECH_PORTABLE_FST_COMPACT_LOW_ORDER_COMPACTOR_H_
#define SPEECH_PORTABLE_FST_COMPACT_LOW_ORDER_COMPACTOR_H_

#include <fst/arc.h>
#include <fst/fst.h>

#include <cmath>
#include <cstdint>
#include <istream>
#include <limits>
#include <ostream>
#include <string>

#include "base/logging.h"
#include "speech/portable/fst/half_float.h"

namespace fst {

// Turns the arcs of FSTs with few labels and states into elements with narrow fields and a binary16
// weight.
template <typename ILabel, typename OLabel, typename CompactStateId>
class LowOrderCompactor {
 public:
  using Arc = StdArc;
  using StateId = Arc::StateId;

  // All bits set in a label or state: none. Without an input label it holds the final weight.
  struct Element {
    uint16_t weight = 0;
    // The largest value, 65535 for 16 bits, is also what kNoLabel, or -1, turns into when it is
    // cast to this type.
    ILabel ilabel = std::numeric_limits<ILabel>::max();
    OLabel olabel = std::numeric_limits<OLabel>::max();
    CompactStateId nextstate = std::numeric_limits<CompactStateId>::max();
  };

  // The library compacts an FST first and then asks whether it was compatible.
  Element Compact(StateId, const Arc& arc) const {
    // The casts drop high bits silently: input label 70000 would become 4464 in 16 bits. Only
    // Compatible notices that, so its answer has to be heeded before the elements are used.
    return {speech::FloatToHalf(arc.weight.Value()), static_cast<ILabel>(arc.ilabel),
            static_cast<OLabel>(arc.olabel), static_cast<CompactStateId>(arc.nextstate)};
  }
  Arc Expand(StateId, const Element& e, uint8_t = kArcValueFlags) const {
    const float weight = speech::HalfToFloat(e.weight);
    // The mark for none has to be turned back into -1 explicitly, because 65535 widened to int
    // would stay 65535.
    if (e.ilabel == std::numeric_limits<ILabel>::max()) {
      return {kNoLabel, kNoLabel, weight, kNoStateId};
    }
    return {static_cast<int>(e.ilabel), static_cast<int>(e.olabel), weight,
            static_cast<int>(e.nextstate)};
  }

  // -1 tells the library that the number of elements differs from state to state, so it has to
  // keep offsets.
  constexpr ssize_t Size() const { return -1; }
  // Promises no properties, since arcs of this form may be of any kind.
  constexpr uint64_t Properties() const { return 0; }
  bool Compatible(const Fst<Arc>& fst) const;

  // "low_order_" and the sizes of the fields: input label, output label, weight, state.
  static const std::string& Type() {
    // Never deleted, so the name stays usable while other static objects are destroyed.
    static const std::string* const type = new std::string(
        "low_order_" + std::to_string(sizeof(ILabel)) + std::to_string(sizeof(OLabel)) + "2" +
        std::to_string(sizeof(CompactStateId)));
    return *type;
  }

  bool Write(std::ostream&) const { return true; }
  // The compactor has no state, so nothing is read. The caller owns the new object.
  static LowOrderCompactor* Read(std::istream&) { return new LowOrderCompactor; }

 private:
  template <typename Field>
  static bool IsInRange(int32_t value) {
    // A nonnegative int32 cannot reach 0xFFFFFFFF, so only the sign matters here.
    if (sizeof(Field) == 4) return value >= 0;
    // The cast makes negative values huge, so one comparison refuses them too: -5 becomes
    // 4294967291. The maximum itself is refused because it means none.
    return static_cast<uint32_t>(value) < std::numeric_limits<Field>::max();
  }
  static bool IsRepresentable(float weight) {
    const float magnitude = std::fabs(weight);
    // Infinities, NaN and zero pass; other weights must lie within the magnitudes that binary16
    // has.
    return !std::isfinite(weight) || magnitude == 0 ||
           (magnitude >= speech::kMinHalfSubnormal && magnitude <= speech::kMaxHalf);
  }
};

template <typename ILabel, typename OLabel, typename CompactStateId>
bool LowOrderCompactor<ILabel, OLabel, CompactStateId>::Compatible(const Fst<Arc>& fst) const {
  for (StateIterator<Fst<Arc>> states(fst); !states.Done(); states.Next()) {
    for (ArcIterator<Fst<Arc>> arcs(fst, states.Value()); !arcs.Done(); arcs.Next()) {
      const Arc& arc = arcs.Value();
      // Builds its text only when called, so arcs that fit cost no string.
      const auto place = [&] {
        return " on arc from state " + std::to_string(states.Value()) + " to state " +
               std::to_string(arc.nextstate);
      };
      if (!IsInRange<ILabel>(arc.ilabel)) {
        LOG(ERROR) << "Incompatible input label " << arc.ilabel << place();
        return false;
      }
      if (!IsInRange<OLabel>(arc.olabel)) {
        LOG(ERROR) << "Incompatible output label " << arc.olabel << place();
        return false;
      }
      // Only warns: a weight that is rounded to zero or overflows leaves the FST usable, whereas a
      // cut label or state would change its paths.
      if (!IsRepresentable(arc.weight.Value())) {
        LOG(WARNING) << "Problematic weight " << arc.weight << place();
      }
      if (!IsInRange<CompactStateId>(arc.nextstate)) {
        LOG(ERROR) << "Incompatible target state id " << place();
        return false;
      }
    }
  }
  return true;
}

using LowOrder2122Compactor = LowOrderCompactor<uint16_t, uint8_t, uint16_t>;
using LowOrder2224Compactor = LowOrderCompactor<uint16_t, uint16_t, uint32_t>;
using LowOrder4424Compactor = LowOrderCompactor<uint32_t, uint32_t, uint32_t>;

// Files hold elements of these sizes.
static_assert(sizeof(LowOrder2122Compactor::Element) == 8);
// Two bytes of padding before the 32-bit state make 2 + 2 + 2 + 2 + 4 = 12.
static_assert(sizeof(LowOrder2224Compactor::Element) == 12);
// Here the padding follows the weight: 2 + 2 + 4 + 4 + 4 = 16.
static_assert(sizeof(LowOrder4424Compactor::Element) == 16);

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_LOW_ORDER_COMPACTOR_H_
