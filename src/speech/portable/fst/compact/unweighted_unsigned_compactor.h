/*
 * Packs arcs into fixed 12-byte elements and unpacks them again for the library's compact FSTs. A
 * final state is passed through the same two methods as an arc without an input label, and 0xFFFF
 * stands for it in the element. Compact does not check ranges, so Compatible has to accept an FST
 * before its arcs are packed.
 */
#ifndef SPEECH_PORTABLE_FST_COMPACT_UNWEIGHTED_UNSIGNED_COMPACTOR_H_
#define SPEECH_PORTABLE_FST_COMPACT_UNWEIGHTED_UNSIGNED_COMPACTOR_H_

#include <fst/arc.h>
#include <fst/fst.h>

#include <cstdint>
#include <istream>
#include <ostream>
#include <string>

namespace speech {

// Turns the arcs of unweighted FSTs whose input labels fit in 16 bits into elements of 12 bytes.
class UnweightedUnsignedCompactor {
 public:
  using Arc = fst::StdArc;
  using StateId = Arc::StateId;

  // Input label 0xFFFF: the state is final.
  struct Element {
    uint16_t ilabel = 0;
    uint8_t weight = 0;  // always 0
    // Keeps olabel at offset 4 without a hidden gap: 2 + 1 + 1 + 4 + 4 = 12 bytes.
    uint8_t padding = 0;
    uint32_t olabel = 0;
    uint32_t nextstate = 0;
  };

  Element Compact(StateId, const Arc& arc) const {
    // This must come before the narrowing below. The other fields stay 0, and Expand does not look
    // at them.
    if (arc.ilabel == fst::kNoLabel) return {kFinal};
    return {static_cast<uint16_t>(arc.ilabel), 0, 0, static_cast<uint32_t>(arc.olabel),
            static_cast<uint32_t>(arc.nextstate)};
  }
  Arc Expand(StateId, const Element& e, uint8_t = fst::kArcValueFlags) const {
    if (e.ilabel == kFinal) {
      return {fst::kNoLabel, fst::kNoLabel, Arc::Weight::One(), fst::kNoStateId};
    }
    return {e.ilabel, static_cast<int>(e.olabel), Arc::Weight::One(),
            static_cast<int>(e.nextstate)};
  }

  // -1 tells the library that states differ in their number of elements.
  constexpr ssize_t Size() const { return -1; }
  constexpr uint64_t Properties() const { return fst::kUnweighted; }
  bool Compatible(const fst::Fst<Arc>& fst) const;
  static const std::string& Type();

  // The compactor has no data, so nothing is written and Read takes nothing from the stream. The
  // caller owns what Read returns.
  bool Write(std::ostream&) const { return true; }
  static UnweightedUnsignedCompactor* Read(std::istream&) {
    return new UnweightedUnsignedCompactor;
  }

 private:
  static constexpr uint16_t kFinal = 0xFFFF;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_UNWEIGHTED_UNSIGNED_COMPACTOR_H_
