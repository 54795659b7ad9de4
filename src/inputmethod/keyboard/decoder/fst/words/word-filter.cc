/*
 * Builds a set of texts as a trie from the symbols of a table, and carries it to and from a
 * section of a model file. Write puts out three numbers, pads the stream and appends the trie's
 * image. Read takes the numbers in the same order and maps the trie onto the region it gets, so
 * the object keeps both together.
 */
#include "inputmethod/keyboard/decoder/fst/words/word-filter.h"

#include <fst/fst.h>
#include <fst/util.h>

#include <cstdint>
#include <fstream>
#include <map>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

// The section of a model file:
//
//   int32   version
//   int32   type of the filter
//   int32   size of the trie
//   zeros   up to a multiple of 16 in the file
//   ...     the trie

namespace keyboard {
namespace decoder {
namespace {

constexpr int32_t kVersion = 1;
constexpr int32_t kTrieFilter = 0;

}  // namespace

WordFilter::WordFilter(const ::fst::SymbolTable& symbols) {
  std::map<std::string, EmptyValue> texts;
  // The map hands the texts to the trie in byte order.
  for (const auto& entry : symbols) texts.try_emplace(entry.Symbol());
  trie_.Build(texts);
}

std::unique_ptr<WordFilter> WordFilter::Read(std::istream& stream, bool memory_map,
                                             const std::string& source) {
  // An empty stream leaves the version at 0, which the check below refuses.
  int32_t version = 0, type = -1, size = -1;
  ::fst::ReadType(stream, &version);
  if (version != kVersion) {
    LOG(ERROR) << "Invalid file version: " << version;
    return nullptr;
  }
  ::fst::ReadType(stream, &type);
  if (type != kTrieFilter) {
    LOG(ERROR) << "Invalid filter type: " << type;
    return nullptr;
  }
  ::fst::ReadType(stream, &size);
  std::unique_ptr<WordFilter> result(new WordFilter);
  result->region_ =
      speech::ReadRegion(stream, speech::ReadOptions(source, memory_map), size, /*align=*/true);
  if (result->region_ != nullptr) {
    speech::MarisaMapper mapper(result->region_->data(), size);
    if (result->trie_.Map(&mapper)) return result;
  }
  LOG(ERROR) << "WordFilter::Read: Read failed: " << source;
  return nullptr;
}

bool WordFilter::Write(std::ostream& stream) const {
  const std::string bytes = speech::ImageOf(trie_);
  ::fst::WriteType(stream, kVersion);
  ::fst::WriteType(stream, kTrieFilter);
  ::fst::WriteType(stream, static_cast<int32_t>(bytes.size()));
  // The numbers take 12 bytes: in a section that begins at 0, the trie begins at 16.
  if (!::fst::AlignOutput(stream)) return false;
  stream.write(bytes.data(), bytes.size());
  return static_cast<bool>(stream);
}

bool WordFilter::Write(const std::string& path) const {
  std::ofstream stream(path, std::ios::binary);
  // The flush brings out a failure to write the buffered rest, which the destructor would swallow.
  return stream && Write(stream) && stream.flush();
}

}  // namespace decoder
}  // namespace keyboard
