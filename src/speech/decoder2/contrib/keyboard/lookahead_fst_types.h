#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_TYPES_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_TYPES_H_

#include <fst/matcher-fst.h>

#include "speech/portable/fst/compact/lookahead_fst_types.h"
#include "speech/portable/fst/compact_olabel_lookahead_fst.h"

namespace speech_decoder {
namespace keyboard {

namespace internal {

template <typename LookAheadFst, typename Visitor>
bool VisitIfNamed(const char* type, const fst::Fst<fst::StdArc>& fst, Visitor* visitor) {
  if (fst.Type() != type) return false;
  (*visitor)(static_cast<const LookAheadFst&>(fst));
  return true;
}

}  // namespace internal

// Calls the visitor with the FST as what its type name says it is. False for an FST without
// lookahead on output labels.
template <typename Visitor>
bool VisitLookAheadFst(const fst::Fst<fst::StdArc>& fst, Visitor visitor) {
  using internal::VisitIfNamed;
  return VisitIfNamed<fst::StdOLabelLookAheadFst>(fst::olabel_lookahead_fst_type, fst, &visitor) ||
         VisitIfNamed<speech::CompactOLabelLookAheadFst>(speech::compact_olabel_lookahead_fst_type,
                                                         fst, &visitor) ||
         VisitIfNamed<speech::StdCompactConstOLabelLookAheadFst>(
             speech::kStdCompactConstOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::StdConstOLabelLookAheadFst>(speech::kStdConstOLabelLookAheadFstType,
                                                          fst, &visitor) ||
         VisitIfNamed<speech::StdConstCompactOLabelLookAheadFst>(
             speech::kStdConstCompactOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::StdCompactConstCompactOLabelLookAheadFst>(
             speech::kStdCompactConstCompactOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::StdLowOrder2122ConstCompactOLabelLookAheadFst>(
             speech::kStdLowOrder2122ConstCompactOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::ShortMonotoneShrunkCompressedOLabelLookAheadFst>(
             speech::kShortMonotoneShrunkCompressedOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::ShortUnweightedShrunkConstOLabelLookAheadFst>(
             speech::kShortUnweightedShrunkConstOLabelLookAheadFstType, fst, &visitor) ||
         VisitIfNamed<speech::ShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFst>(
             speech::kShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFstType, fst,
             &visitor) ||
         VisitIfNamed<speech::ShortUnweightedMonotoneShrunkConstOLabelLookAheadFst>(
             speech::kShortUnweightedMonotoneShrunkConstOLabelLookAheadFstType, fst, &visitor);
}

// Whether a lookahead FST holds the labels that each of its states reaches. A file may lack them,
// and the FST's own matcher must not be asked for then.
template <typename LookAheadFst>
bool HasReachableLabels(const LookAheadFst& fst) {
  return fst.GetAddOn() != nullptr && fst.GetAddOn()->Second() != nullptr;
}

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_TYPES_H_
