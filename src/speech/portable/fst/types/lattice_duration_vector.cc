/*
 * Registers the library's VectorFst for arcs of type LatticeDurationArc.
 */
#include "speech/portable/fst/fst_file.h"
#include "speech/portable/fst/lattice_duration_arc.h"

namespace speech {
namespace {

const FstTypeRegisterer<fst::VectorFst<LatticeDurationArc>> registerer;

}  // namespace
}  // namespace speech
