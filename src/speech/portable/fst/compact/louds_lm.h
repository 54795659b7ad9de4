#ifndef SPEECH_PORTABLE_FST_COMPACT_LOUDS_LM_H_
#define SPEECH_PORTABLE_FST_COMPACT_LOUDS_LM_H_

#include <fst/fst.h>

#include <cstdint>

#include "speech/portable/fst/tropical_short_weight.h"

namespace speech {

// What the compact FSTs of language models share.

// The size of an array of bits, stored in 64-bit words.
inline int64_t BitBytes(int64_t num_bits) { return (num_bits + 63) / 64 * 8; }

// With those behind the last bit, in the same word, which an index over the bits counts too: there
// are none in a sound file.
uint64_t CountOnes(const uint64_t* bits, uint64_t size);

// Whether 2 * num_nodes + 1 bits are the shape of a trie in level order, so that walks over it end
// and stay within it: "10", then for each node a 1 for each child and a 0.
bool IsTrieShape(const uint64_t* bits, uint64_t num_nodes);

// Where the back-off arcs from the start state end; -1, after an ERROR line, when they go in
// circles or there is no start.
int32_t FindUnigramState(const fst::Fst<fst::StdArc>& lm);

// The stored form of a weight given in steps.
fst::TropicalShortWeight QuantizeWeight(double steps);

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_LOUDS_LM_H_
