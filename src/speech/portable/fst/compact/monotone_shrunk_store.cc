/*
 * Packs integers into 64-bit words, keeps them in a shared region and moves them to and from a
 * stream. Building and reading both fill in header_ and num_words_ first and then meet in
 * SetRegion, which derives from them how many values can be read and prepares the reader. Reading
 * tells two layouts apart by the first four bytes, so it needs a stream that can seek.
 */
#include "speech/portable/fst/compact/monotone_shrunk_store.h"

#include <fst/util.h>

#include <cstring>
#include <limits>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

// int32 magic, int32 version, int64 size of the words in bytes, the two header words of the packed
// array, zeros up to a multiple of 16, the words. Older files begin with the size.
namespace fst {
namespace {

// An odd number, so a little-endian size that counts whole 8-byte words cannot begin with it.
constexpr int32_t kMagic = 0x7eaf929d;
constexpr int32_t kVersion = 1;

}  // namespace

ShrunkDataAndReader::ShrunkDataAndReader(const std::vector<uint64_t>& values, int complexity) {
  std::vector<uint64_t> words;
  ShrunkArray::Build(values.data(), values.size(), complexity, &header_, &words);
  CHECK_LT(words.size(), std::numeric_limits<uint32_t>::max());
  num_words_ = words.size();
  std::unique_ptr<MappedFile> region(MappedFile::Allocate(8 * words.size()));
  if (!words.empty()) std::memcpy(region->mutable_data(), words.data(), 8 * words.size());
  SetRegion(std::move(region));
}

void ShrunkDataAndReader::SetRegion(std::shared_ptr<const MappedFile> region) {
  region_ = std::move(region);
  capacity_ = ShrunkArray::Capacity(header_, region_->data(), num_words_);
  reader_.Init(region_->data(), header_);
}

bool ShrunkDataAndReader::Read(std::istream& stream, const FstReadOptions& options, bool aligned) {
  const auto failed = [&options](const char* what) {
    LOG(ERROR) << "ShrunkDataAndReader::Read: " << what << options.source;
    return false;
  };
  const std::streampos start = stream.tellg();
  int32_t magic = 0;
  if (ReadType(stream, &magic) && magic == kMagic) {
    aligned = true;
    int32_t version = 0;
    ReadType(stream, &version);
    if (version != kVersion) return failed("Incorrect file version: ");
  } else {
    // The four bytes were not a marker, so they are read again as part of the older layout.
    // clear() comes first because a stream that ended within them would refuse to seek.
    stream.clear();
    stream.seekg(start);
    if (aligned && !AlignInput(stream)) return failed("Alignment failed: ");
  }
  int64_t size = 0;
  if (!ReadType(stream, &size)) return failed("Failed to read size of region: ");
  if (magic != kMagic && aligned && !AlignInput(stream)) return failed("Alignment failed: ");
  for (uint64_t& word : header_) ReadType(stream, &word);
  if (aligned && !AlignInput(stream)) return failed("Alignment failed: ");

  auto region = speech::ReadRegion(stream, options, size, /*align=*/false);
  if (!region || size / 8 >= std::numeric_limits<uint32_t>::max()) return failed("Read failed: ");
  // A size that is no multiple of 8 is rounded down: 20 bytes count as 2 words, and capacity_
  // follows from those 2.
  num_words_ = size / 8;
  SetRegion(std::move(region));
  return true;
}

bool ShrunkDataAndReader::Write(std::ostream& stream) const {
  WriteType(stream, kMagic);
  WriteType(stream, kVersion);
  WriteType(stream, int64_t{8} * num_words_);
  for (uint64_t word : header_) WriteType(stream, word);
  // Padding goes by the stream position: for an array begun at offset 3, the 32 bytes so far end
  // at 35, and 13 zeros lead to 48.
  if (!AlignOutput(stream)) {
    LOG(ERROR) << "ShrunkDataAndReader::Write: Alignment failed.";
    return false;
  }
  if (num_words_ > 0) stream.write(static_cast<const char*>(region_->data()), 8 * num_words_);
  // Flushing brings out errors of buffered output before the state is tested.
  stream.flush();
  if (!stream) LOG(ERROR) << "ShrunkDataAndReader::Write: Write failed.";
  return !stream.fail();
}

const std::string& ShrunkDataAndReader::Type() {
  static const std::string* const type = new std::string("shrunk");
  return *type;
}

}  // namespace fst
