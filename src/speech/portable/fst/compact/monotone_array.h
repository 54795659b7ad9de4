#ifndef SPEECH_PORTABLE_FST_COMPACT_MONOTONE_ARRAY_H_
#define SPEECH_PORTABLE_FST_COMPACT_MONOTONE_ARRAY_H_

#include <fst/fst.h>
#include <fst/mapped-file.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

namespace fst {

// A packed non-decreasing sequence of integers, in practice the places where the arcs of each state
// begin. Can be mapped from a model file. Does not change once it is built or read: threads may
// share it, and copies share the data.
class MonotoneArray {
 public:
  MonotoneArray() = default;
  // The result is invalid when a value is below the one before.
  explicit MonotoneArray(const std::vector<uint64_t>& values);

  bool valid() const { return count_ >= 0; }
  int64_t count() const { return count_; }

  // Requires 0 <= i < count().
  uint64_t Get(int64_t i) const;

  // False after an ERROR line.
  bool Read(std::istream& stream, const FstReadOptions& options);
  bool Write(std::ostream& stream) const;

  static const std::string& Type();

 private:
  uint64_t Field(int64_t bit, int64_t width) const;
  uint64_t Exception(uint64_t index) const;
  uint64_t escape_code() const {
    return strictly_increasing_ ? 0 : ~uint64_t{0} >> (64 - delta_width_);
  }
  bool WidthsFit() const;

  int64_t count_ = 0;  // -1: invalid
  int64_t value_width_ = 0;
  int64_t delta_width_ = 0;
  int64_t block_size_ = 0;
  int64_t exception_offset_ = 0;  // in words
  int64_t num_words_ = 0;
  bool strictly_increasing_ = true;
  std::shared_ptr<const MappedFile> region_;
};

}  // namespace fst

#endif  // SPEECH_PORTABLE_FST_COMPACT_MONOTONE_ARRAY_H_
