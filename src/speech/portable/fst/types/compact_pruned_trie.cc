/*
 * Makes CompactPrunedTrieFst known as an FST type during static initialization.
 */
#include "speech/portable/fst/compact/compact_pruned_trie_fst.h"
#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

const FstTypeRegisterer<CompactPrunedTrieFst> registerer;

}  // namespace
}  // namespace speech
