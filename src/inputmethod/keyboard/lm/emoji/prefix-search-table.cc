/*
 * Reads and writes a table of three parts: a trie, the lists of entry ids by metadata id, and the
 * entries themselves. ReadParts takes them in the order of the file, each from where the last one
 * ended, and the first failure ends the reading with an error in the log. Write is the counterpart
 * and has to keep the same order, padding and number sizes. A trie that was read is mapped over
 * trie_image_, so that buffer must stay as it is while the trie is in use.
 */
#include "inputmethod/keyboard/lm/emoji/prefix-search-table.h"

#include <fst/util.h>

#include <algorithm>
#include <fstream>
#include <string_view>
#include <utility>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"
#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_vector.h"

// The file, and the section of a model file:
//
//   uint32   magic number
//   uint32   0
//   uint32   version
//   uint32   0
//   ...      trie
//   uint32.. as a vector: the number of lists, then for each metadata id the number of its entry
//            ids and these ids
//   uint32   number of entries
//   uint32   0
//   char...  as a vector: each entry's length in a byte, and its bytes
//
// A vector begins with its size in bytes as a uint64 and is followed by zeros up to a multiple
// of 8.

namespace keyboard {
namespace lm {
namespace emoji {
namespace {

constexpr uint32_t kMagicNumber = 0x9BC13AFE;
constexpr uint32_t kVersion = 123456;
constexpr size_t kMaxEntrySize = 255;

// Takes the value and the four bytes that fill it up to 8; what these hold is not checked.
bool ReadPadded(std::istream& stream, uint32_t* value) {
  uint32_t padding;
  return ::fst::ReadType(stream, value) && ::fst::ReadType(stream, &padding);
}

// The bytes of a vector.
bool ReadVector(std::istream& stream, std::string* bytes) {
  uint64_t size = 0;
  if (!::fst::ReadType(stream, &size)) return false;
  const int64_t left = speech::BytesLeft(stream);
  // The size comes from the file, so it is held against what is left before memory is taken for
  // it. A negative count of bytes left is a failure, too.
  if (left < 0 || size > static_cast<uint64_t>(left)) return false;
  bytes->resize(size);
  stream.read(bytes->data(), size);
  char padding[8];
  // As size is unsigned, this is the distance to the next multiple of 8: 3 for 13 bytes, 0 for 16.
  // If the read of the bytes fell short, the stream has failed already and this read fails with
  // it.
  return static_cast<bool>(stream.read(padding, -size % 8));
}

// The lists {5, 6} and {} are stored as 2, 2, 5, 6, 0. Values left over at the end count as an
// error, as does a list that runs past it.
bool DecodeMap(std::string_view bytes, std::vector<PrefixSearchTable::EntryIds>* map) {
  speech::MarisaMapper values(bytes);
  uint32_t num_lists;
  // Each list takes at least the 4 bytes of its own count, so a larger number cannot be true and
  // is refused before the resize.
  if (!values.Read(&num_lists) || num_lists > values.bytes_left() / 4) return false;
  map->resize(num_lists);
  for (PrefixSearchTable::EntryIds& ids : *map) {
    uint32_t size;
    if (!values.Read(&size) || size > values.bytes_left() / 4) return false;
    ids.resize(size);
    // The result needs no check: the line above made sure that 4 bytes are left for each id.
    for (int32_t& id : ids) values.Read(&id);
  }
  return values.bytes_left() == 0;
}

bool DecodeEntries(std::string_view bytes, uint32_t num_entries,
                   std::vector<std::string>* entries) {
  speech::MarisaMapper mapper(bytes);
  // An entry takes at least its length byte, so there cannot be more entries than bytes.
  if (num_entries > bytes.size()) return false;
  for (uint32_t i = 0; i < num_entries; ++i) {
    uint8_t size;
    std::string_view entry;
    if (!mapper.Read(&size) || !mapper.Map(size, &entry)) return false;
    // Makes a copy, since the view does not own its bytes and the buffer in ReadParts ends with
    // that call.
    entries->emplace_back(entry);
  }
  return mapper.bytes_left() == 0;
}

}  // namespace

PrefixSearchTable::PrefixSearchTable(speech::MarisaTrie trie,
                                     std::vector<EntryIds> metadata_id_to_entry_id_map,
                                     std::vector<std::string> entries)
    : trie_(std::move(trie)),
      metadata_id_to_entry_id_map_(std::move(metadata_id_to_entry_id_map)),
      entries_(std::move(entries)) {}

std::unique_ptr<PrefixSearchTable> PrefixSearchTable::ReadFromFile(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  if (!stream) {
    LOG(ERROR) << "Cannot open fd for " << path;
    return nullptr;
  }
  return Read(stream);
}

std::unique_ptr<PrefixSearchTable> PrefixSearchTable::Read(std::istream& stream) {
  auto table = std::make_unique<PrefixSearchTable>();
  // A table that failed halfway is dropped as a whole, so ReadParts need not clear what it filled.
  return table->ReadParts(stream) ? std::move(table) : nullptr;
}

bool PrefixSearchTable::ReadParts(std::istream& stream) {
  uint32_t magic = 0, version = 0, num_entries = 0;
  if (!ReadPadded(stream, &magic) || magic != kMagicNumber) {
    LOG(ERROR) << "Read failed: invalid magic number " << magic;
    return false;
  }
  if (!ReadPadded(stream, &version) || version != kVersion) {
    LOG(ERROR) << "Read failed: non-current version number " << version;
    return false;
  }
  if (!ReadTrie(stream)) {
    LOG(ERROR) << "Read failed: invalid trie";
    return false;
  }
  std::string bytes;
  if (!ReadVector(stream, &bytes) || !DecodeMap(bytes, &metadata_id_to_entry_id_map_)) {
    LOG(ERROR) << "Read failed: unable to decompress metadata_id_to_entry_id_map.";
    return false;
  }
  if (!ReadPadded(stream, &num_entries) || !ReadVector(stream, &bytes) ||
      !DecodeEntries(bytes, num_entries, &entries_)) {
    LOG(ERROR) << "Read failed: unable to decompress entries map.";
    return false;
  }
  return true;
}

// Only the trie itself knows where it ends.
bool PrefixSearchTable::ReadTrie(std::istream& stream) {
  const std::streamoff begin = stream.tellg();
  const int64_t left = speech::BytesLeft(stream);
  if (left < 0) return false;
  // Takes in all the rest of the stream, maps it to learn the trie's size, then keeps only that
  // much.
  trie_image_.resize(left);
  stream.read(trie_image_.data(), left);
  auto trie = speech::MarisaTrie::Map(trie_image_.data(), trie_image_.size());
  if (!trie.ok()) return false;
  trie_image_.resize(trie->ImageSize());
  trie_image_.shrink_to_fit();
  // shrink_to_fit may move the bytes to another place, so the trie is mapped anew over the final
  // buffer.
  trie = speech::MarisaTrie::Map(trie_image_.data(), trie_image_.size());
  if (!trie.ok()) return false;
  trie_ = *std::move(trie);
  // The read above went to the end, so the stream goes back to the first byte after the trie.
  // `begin` counts because the table may be a section of a larger file: from 100 with a trie of 40
  // bytes it is 140.
  return static_cast<bool>(stream.seekg(begin + trie_image_.size()));
}

bool Write(const PrefixSearchTable& table, std::ostream& stream) {
  speech::MarisaWriter writer(&stream);
  const auto write_padded = [&writer](uint32_t value) {
    writer.WriteValue(value);
    writer.Pad(4);
  };

  speech::MarisaVector<uint32_t> map;
  map.push_back(table.metadata_id_to_entry_id_map().size());
  for (const PrefixSearchTable::EntryIds& ids : table.metadata_id_to_entry_id_map()) {
    map.push_back(ids.size());
    for (const int32_t id : ids) map.push_back(id);
  }
  speech::MarisaVector<char> entries;
  for (const std::string& entry : table.entries()) {
    // The length has to fit in one byte. Nothing has gone to the stream yet, so a refused table
    // leaves it untouched.
    if (entry.size() > kMaxEntrySize) {
      LOG(ERROR) << "Write failed: an entry of " << entry.size() << " bytes";
      return false;
    }
    // DecodeEntries reads this char back as a uint8_t, so lengths above 127 survive.
    entries.push_back(entry.size());
    for (const char c : entry) entries.push_back(c);
  }

  write_padded(kMagicNumber);
  write_padded(kVersion);
  // The trie goes to the stream directly, the rest through the writer on the same stream, so the
  // order of these calls is the order in the file.
  const bool trie_written = table.trie().Write(stream);
  map.Write(&writer);
  write_padded(table.entries().size());
  entries.Write(&writer);
  // A stream that failed stays failed, so this one check also catches the writes before it.
  if (!trie_written || !stream.flush()) {
    LOG(ERROR) << "Failed to write to stream";
    return false;
  }
  LOG(INFO) << "Wrote to stream, final position was " << stream.tellp();
  return true;
}

}  // namespace emoji
}  // namespace lm
}  // namespace keyboard
