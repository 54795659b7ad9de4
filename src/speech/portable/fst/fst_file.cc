#include "speech/portable/fst/fst_file.h"

#include "speech/portable/fst/read_region.h"

namespace speech {
namespace {

// The library ends the process when an FST is found to be in error, unless it is told otherwise;
// here callers test for fst::kError.
[[maybe_unused]] const bool errors_are_not_fatal = [] {
  FLAGS_fst_error_fatal = false;
  return true;
}();

constexpr int kMaxTypeName = 200;
constexpr int kMaxSymbol = 1 << 20;

}  // namespace

std::unique_ptr<fst::StdFst> ReadFst(std::istream& stream, const std::string& path, bool map) {
  FstScanner scanner(stream);
  fst::FstHeader header;
  if (!scanner.ReadHeader(&header)) {
    LOG(ERROR) << "Fst::Read: No FST header: " << path;
    return nullptr;
  }
  fst::FstReadOptions options(path, &header);
  options.mode = map ? fst::FstReadOptions::MAP : fst::FstReadOptions::READ;
  std::unique_ptr<fst::StdFst> fst(fst::StdFst::Read(stream, options));
  // A mapped region may lie past the end.
  if (fst != nullptr && (BytesLeft(stream) < 0 || fst->Properties(fst::kError, false) != 0)) {
    LOG(ERROR) << "Fst::Read: Damaged " << header.FstType() << " FST: " << path;
    return nullptr;
  }
  return fst;
}

FstScanner::FstScanner(std::istream& stream)
    : stream_(stream),
      start_(stream.tellg()),
      position_(start_),
      end_(start_ + std::max<int64_t>(BytesLeft(stream), 0)) {}

void FstScanner::Rewind() {
  stream_.clear();
  stream_.seekg(start_);
}

bool FstScanner::Skip(int64_t count, int64_t size) {
  if (count < 0 || count > left() / size) return false;
  position_ += count * size;
  constexpr int64_t kBuffered = 4096;  // seeking would throw the stream's buffer away
  if (count * size <= kBuffered) {
    stream_.ignore(count * size);
  } else {
    stream_.seekg(position_);
  }
  return !stream_.fail();
}

bool FstScanner::SkipString(int max_size) {
  int32_t size;
  return Read(&size) && size <= max_size && Skip(size, 1);
}

bool FstScanner::ReadHeader(fst::FstHeader* header) {
  const int64_t start = position_;
  if (!Skip(1, 4) || !SkipString(kMaxTypeName) || !SkipString(kMaxTypeName) || !Skip(1, 40)) {
    return false;
  }
  stream_.seekg(start);
  return header->Read(stream_, "");
}

// A table: magic, name, the next free key, the number of symbols, each symbol with its key.
bool FstScanner::SkipSymbols(const fst::FstHeader& header) {
  for (int flag : {fst::FstHeader::HAS_ISYMBOLS, fst::FstHeader::HAS_OSYMBOLS}) {
    if ((header.GetFlags() & flag) == 0) continue;
    int64_t size;
    if (!Skip(1, 4) || !SkipString(kMaxSymbol) || !Skip(1, 8) || !Read(&size)) return false;
    for (int64_t i = 0; i < size; ++i) {
      if (!SkipString(kMaxSymbol) || !Skip(1, 8)) return false;
    }
  }
  return true;
}

}  // namespace speech
