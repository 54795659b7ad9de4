/*
 * Adds up the costs that a trie holds for the beginnings of a word, and reads and writes that trie
 * with its scale. A Cursor steps from node to node, Value turns the stored byte of a node into a
 * cost, and Discount does both for a whole string. After Read the trie looks into region_, which
 * therefore has to live as long as the trie.
 */
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"

#include <fst/util.h>

#include <fstream>
#include <limits>

#include "base/logging.h"
#include "speech/portable/fst/read_region.h"

// The file, and the section of a model file:
//
//   int32   version; 1 has no zeros below
//   float   scale
//   int32   size of the trie
//   zeros   up to a multiple of 16 in the file
//   ...     the trie

namespace keyboard {
namespace decoder {
namespace {

constexpr int32_t kUnalignedVersion = 1;
constexpr int32_t kVersion = 2;
// Only this byte is special; 255 is an ordinary multiple.
constexpr uint8_t kInfinite = 254;

}  // namespace

// A node of -1 is final. Testing it first also keeps a null discounter_ from being followed, since
// such a cursor starts at -1.
bool WeightDiscounter::Cursor::Descend(uint8_t unit) {
  if (node_ >= 0) node_ = discounter_->trie_.FindChild(node_, unit);
  return node_ >= 0;
}

WeightDiscounter::WeightDiscounter(float scale, const std::map<std::string, uint8_t>& discounts)
    : scale_(scale) {
  trie_.Build(discounts);
}

// A cursor that is nowhere passes -1 here. Nodes that only lead on to longer keys cost 0.
float WeightDiscounter::Value(int32_t node) const {
  const int32_t terminal = trie_.TerminalIndex(node);
  if (terminal < 0) return 0;
  const uint8_t value = trie_.Value(terminal);
  // Tested before scaling, so that infinity doesn't depend on the scale.
  return value == kInfinite ? std::numeric_limits<float>::infinity() : scale_ * value;
}

// Each step adds the cost of the beginning reached so far, and the sum is kept when the trie ends.
// With scale 0.5 and {"a": 2, "abc": 255}, "abc" costs 1 + 0 + 127.5.
float WeightDiscounter::Discount(std::string_view units) const {
  Cursor cursor(this);
  float sum = 0;
  for (const char unit : units) {
    if (!cursor.Descend(unit)) break;
    sum += cursor.Value();
  }
  return sum;
}

std::unique_ptr<WeightDiscounter> WeightDiscounter::Read(std::istream& stream,
                                                         const ::fst::FstReadOptions& options) {
  // An empty stream leaves the 0, which is no known version.
  int32_t version = 0;
  ::fst::ReadType(stream, &version);
  if (version != kUnalignedVersion && version != kVersion) {
    LOG(ERROR) << "Invalid file version: " << version;
    return nullptr;
  }
  float scale = 0;
  int32_t size = -1;
  ::fst::ReadType(stream, &scale);
  ::fst::ReadType(stream, &size);
  // The constructor is private, out of reach for std::make_unique.
  std::unique_ptr<WeightDiscounter> result(new WeightDiscounter(scale));
  // In version 1 the trie follows the header at once; skipping zeros there would lose its first
  // bytes.
  result->region_ = speech::ReadRegion(stream, options, size, /*align=*/version == kVersion);
  if (result->region_ != nullptr) {
    speech::MarisaMapper mapper(result->region_->data(), size);
    if (result->trie_.Map(&mapper)) return result;
  }
  LOG(ERROR) << "WeightDiscounter::Read: Read failed: " << options.source;
  return nullptr;
}

// Writes version 2 even if the discounts came from a file of version 1. The size counts the trie
// alone, not the zeros before it.
bool WeightDiscounter::Write(std::ostream& stream, const ::fst::FstWriteOptions& options) const {
  const std::string bytes = speech::ImageOf(trie_);
  ::fst::WriteType(stream, kVersion);
  ::fst::WriteType(stream, scale_);
  ::fst::WriteType(stream, static_cast<int32_t>(bytes.size()));
  if (!::fst::AlignOutput(stream)) {
    LOG(ERROR) << "WeightDiscounter::Write: Write failed: " << options.source;
    return false;
  }
  stream.write(bytes.data(), bytes.size());
  // Failures of the earlier writes are still in the stream's state, so one test covers them all.
  return static_cast<bool>(stream);
}

bool WeightDiscounter::Write(const std::string& path) const {
  std::ofstream stream(path, std::ios::binary);
  // Without the flush, an error in writing the buffered rest would go unnoticed.
  return stream && Write(stream, ::fst::FstWriteOptions(path)) && stream.flush();
}

}  // namespace decoder
}  // namespace keyboard
