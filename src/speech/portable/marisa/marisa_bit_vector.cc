/*
 * Counts and finds bits with the help of a record of ones for each block of 512 bits and optional
 * lists of sampled positions. Bits arrive by push_back, by a copy of 32-bit words or by Map. Build
 * derives records and lists from the 64-bit units, and Map runs it on a second vector to check
 * those that an image brings. Rank1 and Select rely on the records, so Build must follow the last
 * bit added.
 */
#include "speech/portable/marisa/marisa_bit_vector.h"

#include <cstring>

namespace speech {
namespace {

// Where the count up to each word of a block lies in the 64 bits of its record.
constexpr int kShifts[] = {0, 0, 7, 15, 23, 32, 41, 50};
// The count before word 1 is at most 64 and takes 7 bits; before word 7 it is at most 448 and
// takes 9. Word 0 has width 0, so its mask is 0 and BeforeWord gives 0.
constexpr int kWidths[] = {0, 7, 8, 8, 9, 9, 9, 9};

// Clears the lowest one `i` times, then gives the place of the next: for 0b10110 and i = 1 that is
// 2. The word must hold more than `i` ones, as __builtin_ctzll is undefined for 0.
size_t SelectInWord(uint64_t word, size_t i) {
  while (i-- > 0) word &= word - 1;
  return __builtin_ctzll(word);
}

}  // namespace

void MarisaBitVector::Rank::SetWord(int word, uint64_t count) {
  in_words[kShifts[word] / 32] |= count << kShifts[word] % 32;
}

size_t MarisaBitVector::Rank::BeforeWord(int word) const {
  return in_words[kShifts[word] / 32] >> kShifts[word] % 32 & ((1u << kWidths[word]) - 1);
}

MarisaBitVector::MarisaBitVector(std::string_view words, size_t size) : size_(size) {
  if (size == 0) return;
  std::vector<uint64_t>& units = units_.elements();
  units.resize((size + 63) / 64);
  std::memcpy(units.data(), words.data(), (size + 31) / 32 * 4);
  // Clears what lies past the end, because Build counts whole units: with size 70, -size % 64 is
  // 58 and the low 6 bits stay.
  units.back() &= ~uint64_t{0} >> -size % 64;
}

void MarisaBitVector::push_back(bool bit) {
  if (size_ % 64 == 0) units_.push_back(0);
  units_.elements().back() |= uint64_t{bit} << size_ % 64;
  ++size_;
  num_1s_ += bit;
}

void MarisaBitVector::Build(bool enable_select0, bool enable_select1) {
  const size_t num_blocks = NumBlocks(size_);
  std::vector<Rank> ranks(num_blocks + 1);
  size_t ones = 0;
  for (size_t block = 0; block < num_blocks; ++block) {
    Rank& rank = ranks[block];
    rank.ones = ones;
    for (size_t word = 0; word < 8; ++word) {
      if (word > 0) rank.SetWord(word, ones - rank.ones);
      const size_t unit = 8 * block + word;
      if (unit < units_.size()) ones += __builtin_popcountll(units_[unit]);
    }
  }
  ranks.back().ones = num_1s_ = ones;
  ranks_ = {};
  ranks_.elements() = std::move(ranks);
  select0_ = enable_select0 ? Positions(false) : MarisaVector<uint32_t>();
  select1_ = enable_select1 ? Positions(true) : MarisaVector<uint32_t>();
}

MarisaVector<uint32_t> MarisaBitVector::Positions(bool ones) const {
  MarisaVector<uint32_t> positions;
  size_t seen = 0;
  for (size_t unit = 0; unit < units_.size(); ++unit) {
    uint64_t word = ones ? units_[unit] : ~units_[unit];
    // Inverting turns the unused bits past the end into ones, which must not count as zeros of the
    // vector.
    if (unit + 1 == units_.size()) word &= ~uint64_t{0} >> -size_ % 64;
    const size_t count = __builtin_popcountll(word);
    const size_t next = 512 * positions.size();
    if (next < seen + count) positions.push_back(64 * unit + SelectInWord(word, next - seen));
    seen += count;
  }
  positions.push_back(size_);
  return positions;
}

size_t MarisaBitVector::Rank1(size_t i) const {
  if (ranks_.empty()) return 0;
  const Rank rank = ranks_[i / 512];
  const size_t before_word = rank.ones + rank.BeforeWord(i / 64 % 8);
  // Also keeps i == size() from reading a unit past the last, and avoids a shift by 64.
  if (i % 64 == 0) return before_word;
  return before_word + __builtin_popcountll(units_[i / 64] << (64 - i % 64));
}

size_t MarisaBitVector::CountBefore(size_t block, bool ones) const {
  const size_t count = ranks_[block].ones;
  return ones ? count : 512 * block - count;
}

size_t MarisaBitVector::Select(size_t i, bool one) const {
  if (i >= (one ? num_1s_ : size_ - num_1s_)) return size_;
  size_t block = 0, end = ranks_.size();
  const MarisaVector<uint32_t>& positions = one ? select1_ : select0_;
  if (!positions.empty()) {
    block = positions[i / 512] / 512;
    end = positions[i / 512 + 1] / 512 + 1;
  }
  // Halves the range while the count before `block` is at most `i` and the bit sought lies before
  // block `end`.
  while (end - block > 1) {
    const size_t middle = block + (end - block) / 2;
    (CountBefore(middle, one) <= i ? block : end) = middle;
  }
  i -= CountBefore(block, one);

  const Rank rank = ranks_[block];
  const auto before = [&](int word) {
    return one ? rank.BeforeWord(word) : 64 * word - rank.BeforeWord(word);
  };
  int word = 7;
  while (before(word) > i) --word;
  const uint64_t unit = units_[8 * block + word];
  return 512 * block + 64 * word + SelectInWord(one ? unit : ~unit, i - before(word));
}

bool MarisaBitVector::Map(MarisaMapper* mapper) {
  if (!units_.Map(mapper) || !mapper->Read(&size_) || !mapper->Read(&num_1s_) ||
      !ranks_.Map(mapper) || !select0_.Map(mapper) || !select1_.Map(mapper) ||
      units_.size() != (size_ + uint64_t{63}) / 64) {
    return false;
  }
  if (size_ == 0) return num_1s_ == 0;
  // Wrong indexes would lead lookups out of the image. Counting again is cheap beside that.
  if (size_ % 64 != 0 && units_[size_ / 64] >> size_ % 64 != 0) return false;
  MarisaBitVector built;
  built.units_ = units_;
  built.size_ = size_;
  built.Build(!select0_.empty(), !select1_.empty());
  if (ranks_.empty()) ranks_ = built.ranks_;  // some writers leave them out
  return num_1s_ == built.num_1s_ && ranks_.bytes() == built.ranks_.bytes() &&
         select0_.bytes() == built.select0_.bytes() && select1_.bytes() == built.select1_.bytes();
}

void MarisaBitVector::Write(MarisaWriter* writer) const {
  units_.Write(writer);
  writer->WriteValue(size_);
  writer->WriteValue(num_1s_);
  ranks_.Write(writer);
  select0_.Write(writer);
  select1_.Write(writer);
}

bool ParentsComeFirst(const MarisaBitVector& shape) {
  for (size_t i = 2, node = 1; i < shape.size(); ++i) {
    if (!shape[i]) continue;
    // The next child gets number `node`, and i - node zeros precede it, so its parent is i - node
    // - 1. In "1001", i = 3 and node = 1 give parent 1, the node itself, which is refused.
    if (i - node > node) return false;
    ++node;
  }
  return true;
}

}  // namespace speech
