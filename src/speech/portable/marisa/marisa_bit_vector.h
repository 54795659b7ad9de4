#ifndef SPEECH_PORTABLE_MARISA_MARISA_BIT_VECTOR_H_
#define SPEECH_PORTABLE_MARISA_MARISA_BIT_VECTOR_H_

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_vector.h"

namespace speech {

// A vector of bits that counts and finds its ones and zeros in constant time, in the serialised
// form of the trie library: built in memory, or used in place in an image.
class MarisaBitVector {
 public:
  MarisaBitVector() = default;
  // The first `size` bits of 32-bit words, which are copied; they must be there.
  MarisaBitVector(std::string_view words, size_t size);

  size_t size() const { return size_; }
  size_t num_1s() const { return num_1s_; }
  bool operator[](size_t i) const { return units_[i / 64] >> i % 64 & 1; }

  void push_back(bool bit);
  // To be called after the last bit and before what follows. Select works without its index too,
  // but takes logarithmic time.
  void Build(bool enable_select0, bool enable_select1);

  // The number of ones before position `i`, which is at most size().
  size_t Rank1(size_t i) const;
  // The position of the i-th zero or one, counted from 0; size() when there are fewer.
  size_t Select0(size_t i) const { return Select(i, false); }
  size_t Select1(size_t i) const { return Select(i, true); }

  // False when the image does not hold such a vector.
  bool Map(MarisaMapper* mapper);
  void Write(MarisaWriter* writer) const;

 private:
  // The ones before a block of 512 bits, and those from its start to each of its further words.
  struct Rank {
    uint32_t ones;
    uint32_t in_words[2];  // 7, 8, 8, 9 bits; 9, 9, 9 bits

    void SetWord(int word, uint64_t count);
    size_t BeforeWord(int word) const;
  };

  static size_t NumBlocks(size_t size) { return (size + 511) / 512; }
  size_t CountBefore(size_t block, bool ones) const;
  size_t Select(size_t i, bool one) const;
  MarisaVector<uint32_t> Positions(bool ones) const;

  MarisaVector<uint64_t> units_;
  uint32_t size_ = 0;
  uint32_t num_1s_ = 0;
  MarisaVector<Rank> ranks_;  // one for each block, and one for the end
  // The positions of every 512th zero or one, then size(); or nothing.
  MarisaVector<uint32_t> select0_;
  MarisaVector<uint32_t> select1_;
};

// For the shape of a tree, "10" and for each node a 1 for each child and a 0: whether parents come
// before their children, so that no walk can go in circles.
bool ParentsComeFirst(const MarisaBitVector& shape);

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_BIT_VECTOR_H_
