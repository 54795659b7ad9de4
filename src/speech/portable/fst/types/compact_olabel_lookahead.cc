/*
 * Registers CompactOLabelLookAheadFst, with the reader for lookahead files.
 */
#include "speech/portable/fst/compact_olabel_lookahead_fst.h"

namespace speech {
namespace {

const LookAheadTypeRegisterer<CompactOLabelLookAheadFst> registerer;

}  // namespace
}  // namespace speech
