#ifndef SPEECH_PORTABLE_FST_COMPACT_OLABEL_LOOKAHEAD_FST_H_
#define SPEECH_PORTABLE_FST_COMPACT_OLABEL_LOOKAHEAD_FST_H_

#include <fst/compact-fst.h>

#include "speech/portable/fst/olabel_lookahead_fst.h"

namespace speech {

inline constexpr char compact_olabel_lookahead_fst_type[] = "compact_olabel_lookahead";

// An unweighted lexicon with the library's own data for looking ahead on output labels. The only
// lookahead type that can be built from any FST; building it renumbers the output labels.
template <typename Arc>
using CompactOLabelLookAhead =
    OLabelLookAheadFst<fst::CompactUnweightedFst<Arc>, fst::LabelReachableData<int>,
                       compact_olabel_lookahead_fst_type>;

using CompactOLabelLookAheadFst = CompactOLabelLookAhead<fst::StdArc>;

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_OLABEL_LOOKAHEAD_FST_H_
