#ifndef SPEECH_PORTABLE_FST_LATTICE_ARC_H_
#define SPEECH_PORTABLE_FST_LATTICE_ARC_H_

#include <fst/arc.h>

#include "speech/portable/fst/lattice_weight.h"

namespace fst {

// The arcs of the word lattices that a search produces.
using StdLatticeArc = ArcTpl<StdLatticeWeight>;
using LogLatticeArc = ArcTpl<LogLatticeWeight>;

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_LATTICE_ARC_H_
