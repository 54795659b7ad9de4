/*
 * Registers StdLowOrder2122ConstCompactOLabelLookAheadFst, with the reader for lookahead files.
 */
#include "speech/portable/fst/compact/lookahead_fst_types.h"

namespace speech {
namespace {

const LookAheadTypeRegisterer<StdLowOrder2122ConstCompactOLabelLookAheadFst> registerer;

}  // namespace
}  // namespace speech
