/*
 * Registers the library's VectorFst for arcs of type LogLatticeArc.
 */
#include "speech/portable/fst/fst_file.h"
#include "speech/portable/fst/lattice_arc.h"

namespace speech {
namespace {

const FstTypeRegisterer<fst::VectorFst<fst::LogLatticeArc>> registerer;

}  // namespace
}  // namespace speech
