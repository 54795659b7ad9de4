/*
 * Makes CompactComposedLexiconLmFst known as an FST type during static initialization.
 */
#include "speech/portable/fst/compact/compact_composed_lexicon_lm_fst.h"
#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<CompactComposedLexiconLmFst> registerer;

}  // namespace
}  // namespace speech
