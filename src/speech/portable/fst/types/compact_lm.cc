/*
 * Registers CompactLmFst as an FST type during static initialization.
 */
#include "speech/portable/fst/compact/compact_lm_fst.h"
#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<CompactLmFst> registerer;

}  // namespace
}  // namespace speech
