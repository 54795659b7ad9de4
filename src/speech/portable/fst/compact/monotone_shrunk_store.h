#ifndef SPEECH_PORTABLE_FST_COMPACT_MONOTONE_SHRUNK_STORE_H_
#define SPEECH_PORTABLE_FST_COMPACT_MONOTONE_SHRUNK_STORE_H_

#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "util/coding/shrunk_array.h"

namespace fst {

// A packed array of integers in a region of a model file, which it can be mapped from. Does not
// change once it is built or read: threads may share it, and copies share the region.
class ShrunkDataAndReader {
 public:
  ShrunkDataAndReader() = default;
  // A higher complexity, 1 to 3, packs better and takes longer.
  ShrunkDataAndReader(const std::vector<uint64_t>& values, int complexity);

  // The owner knows the number of values. Past the end: 0, or a value that means nothing.
  uint64_t Get(uint64_t i) const { return i < capacity_ ? reader_.GetMonotone(i) : 0; }

  // Values can be read through a reader of the caller's own, which is quicker in order.
  void Bind(std::unique_ptr<ShrunkArray::Reader>* reader) const {
    ShrunkArrayLazyRead(reader, region_->data(), header_);
  }
  uint64_t Get(uint64_t i, ShrunkArray::Reader* reader) const {
    return i < capacity_ ? reader->Get(i) : 0;
  }

  // Whether there can be `n` values. To be asked after reading a file.
  bool Holds(uint64_t n) const { return n <= capacity_; }

  uint32_t num_words() const { return num_words_; }

  // False after an ERROR line. `aligned` counts only for files of the older layout.
  bool Read(std::istream& stream, const FstReadOptions& options, bool aligned);
  bool Write(std::ostream& stream) const;

  static const std::string& Type();

 private:
  void SetRegion(std::shared_ptr<const MappedFile> region);

  uint32_t num_words_ = 0;
  uint64_t capacity_ = 0;  // values that can be read without leaving the region
  ShrunkArray::Header header_{};
  std::shared_ptr<const MappedFile> region_;
  ShrunkArray::Reader reader_;
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_MONOTONE_SHRUNK_STORE_H_
