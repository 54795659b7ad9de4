#include "speech/portable/marisa/marisa_image.h"

#include <cstdint>
#include <memory>
#include <string_view>

#include "speech/portable/marisa/marisa_bit_vector.h"
#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_vector.h"

// An image is 16 bytes of header and a trie:
//
//   shape          bits: "10", for each node a 1 for each child and a 0, and another 0
//   ends           bits: the nodes at which keys end, and a 0; empty but in the first trie
//   linked         bits: the nodes whose text lies elsewhere
//   labels         vector of bytes: of each node, its byte or the low byte of its link
//   links          packed ints: the rest of the link of each linked node
//   tail           vector of bytes, and bits where texts end; without them, texts end in 0
//   next trie      if there are links and no tail
//   cache          vector of nodes that are found faster
//   root children  uint32
//   settings       uint32
//
// A link is a place in the tail, or a node of the next trie, whose text goes up to the root.
//
//   packed ints    vector of uint64, uint32 width, uint32 mask, uint64 count

namespace speech {
namespace {

constexpr std::string_view kHeader("We love Marisa.", 16);
constexpr int kMaxTries = 128;
constexpr uint32_t kNone = 0xFFFFFFFF;

// Bits with the indexes that the library uses.
bool MapBits(bool select0, bool select1, MarisaMapper* mapper, MarisaBitVector* bits) {
  MarisaMapper parts = *mapper;
  struct Rank {
    uint32_t numbers[3];
  };
  MarisaVector<uint64_t> units;
  MarisaVector<Rank> ranks;
  MarisaVector<uint32_t> zeros, ones;
  if (!bits->Map(mapper) || !units.Map(&parts) || !parts.Skip(8) || !ranks.Map(&parts) ||
      !zeros.Map(&parts) || !ones.Map(&parts)) {
    return false;
  }
  return bits->size() == 0 ||
         (!ranks.empty() && (!select0 || !zeros.empty()) && (!select1 || !ones.empty()));
}

class PackedInts {
 public:
  bool Map(MarisaMapper* mapper) {
    return units_.Map(mapper) && mapper->Read(&width_) && mapper->Read(&mask_) &&
           mapper->Read(&count_) && width_ <= 32 && mask_ == (uint64_t{1} << width_) - 1 &&
           count_ <= kNone && units_.size() >= (count_ * width_ + 63) / 64 &&
           (count_ == 0 || !units_.empty());
  }
  uint64_t size() const { return count_; }
  uint32_t operator[](size_t i) const {
    const size_t bit = i * width_;
    uint64_t value = units_[bit / 64] >> bit % 64;
    if (bit % 64 + width_ > 64) value |= units_[bit / 64 + 1] << (64 - bit % 64);
    return value & mask_;
  }

 private:
  MarisaVector<uint64_t> units_;
  uint32_t width_ = 0;
  uint32_t mask_ = 0;
  uint64_t count_ = 0;
};

class Trie {
 public:
  // False unless the image holds a sound trie.
  bool Map(int number, MarisaMapper* mapper) {
    const bool is_first = number == 0;
    if (number == kMaxTries || !MapBits(is_first, true, mapper, &shape_) ||
        !MapBits(false, is_first, mapper, &ends_) || !MapBits(false, false, mapper, &linked_) ||
        !labels_.Map(mapper) || !links_.Map(mapper) || !tail_.Map(mapper) ||
        !tail_ends_.Map(mapper)) {
      return false;
    }
    if (linked_.num_1s() > 0 && tail_.empty()) {
      next_ = std::make_unique<Trie>();
      if (!next_->Map(number + 1, mapper)) return false;
    }
    uint32_t settings;
    return cache_.Map(mapper) && mapper->Read(&root_children_) && mapper->Read(&settings) &&
           IsTree() && (!is_first || ends_.size() == num_nodes() + 1) && TailIsSound() &&
           LinksAreSound() && CacheIsSound();
  }

 private:
  struct CachedNode {
    uint32_t parent;
    uint32_t node;
    uint32_t link;  // as of a linked node; else the label with `kNoLink`
  };
  static constexpr uint32_t kNoLink = 0xFFFFFF00;

  size_t num_nodes() const { return shape_.num_1s(); }

  bool IsTree() const {
    const size_t nodes = num_nodes();
    if (nodes == 0 || shape_.size() != 2 * nodes + 2 || !shape_[0] || shape_[1] ||
        shape_[shape_.size() - 1] || labels_.size() != nodes) {
      return false;
    }
    return ParentsComeFirst(shape_) && root_children_ == shape_.Select0(1) - 2;
  }

  bool TailIsSound() const {
    if (tail_ends_.size() == 0) return tail_.empty() || tail_[tail_.size() - 1] == 0;
    return tail_ends_.size() == tail_.size() && tail_ends_[tail_.size() - 1];
  }

  bool LinksAreSound() const {
    if (linked_.size() != num_nodes() || linked_[0] || links_.size() != linked_.num_1s()) {
      return false;
    }
    const size_t first = next_ != nullptr ? 1 : 0;
    const size_t end = next_ != nullptr ? next_->num_nodes() : tail_.size();
    for (size_t node = 1, i = 0; i < links_.size(); ++node) {
      if (!linked_[node]) continue;
      const uint64_t link = uint64_t{links_[i++]} << 8 | labels_[node];
      if (link < first || link >= end) return false;
    }
    return true;
  }

  bool CacheIsSound() const {
    if (cache_.empty() || (cache_.size() & (cache_.size() - 1)) != 0) return false;
    for (size_t i = 0; i < cache_.size(); ++i) {
      const CachedNode cached = cache_[i];
      const size_t node = cached.node;
      if (node == kNone && cached.parent == kNone) continue;
      if (node == 0 || node >= num_nodes() || cached.parent != shape_.Select1(node) - node - 1) {
        return false;
      }
      const uint32_t rest = linked_[node] ? links_[linked_.Rank1(node)] << 8 : kNoLink;
      if (cached.link != (rest | labels_[node])) return false;
    }
    return true;
  }

  MarisaBitVector shape_;
  MarisaBitVector ends_;
  MarisaBitVector linked_;
  MarisaVector<uint8_t> labels_;
  PackedInts links_;
  MarisaVector<char> tail_;
  MarisaBitVector tail_ends_;
  std::unique_ptr<Trie> next_;
  MarisaVector<CachedNode> cache_;
  uint32_t root_children_ = 0;
};

}  // namespace

bool IsSoundMarisaImage(const void* data, size_t size) {
  MarisaMapper mapper(data, size);
  std::string_view header;
  return mapper.Map(kHeader.size(), &header) && header == kHeader && Trie().Map(0, &mapper);
}

}  // namespace speech
