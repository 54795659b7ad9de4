/*
 * Reads and writes the file of a dynamic language model, in either of two layouts that the version
 * code in the header tells apart. Load reads the bytes, Parse checks the header and passes them to
 * the reader of that kind, and the finished stores are installed in the model. On the way out,
 * Flush and Save compact the stores first, and Write serializes them into a temporary file that
 * then replaces the real one. BeginSave and EndSave enclose a write that needs nothing of the
 * model, with `is_saving_` and `modified_` carrying the state between them.
 */
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <initializer_list>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "base/files.h"
#include "base/logging.h"
#include "base/timer.h"
#include "inputmethod/keyboard/decoder/base/personal-file.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/lm/triemap/big-endian.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lexicon.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lm.h"
#include "inputmethod/keyboard/lm/triemap/store-kind.h"
#include "inputmethod/keyboard/lm/triemap/trie-map-stores.h"

namespace keyboard::decoder::lm {
namespace {

using namespace keyboard::lm::triemap;
using metrics::MetricsManager;

// The file of a model. Numbers are big-endian.
//
//   uint32  magic number
//   uint32  version code, the kind of the stores
//
// and for the mutable kind
//
//   8 zeros
//   record of the words, record of the n-grams (see store-record.h)
//
// or for the trie-map kind
//
//   trie map of the words, trie map of the n-grams
//   uint32, uint32  their checksums; older files lack both
constexpr uint32_t kMagicNumber = 0x9bc13afe;
// One byte more than the header, so a file that ends right after its version code is refused.
constexpr size_t kMinFileSize = 9;
constexpr size_t kHeaderSize = 8;
constexpr size_t kMutablePadding = 8;
constexpr size_t kChecksumsSize = 8;
constexpr uint32_t kMutable = LanguageModelDescriptor::VERSION_MUTABLE_TRIEMAP;
constexpr uint32_t kTrieMap = LanguageModelDescriptor::VERSION_TRIEMAP;

// Records the errors in the order given. The result is always false, so that a reader can report
// and give up in one return statement.
bool Fail(std::initializer_list<StoreError> errors) {
  for (const StoreError error : errors) RecordStoreError(error);
  return false;
}

struct FilePart {
  const char* step;                  // for the log: what is done with it
  std::optional<std::string> bytes;  // nothing when it is too large for its kind of file
};

// The parts come in the order in which the readers take them from the file. A store that is too
// large yields a part without bytes, which makes both WriteParts and Joined give up, so that no
// shortened file comes about.
std::vector<FilePart> Serialize(uint32_t version_code, const MutableLexicon& lexicon,
                                const MutableLm& lm) {
  std::string header;
  AppendBigEndian(kMagicNumber, &header);
  AppendBigEndian(version_code, &header);
  if (version_code == kMutable) {
    return {{"write header", header},
            {"write padding", std::string(kMutablePadding, '\0')},
            {"save lexicon", lexicon.Serialize()},
            {"save LM", lm.Serialize()}};
  }
  const std::optional<std::string> terms = WriteTrieMapLexicon(lexicon);
  const std::optional<std::string> ngrams = WriteTrieMapLm(lm);
  std::string checksums;
  for (const auto& map : {terms, ngrams}) {
    // A map that is too large adds no checksum. The checksums are then incomplete, but they are
    // never written, because WriteParts stops at the part of that map.
    if (map.has_value())
      AppendBigEndian(TrieMapChecksum(*map, ChecksumForm::kScrambled), &checksums);
  }
  return {{"write header", header},
          {"save lexicon", terms},
          {"save LM", ngrams},
          {"write checksum", checksums}};
}

// Nothing when a part is too large.
std::optional<std::string> Joined(const std::vector<FilePart>& parts) {
  std::string bytes;
  for (const FilePart& part : parts) {
    if (!part.bytes.has_value()) return std::nullopt;
    bytes += *part.bytes;
  }
  return bytes;
}

// Stops at the first part that is lacking or can't be written. After false the caller must not
// finish the file, or an incomplete one would take the place of the old.
bool WriteParts(const std::vector<FilePart>& parts, FileReplacement* file) {
  if (file->failure() == FileStep::kOpen) {
    LOG(ERROR) << "Cannot open fd for " << file->temporary_path();
    return false;
  }
  for (const FilePart& part : parts) {
    if (part.bytes.has_value() && file->Write(*part.bytes)) continue;
    LOG(ERROR) << "Cannot " << part.step << " to " << file->temporary_path();
    return false;
  }
  return true;
}

}  // namespace

// Any version code but the mutable one gives stores of the trie-map kind. Only those take their
// limit on words from the options.
std::unique_ptr<DynamicLm::Stores> DynamicLm::MakeStores(uint32_t version_code) const {
  auto stores = std::make_unique<Stores>();
  if (version_code == kMutable) {
    stores->version_code = kMutable;
    stores->lexicon = std::make_unique<Lexicon>(Lexicon::Limits());
    stores->lm = std::make_unique<Lm>(StoreKind::kMutable);
  } else {
    stores->version_code = kTrieMap;
    stores->lexicon = std::make_unique<Lexicon>(TrieMapLexiconLimits(options_.max_terms));
    stores->lm = std::make_unique<Lm>(StoreKind::kTrieMap);
  }
  return stores;
}

// Returns stores that are read and checked completely, or null. The model itself is not touched,
// so what it holds survives a bad file.
std::unique_ptr<DynamicLm::Stores> DynamicLm::Parse(std::string bytes) const {
  MetricsManager* const manager = MetricsManager::GetInstance();
  const std::string& path = descriptor_.file_path();
  if (bytes.size() < kMinFileSize) {
    LOG(ERROR) << "Cannot read DynamicLm, buffer too small.";
    manager->IncrementCounter(metrics::DYNAMIC_LM_USER_HISTORY_LOAD_FAIL_COUNT_BUFFER_SMALL);
    return nullptr;
  }
  auto stores = std::make_unique<Stores>();
  // Moved before anything is read, so that views into the bytes point to the string that stays
  // with the stores and not to the argument.
  stores->bytes = std::move(bytes);
  std::string_view header = stores->bytes;
  uint32_t magic_number = 0;
  // Each read takes its four bytes off the front of `header`. The size check above makes sure that
  // there are enough for both numbers.
  ReadBigEndian(&header, &magic_number);
  if (magic_number != kMagicNumber) {
    LOG(ERROR) << "Cannot load dynamic lm from " << path
               << ", invalid magic number: " << static_cast<int32_t>(magic_number);
    manager->IncrementCounter(metrics::DYNAMIC_LM_USER_HISTORY_LOAD_FAIL_COUNT_BAD_MAGIC_NUMBER);
    return nullptr;
  }
  ReadBigEndian(&header, &stores->version_code);
  if (stores->version_code == kMutable) {
    return ReadMutableStores(stores.get()) ? std::move(stores) : nullptr;
  }
  if (stores->version_code == kTrieMap) {
    return ReadTrieMapStores(stores.get()) ? std::move(stores) : nullptr;
  }
  LOG(ERROR) << "Cannot load dynamic lm from " << path
             << ", unsupported version code: " << static_cast<int32_t>(stores->version_code);
  return nullptr;
}

bool DynamicLm::ReadMutableStores(Stores* stores) const {
  std::string_view rest = stores->bytes;
  // Only 9 bytes are certain at this point, but header and padding take 16. Removing more than
  // there is would be undefined for a string_view, so a file of 12 bytes leaves an empty rest.
  rest.remove_prefix(std::min(rest.size(), kHeaderSize + kMutablePadding));
  stores->lexicon = Lexicon::Read(&rest);
  if (stores->lexicon == nullptr) return Fail({StoreError::kMutableLexicon});
  stores->lm = Lm::Read(&rest);
  if (stores->lm == nullptr) return Fail({StoreError::kMutableNgrams});
  // The n-grams are checked against the highest id of the words, which is why the lexicon has to
  // be read first.
  return stores->lm->Init(stores->lexicon->MaxTermId()) ||
         Fail({StoreError::kMutableNgramsContent, StoreError::kMutableNgrams});
}

bool DynamicLm::ReadTrieMapStores(Stores* stores) const {
  std::string_view rest = stores->bytes;
  rest.remove_prefix(kHeaderSize);
  // Keeps the place where the words begin, while `rest` moves on with each read. The lengths of
  // the maps are worked out from such places further down.
  const std::string_view terms = rest;
  stores->lexicon = ReadTrieMapLexicon(TrieMapLexiconLimits(options_.max_terms), &rest);
  if (stores->lexicon == nullptr) return Fail({StoreError::kTrieMapLexicon});
  const std::string_view ngrams = rest;
  stores->lm = ReadTrieMapLm(&rest);
  if (stores->lm == nullptr) return Fail({StoreError::kTrieMapNgrams});
  if (!stores->lm->Init(stores->lexicon->MaxTermId())) {
    return Fail({StoreError::kTrieMapNgramsContent, StoreError::kTrieMapNgrams});
  }
  if (!rest.empty()) {
    // After both maps, either nothing or exactly two checksums may follow.
    if (rest.size() != kChecksumsSize) {
      LOG(ERROR) << "Invalid size.";
      return Fail({StoreError::kTrieMapFileSize});
    }
    uint32_t checksum = 0;
    // With maps of 60 and 40 bytes and 8 bytes of checksums, `terms` has 108 bytes and `ngrams`
    // 48. That gives 108 - 48 = 60 for the first map and 48 - 8 = 40 for the second.
    for (const std::string_view map : {terms.substr(0, terms.size() - ngrams.size()),
                                       ngrams.substr(0, ngrams.size() - kChecksumsSize)}) {
      ReadBigEndian(&rest, &checksum);
      // Either form is accepted, though Serialize writes only the scrambled one.
      if (checksum != TrieMapChecksum(map, ChecksumForm::kScrambled) &&
          checksum != TrieMapChecksum(map, ChecksumForm::kPlain)) {
        LOG(ERROR) << "Invalid checksum.";
        return Fail({StoreError::kTrieMapChecksum});
      }
    }
  }
  stores->bytes = std::string();  // nothing of it is used in place
  return true;
}

DynamicLm::LoadResult DynamicLm::Load() {
  if (is_saving_) return LoadResult::kUnreadable;  // older than what is about to take its place
  const std::string& path = descriptor_.file_path();
  std::string bytes;
  // Held until the function returns. Write takes a lock on the same path.
  const FileLock lock(path);
  const FileReading reading = ReadPersonalFile(path, &bytes);
  if (reading != FileReading::kDone) {
    MetricsManager::GetInstance()->IncrementCounter(
        metrics::DYNAMIC_LM_USER_HISTORY_LOAD_FAIL_COUNT_NOT_FOUND);
    // Missing and unreadable are kept apart because Open may start a new model for the first but
    // not for the second.
    return reading == FileReading::kMissing ? LoadResult::kMissing : LoadResult::kUnreadable;
  }
  auto stores = Parse(std::move(bytes));
  if (stores == nullptr) return LoadResult::kRefused;
  // Files of the mutable kind are written anew, for they may hold changes that are not worked in.
  modified_ = modified_ && stores->version_code == kMutable;
  // Has to come before the steps below, which work on the words and n-grams that were just read.
  Install(std::move(stores));
  NoteRemovedTerms();
  // Older versions removed words and left their n-grams, which the next new words would inherit.
  lm().RemoveTerms(lexicon().FreeIds());
  return LoadResult::kLoaded;
}

std::unique_ptr<DynamicLm> DynamicLm::Open(const LanguageModelDescriptor& descriptor,
                                           const Options& options, bool create_if_missing) {
  if (descriptor.file_path().empty()) {
    LOG(ERROR) << "A dynamic lm needs a file path.";
    return nullptr;
  }
  auto model = std::make_unique<DynamicLm>(descriptor, options);
  const LoadResult result = model->Load();
  // A file that is missing or has unusable content may give way to a new model. An unreadable one
  // may not, for its content could be good and would be lost with the next write.
  const bool may_create = result == LoadResult::kMissing || result == LoadResult::kRefused;
  const bool is_open = result == LoadResult::kLoaded || (create_if_missing && may_create);
  return is_open ? std::move(model) : nullptr;
}

// Builds new stores of the same kind and leaves those of the model as they are. Null when the
// model doesn't pass its checks or when a compacted store can't be made or initialized, so callers
// must test the result before they write.
std::unique_ptr<DynamicLm::Stores> DynamicLm::Compacted() const {
  if (IsCorrupted() || !lm().Validate(lexicon().MaxTermId())) {
    stores_->RecordError(StoreError::kMutableInvalid, StoreError::kTrieMapInvalid);
    return nullptr;
  }
  auto stores = std::make_unique<Stores>();
  stores->version_code = stores_->version_code;
  stores->lexicon = lexicon().Compacted();
  stores->lm = lm().Compacted();
  if (stores->lexicon == nullptr || stores->lm == nullptr) return nullptr;
  return stores->lm->Init(stores->lexicon->MaxTermId()) ? std::move(stores) : nullptr;
}

// Uses only its arguments and no model, so the function from BeginSave can call it without holding
// on to one. True only when every step up to the last sync has succeeded.
bool DynamicLm::Write(const std::string& path, const Stores& stores,
                      metrics::MetricId time_metric) {
  MetricsManager* const manager = MetricsManager::GetInstance();
  const Timer timer;
  const FileLock lock(path);
  FileReplacement file(path);
  const std::string& temporary = file.temporary_path();
  // Stands when WriteParts fails, since Finish is then skipped. A file that could not be opened is
  // therefore treated as a failed write, too.
  FileStep failure = FileStep::kWrite;
  const std::vector<FilePart> parts = Serialize(stores.version_code, *stores.lexicon, *stores.lm);
  if (WriteParts(parts, &file)) failure = file.Finish();
  // After a failure the whole content is handed over under its path. After a success it is
  // nothing, and also when a part was too large to be joined.
  SetUnwritten(path, failure == FileStep::kNone ? std::nullopt : Joined(parts));
  // Failures to sync or rename record an error of their own and return at once. Those to open,
  // write or close leave the switch and share the counter and the clean-up below.
  switch (failure) {
    case FileStep::kNone:
      manager->RecordLongHistogram(time_metric, timer.ElapsedMilliseconds());
      manager->IncrementCounter(metrics::DYNAMIC_LM_WRITE_FILE_COUNT);
      return true;
    case FileStep::kSync:
      LOG(ERROR) << "Failed to fsync " << temporary;
      stores.RecordError(StoreError::kMutableSync, StoreError::kTrieMapSync);
      return false;
    case FileStep::kRename:
      LOG(ERROR) << "Cannot rename " << temporary << " to " << path;
      stores.RecordError(StoreError::kMutableRename, StoreError::kTrieMapRename);
      return false;
    case FileStep::kSyncDirectory:
      LOG(ERROR) << "Failed to fsync parent directory of " << path;
      stores.RecordError(StoreError::kMutableSyncDirectory, StoreError::kTrieMapSyncDirectory);
      return false;
    case FileStep::kClose:
      LOG(ERROR) << "Failed to close file " << temporary;
      break;
    case FileStep::kOpen:
    case FileStep::kWrite:
      break;
  }
  LOG(ERROR) << "Cannot write DynamicLm to " << temporary;
  manager->IncrementCounter(metrics::DYNAMIC_LM_WRITE_FILE_FAIL_COUNT);
  // A folder of that name, or a file that can't be written, would be in the way next time, too. Any
  // other file is ours and goes with `file`, or another process is writing it.
  const bool is_in_the_way = IsDirectory(temporary) || access(temporary.c_str(), W_OK) != 0;
  // A temporary file that doesn't exist fails the access check as well and so gets here. Its
  // removal ends in ENOENT, which is not an error.
  if (is_in_the_way && std::remove(temporary.c_str()) != 0 && errno != ENOENT) {
    LOG(ERROR) << "Cannot remove temp file " << temporary;
    stores.RecordError(StoreError::kMutableRemoveTemporary, StoreError::kTrieMapRemoveTemporary);
  }
  return false;
}

// Does nothing for an unchanged model. When compacting or writing fails, `modified_` stays set and
// the next call tries again.
bool DynamicLm::Flush() {
  if (!modified_) return true;
  auto compacted = Compacted();
  if (compacted == nullptr ||
      !Write(descriptor_.file_path(), *compacted, metrics::DYNAMIC_LM_WRITE_FILE_TIME)) {
    return false;
  }
  Install(std::move(compacted));  // the ids stay
  modified_ = false;
  return true;
}

// Takes a compacted copy now and returns the function that writes it, so later changes to the
// model don't get into this file. A std::function must be copyable, hence the shared pointer.
// After a function was returned, EndSave has to follow, or Load would go on reporting the file as
// unreadable. After null it must not, as no save has begun.
std::function<bool()> DynamicLm::BeginSave(uint32_t version_code) {
  const std::shared_ptr<Stores> stores = Compacted();
  if (stores == nullptr) return nullptr;
  is_saving_ = true;
  const std::string path = descriptor_.file_path();
  // Only this direction is converted. The n-grams are rebuilt in the copy, and the model in memory
  // keeps its kind.
  if (version_code == kMutable && stores->version_code == kTrieMap) {
    if (auto converted = Lm::Build(stores->lm->GetAllNgrams(), StoreKind::kMutable)) {
      stores->version_code = kMutable;
      stores->lm = std::move(converted);
      return [path, stores] {
        if (!Write(path, *stores, metrics::DYNAMIC_LM_WRITE_FILE_TIME)) return false;
        // Recorded only once the converted file is in place.
        RecordStoreError(StoreError::kTrieMapConverted);
        return true;
      };
    }
    // The save goes on below and writes the copy in the kind it has.
    RecordStoreError(StoreError::kTrieMapNotConverted);
  }
  // Cleared before the write and not after it, so that a change made in the meantime can set it
  // again.
  modified_ = false;  // until the next change
  return [path, stores] { return Write(path, *stores, metrics::DYNAMIC_LM_COPY_FILE_TIME); };
}

// Only ever adds to `modified_`. If a change came during a write that succeeded, true |= false
// stays true and the change is still due; a failed write sets it in any case.
void DynamicLm::EndSave(bool is_written) {
  is_saving_ = false;
  modified_ |= !is_written;
}

// The three steps of a save in one call. Without a function there is nothing to end, since
// BeginSave sets `is_saving_` only after it has its copy.
bool DynamicLm::Save() {
  const std::function<bool()> write = BeginSave(descriptor_.version_code());
  if (write == nullptr) return false;
  const bool is_written = write();
  EndSave(is_written);
  return is_written;
}

void DynamicLm::Clear() {
  const std::string& path = descriptor_.file_path();
  Reset();
  // Writes the stores as Reset leaves them, without compacting. If that fails, the model counts as
  // modified and a later Flush tries again.
  modified_ = !Write(path, *stores_, metrics::DYNAMIC_LM_WRITE_FILE_TIME);
  // Better no file than one with what the user wanted gone.
  if (modified_) std::remove(path.c_str());
}

}  // namespace keyboard::decoder::lm
