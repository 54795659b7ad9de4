/*
 * Symbols and labels are joined through the key ids of a trie. A symbol is looked up in the trie
 * and its key id leads to the label; a label leads to a key id, from which the trie restores the
 * symbol. Converting another table and reading a file both fill the trie and the label table first
 * and then derive the reverse table, which is not stored. The public class is a thin shell around
 * a shared Impl.
 */
#include "speech/portable/fst/compact/compact_symbol_table.h"

#include <fst/fst.h>
#include <fst/mapped-file.h>
#include <fst/util.h>

#include <cstdint>
#include <fstream>
#include <limits>
#include <sstream>
#include <string_view>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "speech/portable/fst/compact/monotone_shrunk_store.h"
#include "speech/portable/fst/read_region.h"
#include "speech/portable/marisa/marisa_int_vector.h"
#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_trie.h"

// The file:
//
//   int32   version
//   string  name                        int32 length, bytes
//   string  checksum of the source
//   region  trie                        int64 size, zeros up to a multiple of 16, bytes
//   region  the trie's key id of each label

namespace speech {
namespace {

constexpr int32_t kFileVersion = 2;

bool ReadString(std::istream& stream, std::string* text) {
  int32_t size = -1;
  // The length is checked against the rest of the stream before resize, so a damaged one cannot
  // cause a huge allocation.
  if (!fst::ReadType(stream, &size) || size < 0 || size > BytesLeft(stream)) return false;
  text->resize(size);
  return static_cast<bool>(stream.read(text->data(), size));
}

std::unique_ptr<fst::MappedFile> ReadSizedRegion(std::istream& stream, const std::string& source,
                                                 int64_t* size) {
  *size = -1;
  fst::ReadType(stream, size);
  return ReadRegion(stream, ReadOptions(source, /*map=*/true), *size, /*align=*/true);
}

void WriteSizedRegion(std::ostream& stream, const std::string& bytes) {
  // The size stands before the padding, so a reader knows it before it skips to the aligned bytes.
  fst::WriteType(stream, static_cast<int64_t>(bytes.size()));
  fst::AlignOutput(stream);
  stream.write(bytes.data(), bytes.size());
}

}  // namespace

class CompactSymbolTable::Impl : public fst::internal::SymbolTableImplBase {
 public:
  Impl() = default;
  explicit Impl(const fst::SymbolTable& table);

  bool Read(std::istream& stream, const std::string& source);
  bool Write(std::ostream& stream) const override;

  std::string Find(int64_t key) const override {
    const int32_t key_id = KeyId(key);
    return key_id < 0 ? "" : trie_.Restore(key_id);
  }
  int64_t Find(SymbolType symbol) const override {
    const int32_t key_id = trie_.Lookup(symbol);
    // Stored values are label + 1: label 7 is kept as 8, and a key without a label holds 0, which
    // comes out as -1, the value of kNoSymbol.
    return key_id < 0 ? fst::kNoSymbol : static_cast<int64_t>(key_to_label_.Get(key_id)) - 1;
  }
  int64_t GetNthKey(ssize_t position) const override {
    // Positions are the labels themselves, gaps included: with labels 0, 3 and 7 there are eight
    // positions, and position 4 yields label 4 with an empty symbol.
    return position >= 0 && static_cast<size_t>(position) < NumSymbols() ? position
                                                                         : fst::kNoSymbol;
  }
  int64_t AvailableKey() const override { return NumSymbols(); }
  size_t NumSymbols() const override { return label_to_key_.Size(); }

  const std::string& Name() const override { return name_; }
  const std::string& CheckSum() const override { return check_sum_; }
  // Both checksums return the labeled checksum taken from the source table.
  const std::string& LabeledCheckSum() const override { return check_sum_; }

  bool IsMutable() const override { return false; }
  // Only changeable tables are copied before they change.
  std::unique_ptr<SymbolTableImplBase> Copy() const override { return nullptr; }
  int64_t AddSymbol(SymbolType, int64_t) override {
    LOG(FATAL) << "AddSymbol is not supported";
    return fst::kNoSymbol;
  }
  int64_t AddSymbol(SymbolType) override {
    LOG(FATAL) << "AddSymbol is not supported";
    return fst::kNoSymbol;
  }
  void AddTable(const fst::SymbolTable&) override { LOG(FATAL) << "AddTable is not supported"; }
  void SetName(const std::string&) override { LOG(FATAL) << "SetName is not supported"; }
  // Unlike the other changes this one is ignored, and the process goes on.
  void RemoveSymbol(int64_t) override {}

 private:
  // -1 for a label without a symbol.
  int32_t KeyId(int64_t label) const {
    return label >= 0 && label < AvailableKey() ? label_to_key_.Get(label) : -1;
  }
  void BuildKeyToLabel();

  std::string name_;
  std::string check_sum_;
  // The regions hold the bytes that trie_ and label_to_key_ use after a read. Members are
  // destroyed in reverse order, so these must stay declared before them.
  std::unique_ptr<fst::MappedFile> trie_region_;  // null in a table that was not read
  std::unique_ptr<fst::MappedFile> label_region_;
  MarisaTrie trie_;
  ByteWidthIntTable label_to_key_;
  fst::ShrunkDataAndReader key_to_label_;  // label + 1; 0: none
};

CompactSymbolTable::Impl::Impl(const fst::SymbolTable& table)
    : name_(table.Name()), check_sum_(table.LabeledCheckSum()) {
  const auto keys = MarisaTrie::NewKeyset();
  // Runs parallel to the keyset: labels[i] belongs to the i-th key added.
  std::vector<int32_t> labels;
  int32_t max_label = -1;
  for (const auto& entry : table) {
    // Others are no labels of an FST.
    if (entry.Label() < 0 || entry.Label() >= std::numeric_limits<int32_t>::max()) continue;
    // Raised before the check for an empty symbol, so gaps at the end of a compact source table
    // still count and NumSymbols stays the same.
    max_label = std::max(max_label, static_cast<int32_t>(entry.Label()));
    const std::string symbol = entry.Symbol();
    if (symbol.empty()) continue;  // a gap in a table of this kind
    MarisaTrie::AddKey(keys.get(), symbol, 1.0);
    labels.push_back(entry.Label());
  }
  trie_ = MarisaTrie::Build(keys.get(), 0).value();

  // Labels 0, 3 and 7 give eight entries, five of which stay -1. An empty table has max_label -1
  // and gives none.
  std::vector<int32_t> key_ids(max_label + 1, -1);
  for (size_t i = 0; i < labels.size(); ++i) {
    // Key ids are assigned by the trie build, so they can be read from the keyset only after it.
    key_ids[labels[i]] = MarisaTrie::KeysetKeyId(*keys, i);
  }
  // Key ids count from 0 and there is at most one key per label, so no id exceeds max_label and
  // its width fits them all.
  label_to_key_ = ByteWidthIntTable(BytesRequiredForValue(max_label));
  for (int32_t key_id : key_ids) label_to_key_.Push(key_id);
  BuildKeyToLabel();
}

void CompactSymbolTable::Impl::BuildKeyToLabel() {
  std::vector<uint64_t> labels(trie_.num_keys());
  for (size_t label = 0; label < label_to_key_.Size(); ++label) {
    const size_t key_id = label_to_key_.Get(label);  // beyond all others for -1
    // The check also drops ids from a file that the trie does not have. Keys that no label names
    // keep 0.
    if (key_id < labels.size()) labels[key_id] = label + 1;
  }
  key_to_label_ = fst::ShrunkDataAndReader(labels, /*complexity=*/1);
}

bool CompactSymbolTable::Impl::Read(std::istream& stream, const std::string& source) {
  int32_t version = 0;
  fst::ReadType(stream, &version);
  // An empty stream leaves version at 0 and is refused here too.
  if (version != kFileVersion) {
    LOG(ERROR) << "Invalid file version: " << version;
    return false;
  }
  int64_t size;
  if (!ReadString(stream, &name_) || !ReadString(stream, &check_sum_) ||
      !(trie_region_ = ReadSizedRegion(stream, source, &size))) {
    LOG(ERROR) << "Can't read file " << source;
    return false;
  }
  // The trie must be mapped before the next region is read, as that overwrites size.
  auto trie = MarisaTrie::Map(trie_region_->data(), size);
  if (!trie.ok()) {
    LOG(ERROR) << "Can't parse file " << source << ": " << trie.status();
    return false;
  }
  trie_ = std::move(trie).value();

  label_region_ = ReadSizedRegion(stream, source, &size);
  // A region that could not be read is passed on as zero bytes, which leaves the refusal to Map.
  MarisaMapper mapper(label_region_ ? label_region_->data() : nullptr, label_region_ ? size : 0);
  if (!label_to_key_.Map(&mapper)) {
    LOG(ERROR) << "Can't read file " << source;
    return false;
  }
  BuildKeyToLabel();
  return true;
}

bool CompactSymbolTable::Impl::Write(std::ostream& stream) const {
  // Alignment depends on where the table starts in the stream, so a stream without a position
  // cannot be written to.
  const std::streamoff position = stream.tellp();
  if (position < 0) {
    LOG(ERROR) << "Cannot determine stream position";
    return false;
  }
  std::ostringstream trie;
  if (!trie_.Write(trie)) {
    LOG(ERROR) << "Failed to write trie to stream";
    return false;
  }

  // The filler gives regions the alignment that they will have in the stream.
  const size_t filler = position % fst::MappedFile::kArchAlignment;
  // At position 5 the buffer starts with five zeros, so an offset of 32 in it lands at a multiple
  // of 16 in the stream. The zeros are cut off again before output.
  std::ostringstream buffer;
  buffer << std::string(filler, '\0');
  fst::WriteType(buffer, kFileVersion);
  fst::WriteType(buffer, name_);
  fst::WriteType(buffer, check_sum_);
  WriteSizedRegion(buffer, trie.str());
  WriteSizedRegion(buffer, ImageOf(label_to_key_));
  stream << std::string_view(buffer.str()).substr(filler);
  return stream.good();
}

CompactSymbolTable::CompactSymbolTable(std::shared_ptr<Impl> impl)
    : fst::SymbolTable(std::move(impl)) {}

CompactSymbolTable::CompactSymbolTable(const fst::SymbolTable& table)
    : CompactSymbolTable(std::make_shared<Impl>(table)) {}

std::unique_ptr<CompactSymbolTable> CompactSymbolTable::Read(const std::string& filename) {
  std::ifstream stream(filename, std::ios::binary);
  if (!stream) {
    LOG(ERROR) << "Can't open file " << filename;
    return nullptr;
  }
  return Read(stream, filename);
}

std::unique_ptr<CompactSymbolTable> CompactSymbolTable::Read(std::istream& stream,
                                                             const std::string& source) {
  auto impl = std::make_shared<Impl>();
  if (!impl->Read(stream, source)) return nullptr;
  // The constructor is private, which rules out std::make_unique.
  return std::unique_ptr<CompactSymbolTable>(new CompactSymbolTable(std::move(impl)));
}

bool CompactSymbolTable::Write(const std::string& filename) const {
  std::ofstream stream(filename, std::ios::binary);
  if (!stream) {
    LOG(ERROR) << "Can't open file " << filename;
    return false;
  }
  // Without the flush, an error that shows only when buffered bytes reach the file would go
  // unnoticed.
  return Write(stream) && stream.flush();
}

}  // namespace speech
