#ifndef SPEECH_PORTABLE_MARISA_LEGACY_TRIE_H_
#define SPEECH_PORTABLE_MARISA_LEGACY_TRIE_H_

#include <cstddef>
#include <cstdint>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "speech/portable/marisa/marisa_bit_vector.h"
#include "speech/portable/marisa/marisa_io.h"

namespace speech {

// A set of strings in an image of the trie library's 0.1.5 generation, read in place.
//
// An image is a chain of tries. Each node stands for a piece of text: its label, or more bytes that
// a link finds in the next trie or, in the last one, in the tail. Ids are the order of the key ends
// among the first trie's nodes.
class LegacyTrie {
 public:
  // False unless the data begin with such an image, which is checked so that lookups stay within
  // it. The data must outlive the trie.
  bool Map(const void* data, size_t size);

  int32_t Lookup(std::string_view key) const;  // -1: absent
  std::string Restore(size_t key_id) const;    // requires key_id < num_keys()
  size_t num_keys() const { return levels_.empty() ? 0 : levels_[0].num_keys; }

  // The image as it was read.
  bool Write(std::ostream& stream) const;
  size_t image_size() const { return image_.size(); }

 private:
  // Numbers of the same width, packed into 32-bit words.
  struct PackedInts {
    std::string_view units;
    uint32_t width = 0;
    uint32_t count = 0;

    bool Map(MarisaMapper* mapper);
    uint32_t operator[](size_t i) const;
  };

  // One trie of the chain.
  struct Level {
    MarisaBitVector shape;  // "10", for each node a 1 for each child and a 0, and another 0
    std::string_view labels;
    MarisaBitVector ends;    // the nodes at which keys end; first trie only
    MarisaBitVector linked;  // the nodes that have links
    PackedInts links;
    std::string_view tail;
    uint32_t num_keys = 0;

    bool Map(MarisaMapper* mapper);
    bool IsAbsent() const;
    bool IsSound(bool first) const;
    bool LinksAreSound(const Level* next) const;

    size_t num_nodes() const { return shape.num_1s(); }
    bool HasNext() const { return linked.size() > 0 && tail.empty(); }
    bool HasBinaryTail() const { return !tail.empty() && tail[0] == 0; }
    bool IsLinked(size_t node) const { return linked.size() > 0 && linked[node]; }
    size_t Parent(size_t node) const { return shape.Select1(node) - node - 1; }
    uint64_t LinkAt(size_t i, size_t node) const;
    uint64_t Link(size_t node) const { return LinkAt(linked.Rank1(node), node); }
    std::string_view TailPiece(size_t node) const;
  };

  bool MatchPiece(size_t level, size_t node, std::string_view* rest) const;
  bool AppendPiece(size_t level, size_t node, std::string* text) const;

  std::string_view image_;
  std::vector<Level> levels_;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_LEGACY_TRIE_H_
