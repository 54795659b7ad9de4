/*
 * Reads and writes a tree as a hash trie, whose entries of 7 bytes stand behind a header and refer
 * to each other by index. The reader follows the bitmaps from entry 0 and recurses into the levels
 * below; it goes by the flags in the entries and needs no hash. The writer reserves entries at the
 * end of one growing string and fills them in on its way down. Both pass along the index of a
 * level's first bitmap, from which the parent links of the next level are made.
 */
#include "inputmethod/keyboard/lm/triemap/trie-map.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/triemap/big-endian.h"

namespace keyboard::lm::triemap {
namespace {

constexpr size_t kHeaderSize = 128;
constexpr size_t kEntrySize = 7;
constexpr uint32_t kParentLink = 0xfffffffe;
constexpr int kMaxNodes = 1000000;
constexpr uint32_t kMaxEntries = 1 << 22;  // higher indexes would look like nodes

constexpr uint32_t kHasValue = 0x400000;
constexpr uint32_t kHasEntries = 0x800000;
// All 22 bits below the flags are set, which is why small values must end one earlier.
constexpr uint32_t kRemoved = 0x3fffff;
constexpr uint64_t kMaxSmallValue = 0x3ffffe;

constexpr int kBitsPerStep = 5;
constexpr int kMaxSteps = 7;  // by then all 32 bits were used

// Keys that follow each other should part early: bit j of each byte moves to a place of its own.
uint32_t Scramble(uint32_t key) {
  // Bits are only rearranged, so different keys have different hashes and part within seven steps.
  // 0x61 becomes 0x101001 and 0x63 becomes 0x101101: the lowest 5 bits are 1 in both, but the next
  // 5 are 0 and 8.
  constexpr int kPlaces[] = {0, 8, 16, 24, 4, 12, 20, 28};
  uint32_t hash = 0;
  for (int byte = 0; byte < 4; ++byte) {
    for (int bit = 0; bit < 8; ++bit) {
      hash |= (key >> (8 * byte + bit) & 1) << (byte + kPlaces[bit]);
    }
  }
  return hash;
}

struct Entry {
  uint32_t first;
  uint32_t second;
};

// To fit into the 56 bits of a value, the key must be below 0x1000000, as characters are. Key 0x61
// in the top level gives 0x6100000000.
uint64_t ParentLink(uint32_t parent_level, uint32_t key) {
  return uint64_t{key} << 32 | parent_level;
}

class Reader {
 public:
  Reader(std::string_view bytes, const TrieMapOptions& options)
      : bytes_(bytes),
        options_(options),
        entries_left_(bytes.size() < kHeaderSize ? 0 : (bytes.size() - kHeaderSize) / kEntrySize) {}

  // The level whose bitmap is the entry `index`. `link` is its way back.
  TrieMapFault ReadLevel(uint32_t index, uint64_t link, int depth,
                         std::vector<TrieMapNode>* nodes) {
    std::vector<std::pair<uint32_t, Entry>> found;
    // HasTwice also sorts, so the nodes come out by key and not in the order of the entries.
    if (!ReadBitmap(index, 0, &found) || HasTwice(&found)) return Damaged();
    // An empty level may lie one deeper, because a node with a large value brings a bitmap along
    // even without children. With a maximum of 10, a 10-gram with a count of 1 has such a level at
    // depth 11.
    if (depth > options_.max_depth && !found.empty()) {
      LOG(ERROR) << "Exceeded max depth.";
      return TrieMapFault::kTooDeep;
    }
    for (const auto& [key, entry] : found) {
      // Counts the nodes of the whole tree, parent links included.
      if (++num_nodes_ > kMaxNodes) {
        LOG(ERROR) << "Exceeded max entries: " << kMaxNodes;
        return TrieMapFault::kTooLarge;
      }
      // This value is right for a small one; for a node with entries it is replaced below.
      TrieMapNode node{key, entry.second & ~kHasValue, {}};
      const uint32_t value_index = entry.second & ~kHasEntries;
      if (entry.second & kHasEntries) {
        Entry value;
        if (!ReadEntry(value_index, &value)) return Damaged();
        node.value = uint64_t{value.first} << 24 | value.second;
      }
      // A link is compared with the way that led here and is not handed out as a node. The top
      // level has no way back, so a link in it is refused.
      if (options_.has_parent_links && key == kParentLink) {
        if (depth > 1 && node.value == link) continue;
        LOG(ERROR) << "Invalid parent link";
        return TrieMapFault::kDamaged;
      }
      if (entry.second & kHasEntries) {
        // The next level's link names `index`, the first bitmap of this level, even if the node
        // was found under a later one.
        const TrieMapFault fault =
            ReadLevel(value_index + 1, ParentLink(index, key), depth + 1, &node.children);
        if (fault != TrieMapFault::kNone) return fault;
      }
      nodes->push_back(std::move(node));
    }
    return TrieMapFault::kNone;
  }

 private:
  // Keys that are alike would never part when they are written again.
  static bool HasTwice(std::vector<std::pair<uint32_t, Entry>>* nodes) {
    std::sort(nodes->begin(), nodes->end(),
              [](const auto& a, const auto& b) { return a.first < b.first; });
    return std::adjacent_find(nodes->begin(), nodes->end(), [](const auto& a, const auto& b) {
             return a.first == b.first;
           }) != nodes->end();
  }

  static TrieMapFault Damaged() {
    LOG(ERROR) << "Cannot read trie map, data damaged.";
    return TrieMapFault::kDamaged;
  }

  // No entry has two places, so that a file in which some go in a circle comes to an end.
  bool ReadEntry(uint32_t index, Entry* entry) {
    if (entries_left_ == 0) return false;
    --entries_left_;
    const size_t position = kHeaderSize + kEntrySize * size_t{index};
    // The budget limits how many entries are read, not where they are: an index can still point
    // behind the end.
    if (position + kEntrySize > bytes_.size()) return false;
    *entry = {LoadBigEndian(bytes_.substr(position, 4)),
              LoadBigEndian(bytes_.substr(position + 4, 3))};
    return true;
  }

  bool ReadBitmap(uint32_t index, int step, std::vector<std::pair<uint32_t, Entry>>* nodes) {
    Entry bitmap;
    if (step == kMaxSteps || !ReadEntry(index, &bitmap)) return false;
    uint32_t child = bitmap.second;
    // Which bits are set does not matter here. Each stands for one more entry of the block, so
    // 0x102 means two entries from `child` on.
    for (uint32_t bits = bitmap.first; bits != 0; bits &= bits - 1, ++child) {
      Entry entry;
      if (!ReadEntry(child, &entry)) return false;
      // Has to come before the flags are tested, for 0x7fffff would pass as a small value.
      if ((entry.second & ~kHasValue) == kRemoved) continue;
      if (entry.second & (kHasValue | kHasEntries)) {
        nodes->emplace_back(entry.first, entry);
      } else {
        ++entries_left_;  // it is read again, as a bitmap
        if (!ReadBitmap(child, step + 1, nodes)) return false;
      }
    }
    return true;
  }

  const std::string_view bytes_;
  const TrieMapOptions& options_;
  size_t entries_left_;
  int num_nodes_ = 0;
};

class Writer {
 public:
  explicit Writer(const TrieMapOptions& options) : options_(options), bytes_(kHeaderSize, '\0') {
    // Entry 0 is the bitmap of the top level. No block of children can begin there, so index 0 is
    // free to mean none.
    Allocate(1);
  }

  void WriteLevel(uint32_t index, uint64_t link, int depth,
                  const std::vector<TrieMapNode>& children) {
    // `nodes` points to this local, which works because everything below is written before
    // WriteLevel returns.
    const TrieMapNode parent_link{kParentLink, link, {}};
    std::vector<Node> nodes;
    for (const TrieMapNode& child : children) nodes.push_back({Scramble(child.key), &child});
    // An empty level must not get a link: the link is itself written as a node, mostly with an
    // empty level behind it, and that would then need a link again without end.
    if (options_.has_parent_links && depth > 1 && !nodes.empty()) {
      nodes.push_back({Scramble(kParentLink), &parent_link});
    }
    WriteBitmap(index, index, 0, depth, nodes.data(), nodes.data() + nodes.size());
  }

  std::optional<std::string> Finish() && {
    // Indexes are not checked while they are written. A tree whose indexes could have run into the
    // flag bits is dropped here as a whole.
    if (num_entries_ > kMaxEntries) return std::nullopt;
    return std::move(bytes_);
  }

 private:
  struct Node {
    uint32_t hash;
    const TrieMapNode* node;
  };

  uint32_t Allocate(uint32_t num_entries) {
    const uint32_t index = num_entries_;
    num_entries_ += num_entries;
    // This can move the buffer, so places are kept as indexes and turned into pointers only in
    // WriteEntry.
    bytes_.resize(bytes_.size() + num_entries * kEntrySize);
    return index;
  }

  void WriteEntry(uint32_t index, const Entry& entry) {
    char* const place = &bytes_[kHeaderSize + kEntrySize * size_t{index}];
    StoreBigEndian(entry.first, 4, place);
    StoreBigEndian(entry.second, 3, place + 4);
  }

  // The nodes from `begin` to `end` agree in the hash bits of all earlier steps. `index` is the
  // entry to fill, while `level` stays the level's first bitmap, for the links below.
  void WriteBitmap(uint32_t index, uint32_t level, int step, int depth, Node* begin, Node* end) {
    const int shift = step * kBitsPerStep;
    const auto slot_of = [shift](const Node& node) { return node.hash >> shift & 31; };
    std::sort(begin, end, [&](const Node& a, const Node& b) { return slot_of(a) < slot_of(b); });
    uint32_t bitmap = 0;
    for (const Node* node = begin; node != end; ++node) bitmap |= uint32_t{1} << slot_of(*node);
    // The block is reserved in one piece before anything below it, as its entries must be
    // neighbours. Slots 1, 1 and 8 give the bitmap 0x102 and two entries: a further bitmap for the
    // pair, then the single node.
    uint32_t child = bitmap == 0 ? 0 : Allocate(__builtin_popcount(bitmap));
    WriteEntry(index, {bitmap, child});
    while (begin != end) {
      Node* const next =
          std::find_if(begin, end, [&](const Node& n) { return slot_of(n) != slot_of(*begin); });
      if (next == begin + 1) {
        WriteNode(child, level, depth, *begin->node);
      } else {
        WriteBitmap(child, level, step + 1, depth, begin, next);
      }
      begin = next;
      ++child;
    }
  }

  void WriteNode(uint32_t index, uint32_t level, int depth, const TrieMapNode& node) {
    if (node.children.empty() && node.value <= kMaxSmallValue) {
      WriteEntry(index, {node.key, kHasValue | static_cast<uint32_t>(node.value)});
      return;
    }
    // One index serves for both, so the bitmap must directly follow the value. 0x300000064 is
    // stored as 0x300 and 0x64.
    const uint32_t value_index = Allocate(2);
    WriteEntry(index, {node.key, kHasEntries | value_index});
    WriteEntry(value_index, {static_cast<uint32_t>(node.value >> 24),
                             static_cast<uint32_t>(node.value & 0xffffff)});
    WriteLevel(value_index + 1, ParentLink(level, node.key), depth + 1, node.children);
  }

  const TrieMapOptions& options_;
  std::string bytes_;
  uint32_t num_entries_ = 0;
};

}  // namespace

TrieMapFault ReadTrieMap(std::string_view bytes, const TrieMapOptions& options,
                         std::vector<TrieMapNode>* top_level) {
  return Reader(bytes, options).ReadLevel(0, 0, 1, top_level);
}

std::optional<std::string> WriteTrieMap(const std::vector<TrieMapNode>& top_level,
                                        const TrieMapOptions& options) {
  Writer writer(options);
  writer.WriteLevel(0, 0, 1, top_level);
  return std::move(writer).Finish();
}

}  // namespace keyboard::lm::triemap
