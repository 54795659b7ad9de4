/*
 * Registers LowOrder4424CompressedFst through the plain registerer, not the lookahead one.
 */
#include "speech/portable/fst/compact/lookahead_fst_types.h"

namespace speech {
namespace {

const FstTypeRegisterer<LowOrder4424CompressedFst> registerer;

}  // namespace
}  // namespace speech
