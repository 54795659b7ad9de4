#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

namespace keyboard::lm::triemap {

// A node of a tree, as a trie map stores it. Siblings have different keys.
struct TrieMapNode {
  uint32_t key = 0;
  uint64_t value = 0;  // 56 bits
  std::vector<TrieMapNode> children;
};

// A tree as one block of bytes, in which a reader finds the child with a key in a few steps.
// Numbers are big-endian; an entry has two fields, of 4 and 3 bytes.
//
//   32 * 3 bytes  the first free block of 1, 2, ... 32 entries; 0 for none
//   32 bytes      0
//   entries       the first one is the bitmap of the top level
//
// The children of a node, a level, are found by 5 bits of their key after another, as those of a
// scrambled key. An entry is one of
//
//   bitmap of the 5 bits that occur | index of the entries for them, which stand in order
//   key | 0x400000 + value          a node without children and with a value below 0x3fffff
//   key | 0x7fffff                  a node that was removed
//   key | 0x800000 + index          a node whose value has an entry for itself, its upper 32 bits
//   and
//                                   its lower 24; the bitmap of its children is the entry behind
struct TrieMapOptions {
  // Whether each level but the top one also holds its way back, under the key 0xfffffffe: the key
  // above it, then the index of the bitmap of the level above it.
  bool has_parent_links = false;
  int max_depth = 10;
};

enum class TrieMapFault { kNone, kDamaged, kTooDeep, kTooLarge };

// A fault is an ERROR line, too.
TrieMapFault ReadTrieMap(std::string_view bytes, const TrieMapOptions& options,
                         std::vector<TrieMapNode>* top_level);

// Nothing for a tree that is too large.
std::optional<std::string> WriteTrieMap(const std::vector<TrieMapNode>& top_level,
                                        const TrieMapOptions& options);

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_H_
