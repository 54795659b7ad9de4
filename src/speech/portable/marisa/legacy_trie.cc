#include "speech/portable/marisa/legacy_trie.h"

#include <cstring>

// An image is a chain of 1 to 255 of these records. All integers are uint32 at any address; an
// array is a count and its cells.
//
//   shape          bits
//   labels         array of bytes
//   ends           bits           absent after the first record
//   linked         bits           absent without links
//   links          packed ints    absent without links
//   tail           array of bytes: text ends in 0; binary text begins with 0, and each piece ends
//                  where the next link leads
//   root children  integer
//   distinct keys  integer
//
//   bits         array of words, number of bits, arrays of 12, 4 and 4 bytes that speed up counting
//   packed ints  array of words, width, mask, count
//
// Another record follows when there are links and no tail.

namespace speech {
namespace {

constexpr size_t kMaxLevels = 255;
constexpr size_t kMaxKeyLength = 1 << 16;  // bounds the work for a forged image

bool MapArray(MarisaMapper* mapper, uint64_t cell_size, std::string_view* cells) {
  uint32_t count;
  return mapper->Read(&count) && mapper->Map(count * cell_size, cells);
}

// The words are copied, and indexed anew.
bool MapBits(MarisaMapper* mapper, MarisaBitVector* bits) {
  std::string_view words, skipped;
  uint32_t size;
  if (!MapArray(mapper, 4, &words) || !mapper->Read(&size) || !MapArray(mapper, 12, &skipped) ||
      !MapArray(mapper, 4, &skipped) || !MapArray(mapper, 4, &skipped) ||
      words.size() != (size + uint64_t{31}) / 32 * 4) {
    return false;
  }
  *bits = MarisaBitVector(words, size);
  if (size > 0) bits->Build(true, true);
  return true;
}

}  // namespace

bool LegacyTrie::PackedInts::Map(MarisaMapper* mapper) {
  uint32_t mask;
  return MapArray(mapper, 4, &units) && mapper->Read(&width) && mapper->Read(&mask) &&
         mapper->Read(&count) && width <= 32 && (count == 0 || width > 0) &&
         units.size() == (uint64_t{width} * count + 31) / 32 * 4;
}

uint32_t LegacyTrie::PackedInts::operator[](size_t i) const {
  const size_t bit = i * width;
  const size_t byte = bit / 32 * 4;
  uint64_t pair = 0;
  std::memcpy(&pair, units.data() + byte, byte + 8 <= units.size() ? 8 : 4);
  return pair >> bit % 32 & ~uint32_t{0} >> (32 - width);
}

bool LegacyTrie::Level::Map(MarisaMapper* mapper) {
  uint32_t root_children;
  return MapBits(mapper, &shape) && MapArray(mapper, 1, &labels) && MapBits(mapper, &ends) &&
         MapBits(mapper, &linked) && links.Map(mapper) && MapArray(mapper, 1, &tail) &&
         mapper->Read(&root_children) && mapper->Read(&num_keys);
}

// Saved without ever being built.
bool LegacyTrie::Level::IsAbsent() const {
  return shape.size() == 0 && labels.empty() && ends.size() == 0 && linked.size() == 0 &&
         links.count == 0 && tail.empty() && num_keys == 0;
}

bool LegacyTrie::Level::IsSound(bool first) const {
  const size_t nodes = num_nodes();
  if (shape.size() < 4 || shape.size() != 2 * nodes + 2 || !shape[0] || shape[1] ||
      shape[shape.size() - 1] || !ParentsComeFirst(shape)) {
    return false;
  }

  // With a binary tail one more entry, which is no node, tells where the last piece ends.
  const size_t entries = nodes + (HasBinaryTail() ? 1 : 0);
  if (labels.size() != entries) return false;
  if (!first) {
    if (ends.size() > 0) return false;
  } else if (ends.size() != entries || ends.num_1s() != num_keys ||
             (entries > nodes && ends[nodes])) {
    return false;
  }
  if (linked.size() == 0) return tail.empty() && links.count == 0;
  return linked.size() == entries && !linked[0] && linked.num_1s() > 0 &&
         links.count == linked.num_1s() && (entries == nodes || linked[nodes]);
}

bool LegacyTrie::Level::LinksAreSound(const Level* next) const {
  if (linked.size() == 0) return true;
  if (next == nullptr && (tail.size() < 2 || (!HasBinaryTail() && tail.back() != 0))) return false;
  uint64_t last = 0;
  size_t i = 0;
  for (size_t node = 0; node < linked.size(); ++node) {
    if (!linked[node]) continue;
    const uint64_t link = LinkAt(i++, node);
    if (next != nullptr) {
      if (link < 1 || link >= next->num_nodes()) return false;
    } else if (HasBinaryTail()) {
      if (link <= last || (last == 0 && link != 1)) return false;
      last = link;
    } else if (link < 1 || link >= tail.size() || tail[link] == 0) {
      return false;
    }
  }
  return next != nullptr || !HasBinaryTail() || last == tail.size();
}

uint64_t LegacyTrie::Level::LinkAt(size_t i, size_t node) const {
  return uint64_t{links[i]} * 256 + static_cast<uint8_t>(labels[node]);
}

std::string_view LegacyTrie::Level::TailPiece(size_t node) const {
  const size_t i = linked.Rank1(node);
  const uint64_t start = LinkAt(i, node);
  const uint64_t end =
      HasBinaryTail() ? LinkAt(i + 1, linked.Select1(i + 1)) : tail.find('\0', start);
  return tail.substr(start, end - start);
}

bool LegacyTrie::Map(const void* data, size_t size) {
  MarisaMapper mapper(data, size);
  std::vector<Level> levels;
  do {
    if (levels.size() == kMaxLevels || !levels.emplace_back().Map(&mapper)) return false;
    if (levels.size() == 1 && levels[0].IsAbsent()) {
      levels.clear();
      break;
    }
    if (!levels.back().IsSound(levels.size() == 1)) return false;
  } while (levels.back().HasNext());
  for (size_t i = 0; i < levels.size(); ++i) {
    if (!levels[i].LinksAreSound(i + 1 < levels.size() ? &levels[i + 1] : nullptr)) return false;
  }
  image_ = {static_cast<const char*>(data), size - mapper.bytes_left()};
  levels_ = std::move(levels);
  return true;
}

// Steps over the piece of a node; `rest` means nothing after a failure.
bool LegacyTrie::MatchPiece(size_t level, size_t node, std::string_view* rest) const {
  const Level& trie = levels_[level];
  if (!trie.IsLinked(node)) {
    if (rest->empty() || rest->front() != trie.labels[node]) return false;
    rest->remove_prefix(1);
    return true;
  }
  if (!trie.HasNext()) {
    const std::string_view piece = trie.TailPiece(node);
    if (rest->substr(0, piece.size()) != piece) return false;
    rest->remove_prefix(piece.size());
    return true;
  }
  // The next trie holds text backwards: the way up gives it forwards.
  for (size_t n = trie.Link(node); n != 0; n = levels_[level + 1].Parent(n)) {
    if (!MatchPiece(level + 1, n, rest)) return false;
  }
  return true;
}

bool LegacyTrie::AppendPiece(size_t level, size_t node, std::string* text) const {
  const Level& trie = levels_[level];
  if (!trie.IsLinked(node)) {
    text->push_back(trie.labels[node]);
  } else if (!trie.HasNext()) {
    text->append(trie.TailPiece(node));
  } else {
    for (size_t n = trie.Link(node); n != 0; n = levels_[level + 1].Parent(n)) {
      if (!AppendPiece(level + 1, n, text)) return false;
    }
  }
  return text->size() <= kMaxKeyLength;
}

int32_t LegacyTrie::Lookup(std::string_view key) const {
  if (levels_.empty() || key.size() > kMaxKeyLength) return -1;
  const Level& trie = levels_[0];
  size_t node = 0;
  while (!key.empty()) {
    // Children follow one another; at most one begins with the next byte.
    size_t position = trie.shape.Select0(node) + 1;
    node = position - node - 1;
    std::string_view rest = key;
    while (trie.shape[position] && !MatchPiece(0, node, &rest)) {
      ++position;
      ++node;
      rest = key;
    }
    if (!trie.shape[position]) return -1;
    key = rest;
  }
  return trie.ends[node] ? trie.ends.Rank1(node) : -1;
}

std::string LegacyTrie::Restore(size_t key_id) const {
  std::vector<size_t> path;
  for (size_t n = levels_[0].ends.Select1(key_id); n != 0; n = levels_[0].Parent(n)) {
    if (path.size() == kMaxKeyLength) return "";
    path.push_back(n);
  }
  std::string key;
  for (; !path.empty(); path.pop_back()) {
    if (!AppendPiece(0, path.back(), &key)) return "";
  }
  return key;
}

bool LegacyTrie::Write(std::ostream& stream) const {
  return static_cast<bool>(stream.write(image_.data(), image_.size()));
}

}  // namespace speech
