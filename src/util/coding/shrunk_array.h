#ifndef UTIL_CODING_SHRUNK_ARRAY_H_
#define UTIL_CODING_SHRUNK_ARRAY_H_

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <vector>

// An immutable array of unsigned integers, packed into a stream of 64-bit words with a header of 16
// bytes kept apart from them. Containers store header, words and the number of elements in files of
// their own, map or read them back, and look elements up by index in constant time.
class ShrunkArray {
 public:
  using Header = std::array<uint64_t, 2>;  // stored little-endian
  class Reader;

  // Packs `n` values: sets the header and appends the image to `out`, whose earlier words stay a
  // part of it. A higher complexity, 1 to 3, tries more codings and takes longer.
  static void Build(const uint32_t* values, size_t n, int complexity, Header* header,
                    std::vector<uint64_t>* out);
  static void Build(const uint64_t* values, size_t n, int complexity, Header* header,
                    std::vector<uint64_t>* out);

  // The largest number of elements that can be read without leaving the words; 0 for words and a
  // header that are no image. Ask once for an image from a file: the reader itself checks nothing.
  static uint64_t Capacity(const Header& header, const void* words, uint64_t num_words);
  static bool ImageFits(const Header& header, const void* words, uint64_t num_words, uint64_t n) {
    return n <= Capacity(header, words, num_words);
  }

  static std::unique_ptr<Reader> NewReader();
};

// Answers the elements of one image. `Get` keeps a cache for reading in order, so it serves one
// thread at a time; `GetMonotone` serves any number of them, also beside one that uses `Get`.
class ShrunkArray::Reader {
 public:
  // The words need not be aligned; they must outlive the use of the reader.
  void Init(const void* words, const Header& header);

  // `i` must be below the number of elements.
  uint64_t Get(uint64_t i);
  uint64_t GetMonotone(uint64_t i) const;

 private:
  friend class ShrunkArray;

  // Where the code of an element lies.
  struct Place {
    const char* profile_word;
    uint64_t profiles;  // of the element (low two bits) and those after it in its group
    int64_t position;
  };

  bool DecodeHeader(const Header& header);
  uint64_t Word(int64_t index) const;
  uint64_t Field(int64_t position, int width) const;
  int64_t WidthSum(uint64_t profiles, uint64_t mask) const;
  Place Find(uint64_t i) const;
  uint64_t Value(int profile, int64_t position) const;
  uint64_t BlockCapacity(int64_t bits) const;

  const char* words_ = nullptr;
  bool has_blocks_ = false;
  std::array<int, 4> main_widths_{};
  std::array<int, 3> lexicon_widths_{};
  std::array<int, 4> sublexicon_widths_{};
  std::array<int, 4> sublexicon_ends_{};  // sums of the widths up to each
  std::array<int64_t, 4> bases_{};        // ends of the lexicons, then of the sub-lexicon records

  Place next_{};
  uint64_t next_index_ = ~uint64_t{0};
};

// Binds the reader of a slot to an array. An empty slot gets its reader only now; one that is there
// serves again, so that moving on to another array allocates nothing.
void ShrunkArrayLazyRead(std::unique_ptr<ShrunkArray::Reader>* slot, const void* words,
                         const ShrunkArray::Header& header);

#endif  // UTIL_CODING_SHRUNK_ARRAY_H_
