#include "speech/portable/fst/compact/monotone_array.h"

#include <fst/util.h>

#include <algorithm>
#include <cstring>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

// The data are blocks of 128 bits, each with a fixed number of values, then the exceptions. Bits
// count from the highest of a word, V is the width of a value, D that of a delta.
//
//   block:      V bits  first value
//               V bits  number of exceptions in earlier blocks
//               D bits  for each further value, its difference to the one before, or the escape
//               code
//   exceptions: V bits  for each escape code, the value itself
//
// The escape code is 0 in a strictly increasing sequence, else all ones. In a file: magic and
// version (both absent for a strictly increasing sequence), six int64 from the count to the number
// of words, zeros up to a multiple of 16, the words.
namespace fst {
namespace {

constexpr int32_t kMagic = 0x409c48ae;
constexpr int32_t kVersion = 1;
constexpr int64_t kBlockBits = 128;

int Width(uint64_t value) { return value == 0 ? 0 : 64 - __builtin_clzll(value); }

// Fills words from the highest bit down.
class BitStream {
 public:
  void Put(uint64_t field, int width) {
    const int space = 64 - used_;
    if (width < space) {
      word_ |= field << (space - width);
      used_ += width;
      return;
    }
    used_ = width - space;
    words_.push_back(word_ | field >> used_);
    word_ = used_ == 0 ? 0 : field << (64 - used_);
  }
  void FillWord() {
    words_.push_back(word_);
    word_ = used_ = 0;
  }
  int used() const { return used_; }
  const std::vector<uint64_t>& words() const { return words_; }

 private:
  std::vector<uint64_t> words_;
  uint64_t word_ = 0;
  int used_ = 0;  // bits of `word_`
};

}  // namespace

MonotoneArray::MonotoneArray(const std::vector<uint64_t>& values) {
  if (values.empty()) return;
  if (!std::is_sorted(values.begin(), values.end())) {
    count_ = -1;
    return;
  }
  strictly_increasing_ = std::adjacent_find(values.begin(), values.end()) == values.end();
  count_ = values.size();
  value_width_ = std::max(Width(values.back()), 1);
  delta_width_ = Width((values.back() - values.front()) / count_ + 1) + 1;
  block_size_ = (kBlockBits - 2 * value_width_) / delta_width_ + 1;
  const uint64_t escape = escape_code();

  BitStream blocks, exceptions;
  uint64_t num_exceptions = 0;
  for (int64_t i = 0; i < count_; ++i) {
    if (i % block_size_ == 0) {
      if (i > 0 && blocks.used() > 0) blocks.FillWord();
      blocks.Put(values[i], value_width_);
      blocks.Put(num_exceptions, value_width_);
      continue;
    }
    const uint64_t delta = values[i] - values[i - 1];
    if (Width(delta) <= delta_width_ && delta != escape) {
      blocks.Put(delta, delta_width_);
    } else {
      blocks.Put(escape, delta_width_);
      exceptions.Put(values[i], value_width_);
      ++num_exceptions;
    }
  }
  if (count_ % block_size_ == 0 && blocks.used() > 0) blocks.FillWord();
  blocks.FillWord();
  exceptions.FillWord();

  exception_offset_ = blocks.words().size();
  num_words_ = exception_offset_ + exceptions.words().size();
  std::unique_ptr<MappedFile> region(MappedFile::Allocate(8 * num_words_));
  auto* data = static_cast<uint64_t*>(region->mutable_data());
  data = std::copy(blocks.words().begin(), blocks.words().end(), data);
  std::copy(exceptions.words().begin(), exceptions.words().end(), data);
  region_ = std::move(region);
}

uint64_t MonotoneArray::Field(int64_t bit, int64_t width) const {
  const char* const data = static_cast<const char*>(region_->data()) + bit / 64 * 8;
  const int shift = bit % 64;
  uint64_t word;
  std::memcpy(&word, data, sizeof word);
  uint64_t field = word << shift;
  if (shift + width > 64) {
    std::memcpy(&word, data + 8, sizeof word);
    field |= word >> (64 - shift);
  }
  return field >> (64 - width);
}

// 0 for an index that only a damaged file holds.
uint64_t MonotoneArray::Exception(uint64_t index) const {
  const uint64_t bits = 64 * (num_words_ - exception_offset_);
  if (index >= bits / value_width_) return 0;
  return Field(64 * exception_offset_ + index * value_width_, value_width_);
}

uint64_t MonotoneArray::Get(int64_t i) const {
  const int64_t block = i / block_size_ * kBlockBits;
  const int64_t deltas = block + 2 * value_width_;
  const uint64_t escape = escape_code();
  uint64_t sum = 0;
  for (int64_t k = i % block_size_ - 1; k >= 0; --k) {
    const uint64_t delta = Field(deltas + k * delta_width_, delta_width_);
    if (delta != escape) {
      sum += delta;
      continue;
    }
    uint64_t exception = Field(block + value_width_, value_width_);
    while (--k >= 0) exception += Field(deltas + k * delta_width_, delta_width_) == escape;
    return Exception(exception) + sum;
  }
  return Field(block, value_width_) + sum;
}

// Whether all blocks lie within the data.
bool MonotoneArray::WidthsFit() const {
  if (value_width_ < 1 || value_width_ > 64 || delta_width_ < 1 || delta_width_ > 64 ||
      block_size_ < 1 || block_size_ > kBlockBits ||
      2 * value_width_ + (block_size_ - 1) * delta_width_ > kBlockBits || num_words_ < 0 ||
      exception_offset_ < 0 || exception_offset_ > num_words_) {
    return false;
  }
  const int64_t last_block = (count_ - 1) / block_size_;
  const int64_t last_bits = 2 * value_width_ + (count_ - 1) % block_size_ * delta_width_;
  return last_block < exception_offset_ &&
         last_block * kBlockBits + last_bits <= 64 * exception_offset_;
}

bool MonotoneArray::Read(std::istream& stream, const FstReadOptions& options) {
  const std::streampos start = stream.tellg();
  int32_t magic = 0;
  if (!ReadType(stream, &magic)) {
    LOG(ERROR) << "Read: Failed to read the magic number.";
    return false;
  }
  strictly_increasing_ = magic != kMagic;
  if (strictly_increasing_) {
    stream.seekg(start);
  } else {
    int32_t version = 0;
    if (!ReadType(stream, &version)) {
      LOG(ERROR) << "Read: Failed to read the file version.";
      return false;
    }
    if (version != kVersion) {
      LOG(ERROR) << "Read: Incorrect file version.";
      return false;
    }
  }

  count_ = 0;
  ReadType(stream, &count_);
  if (count_ != -1) {
    for (int64_t* field :
         {&value_width_, &delta_width_, &block_size_, &exception_offset_, &num_words_}) {
      ReadType(stream, field);
    }
  }
  // The number of words is compared with what is left before it is multiplied.
  const bool fits = stream && count_ >= 0 && num_words_ >= 0 &&
                    num_words_ <= speech::BytesLeft(stream) / 8 && (count_ == 0 || WidthsFit());
  if (fits) region_ = speech::ReadRegion(stream, options, 8 * num_words_, /*align=*/true);
  if (!fits || !region_) {
    LOG(ERROR) << "MonotoneArray::Read: Read failed.";
    return false;
  }
  return true;
}

bool MonotoneArray::Write(std::ostream& stream) const {
  if (!strictly_increasing_) {
    WriteType(stream, kMagic);
    WriteType(stream, kVersion);
  }
  WriteType(stream, count_);
  if (count_ >= 0) {
    for (int64_t field : {value_width_, delta_width_, block_size_, exception_offset_, num_words_}) {
      WriteType(stream, field);
    }
    if (!AlignOutput(stream)) return false;
    if (num_words_ > 0) stream.write(static_cast<const char*>(region_->data()), 8 * num_words_);
    stream.flush();
  }
  if (count_ < 0 || !stream) {
    LOG(ERROR) << "MonotoneArray::Write: Write failed.";
    return false;
  }
  return true;
}

const std::string& MonotoneArray::Type() {
  static const std::string* const type = new std::string("monotone");
  return *type;
}

}  // namespace fst
