/*
 * Checks and measures the parts from which compact language model FSTs are built. IsTrieShape has
 * to accept a bit array before walks over it can count on ending; the other functions count bits,
 * follow back-off arcs and round weights.
 */
#include "speech/portable/fst/compact/louds_lm.h"

#include <cmath>

#include "absl/container/flat_hash_set.h"
#include "base/logging.h"

namespace speech {

uint64_t CountOnes(const uint64_t* bits, uint64_t size) {
  uint64_t count = 0;
  for (uint64_t i = 0; i < (size + 63) / 64; ++i) count += __builtin_popcountll(bits[i]);
  return count;
}

bool IsTrieShape(const uint64_t* bits, uint64_t num_nodes) {
  if (num_nodes == 0 || (bits[0] & 3) != 1) return false;
  const uint64_t size = 2 * num_nodes + 1;
  uint64_t node = 0;
  for (uint64_t start = 0; start < size; start += 64) {
    const uint64_t word = bits[start / 64];
    // Bits behind the last one must be 0, since CountOnes would count them too.
    if (size - start < 64 && word >> (size - start) != 0) return false;
    // A node comes after its parent when no more zeros than nodes are before it. Most words need no
    // closer look.
    if (start + 63 <= 2 * node) {
      node += __builtin_popcountll(word);
      continue;
    }
    // Visits the ones from the lowest up. With one node so far, the next may stand at bit 2 but
    // not at 3.
    for (uint64_t left = word; left != 0; left &= left - 1, ++node) {
      if (start + __builtin_ctzll(left) > 2 * node) return false;
    }
  }
  return node == num_nodes;
}

int32_t FindUnigramState(const fst::Fst<fst::StdArc>& lm) {
  absl::flat_hash_set<int32_t> seen;
  int32_t state = lm.Start();
  while (state != fst::kNoStateId && seen.insert(state).second) {
    const fst::ArcIterator<fst::Fst<fst::StdArc>> arcs(lm, state);
    if (arcs.Done() || arcs.Value().olabel != 0) return state;
    state = arcs.Value().nextstate;
  }
  LOG(ERROR) << "Could not identify unigram state";
  return fst::kNoStateId;
}

fst::TropicalShortWeight QuantizeWeight(double steps) {
  if (steps > 254) return fst::TropicalShortWeight::Zero();
  // Rounds halves up: 2.5 becomes 3.
  return fst::TropicalShortWeight(steps < 0 ? 0 : std::floor(steps + 0.5));
}

}  // namespace speech
