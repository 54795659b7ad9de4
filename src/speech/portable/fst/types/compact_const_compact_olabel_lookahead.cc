/*
 * Registers StdCompactConstCompactOLabelLookAheadFst as a lookahead type during static
 * initialization.
 */
#include "speech/portable/fst/compact/lookahead_fst_types.h"

namespace speech {
namespace {

const LookAheadTypeRegisterer<StdCompactConstCompactOLabelLookAheadFst> registerer;

}  // namespace
}  // namespace speech
