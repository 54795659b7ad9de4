#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_VISITOR_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_VISITOR_H_

#include <fst/matcher-fst.h>

#include <memory>
#include <type_traits>

#include "speech/portable/fst/compact/lookahead_fst_types.h"

namespace speech_decoder {
namespace keyboard {

namespace internal {

template <const char* type, typename LookAheadFst, typename Visitor>
bool VisitIfNamed(const fst::Fst<fst::StdArc>& fst, Visitor* visitor) {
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
  using namespace speech;  // the types and their names
  return VisitIfNamed<fst::olabel_lookahead_fst_type, fst::StdOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<compact_olabel_lookahead_fst_type, CompactOLabelLookAheadFst>(fst,
                                                                                    &visitor) ||
         VisitIfNamed<kStdCompactConstOLabelLookAheadFstType, StdCompactConstOLabelLookAheadFst>(
             fst, &visitor) ||
         VisitIfNamed<kStdConstOLabelLookAheadFstType, StdConstOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kStdConstCompactOLabelLookAheadFstType, StdConstCompactOLabelLookAheadFst>(
             fst, &visitor) ||
         VisitIfNamed<kStdCompactConstCompactOLabelLookAheadFstType,
                      StdCompactConstCompactOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kStdLowOrder2122ConstCompactOLabelLookAheadFstType,
                      StdLowOrder2122ConstCompactOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kShortMonotoneShrunkCompressedOLabelLookAheadFstType,
                      ShortMonotoneShrunkCompressedOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kShortUnweightedShrunkConstOLabelLookAheadFstType,
                      ShortUnweightedShrunkConstOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFstType,
                      ShortUnweightedMonotoneShrunkCompressedOLabelLookAheadFst>(fst, &visitor) ||
         VisitIfNamed<kShortUnweightedMonotoneShrunkConstOLabelLookAheadFstType,
                      ShortUnweightedMonotoneShrunkConstOLabelLookAheadFst>(fst, &visitor);
}

// The labels that each state of a lookahead FST reaches, for one thread. Null when its file lacked
// them: the FST's own matcher must not be asked for then.
template <typename LookAheadFst>
std::shared_ptr<typename LookAheadFst::MatcherData> ReachableLabels(const LookAheadFst& fst) {
  if (fst.GetAddOn() == nullptr) return nullptr;
  auto labels = fst.GetAddOn()->SharedSecond();
  using Labels = typename LookAheadFst::MatcherData;
  if constexpr (std::is_same_v<Labels, speech::CompressedLabelReachableData>) {
    // Decodes into a set of its own, which other users of the lexicon must not share.
    if (labels != nullptr) labels = std::make_shared<Labels>(*labels);
  }
  return labels;
}

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_LOOKAHEAD_FST_VISITOR_H_
