/*
 * Keeps words and their 16-bit ids in two layers: a trie with a lookup table for each direction,
 * which stays as built, and two hash maps of later changes, which are asked first. Read maps the
 * base from a record and then loads the changes; Build makes a base from a list, and Compacted
 * sends the current words through Build to fold the changes in. Both ways end in FindFreeIds,
 * which works out max_term_id_ and the free ids. AddTerm and RemoveTerm leave the base alone, so
 * Serialize writes it as it is and the changes after it.
 */
#include "inputmethod/keyboard/lm/triemap/mutable-lexicon.h"

#include <algorithm>
#include <sstream>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "inputmethod/keyboard/lm/louds/record-io.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "inputmethod/keyboard/lm/triemap/store-record.h"
#include "inputmethod/keyboard/lm/triemap/triemap-lm.pb.h"
#include "util/utf8/utf8.h"

namespace keyboard::lm::triemap {
namespace {

constexpr size_t kMaxTermBytes = 400;
constexpr std::string_view kName = "lexicon";

bool IsTermId(int32_t id) { return id >= kNotReservedId && id <= MutableLexicon::kMaxTermId; }

// Maps a sized part of the payload, which must not be empty.
bool MapPart(std::string_view name, StoreError error, speech::MarisaMapper* payload,
             std::string_view* part) {
  // Has no value until ReadRecordNumber succeeds, so has_size is tested before size is used.
  uint64_t size;
  const bool has_size = ReadRecordNumber(payload, &size);
  if (has_size && size == 0) {
    LOG(ERROR) << "Cannot read " << name << ", size is zero.";
  } else if (!has_size || !MapRecordBlock(payload, size, part)) {
    LOG(ERROR) << "Cannot read " << name << ", buffer too small.";
  } else {
    return true;
  }
  RecordStoreError(error);
  return false;
}

bool ReadTable(speech::MarisaMapper* payload, speech::ByteWidthIntTable* table) {
  std::string_view image;
  if (!MapPart("lookup table", StoreError::kLexiconTable, payload, &image)) return false;
  speech::MarisaMapper mapper(image);
  if (table->Map(&mapper)) return true;
  LOG(ERROR) << "Cannot read lookup table, data damaged.";
  RecordStoreError(StoreError::kLexiconTable);
  return false;
}

void WritePart(std::string_view image, speech::MarisaWriter* payload) {
  WriteRecordNumber(payload, image.size());
  WriteRecordBlock(payload, image);
}

}  // namespace

MutableLexicon::MutableLexicon(const Limits& limits) : limits_(limits), max_term_id_(kNoneId) {}

bool MutableLexicon::ReadBase(speech::MarisaMapper* payload) {
  std::string_view image;
  if (!MapPart("lexicon trie", StoreError::kLexiconTrie, payload, &image)) return false;
  auto trie = speech::MarisaTrie::Map(image.data(), image.size());
  if (!trie.ok()) {
    LOG(ERROR) << "Cannot read lexicon trie, data damaged.";
    RecordStoreError(StoreError::kLexiconTrie);
    return false;
  }
  trie_ = std::move(trie).value();
  return ReadTable(payload, &term_to_key_) && ReadTable(payload, &key_to_term_);
}

bool MutableLexicon::ReadOverlay(speech::MarisaMapper* payload) {
  MutableLexiconMetadata changes;
  if (!ReadChanges(kName, StoreError::kLexiconChanges, payload, &changes)) return false;
  // Ids are checked before they go into the maps, whose 16 bits would turn 65546 into 10.
  const auto is_term = [](const Term& term) { return IsTermId(term.id()); };
  if (!std::all_of(changes.terms().begin(), changes.terms().end(), is_term) ||
      !std::all_of(changes.free_ids().begin(), changes.free_ids().end(), IsTermId)) {
    LOG(ERROR) << "Error parsing lexicon proto.";
    RecordStoreError(StoreError::kLexiconChanges);
    return false;
  }
  for (const Term& term : changes.terms()) {
    added_terms_.try_emplace(term.text(), term.id());
    added_ids_.try_emplace(term.id(), term.text());
  }
  // try_emplace keeps what is there: a word listed both as a term and as removed stays a term, and
  // an id listed both as used and as free stays used.
  for (const std::string& term : changes.removed_terms()) added_terms_.try_emplace(term, kNoneId);
  for (const int32_t id : changes.free_ids()) added_ids_.try_emplace(id, "");
  return true;
}

std::unique_ptr<MutableLexicon> MutableLexicon::Read(std::string_view* bytes) {
  // Works on a copy, so that `bytes` moves past the record only on success.
  std::string_view rest = *bytes, image;
  if (!ReadRecord(kName, StoreError::kLexiconRecord, &rest, &image)) return nullptr;
  speech::MarisaMapper payload(image);
  auto lexicon = std::make_unique<MutableLexicon>(Limits());
  if (!lexicon->ReadBase(&payload) || !lexicon->ReadOverlay(&payload) ||
      !IsRead(kName, StoreError::kLexiconRecord, payload)) {
    return nullptr;
  }
  lexicon->FindFreeIds();
  *bytes = rest;
  return lexicon;
}

std::unique_ptr<MutableLexicon> MutableLexicon::Build(
    const std::vector<std::pair<int32_t, std::string>>& terms, const Limits& limits) {
  const auto keyset = speech::MarisaTrie::NewKeyset();
  std::vector<int32_t> ids;  // in the order of the key set
  for (const auto& [id, term] : terms) {
    // A skipped term goes neither into the key set nor into `ids`, so entry i of both is the same
    // term.
    if (!IsTermId(id)) continue;
    speech::MarisaTrie::AddKey(keyset.get(), term, /*weight=*/1);
    ids.push_back(id);
  }
  auto trie = speech::MarisaTrie::Build(keyset.get(), /*config=*/0);
  if (!trie.ok()) {
    LOG(ERROR) << "Error building marisa trie for MutableLexicon";
    RecordStoreError(StoreError::kLexiconKey);
    return nullptr;
  }
  auto lexicon = std::make_unique<MutableLexicon>(limits);
  lexicon->trie_ = std::move(trie).value();
  // `keys` starts with -1 for the reserved ids and grows to the highest id in use. With the term
  // ids 200 and 202 it ends at 203 entries; entry 201 stays -1, and FindFreeIds makes 201 a free
  // id.
  std::vector<int32_t> terms_of_keys(lexicon->trie_.num_keys(), -1), keys(kNotReservedId, -1);
  for (size_t i = 0; i < ids.size(); ++i) {
    const int32_t key = speech::MarisaTrie::KeysetKeyId(*keyset, i);
    if (keys.size() <= static_cast<size_t>(ids[i])) keys.resize(ids[i] + 1, -1);
    keys[ids[i]] = key;
    terms_of_keys[key] = ids[i];
  }
  for (const int32_t key : keys) lexicon->term_to_key_.Push(key);
  for (const int32_t id : terms_of_keys) lexicon->key_to_term_.Push(id);
  lexicon->FindFreeIds();
  return lexicon;
}

// Ids stay the same, so the n-grams need no change. The new lexicon starts without changes:
// NumAddedTerms() and NumRemovedTerms() are 0.
std::unique_ptr<MutableLexicon> MutableLexicon::Compacted() const {
  return Build(GetTerms(), limits_);
}

std::string MutableLexicon::Serialize() const {
  std::ostringstream stream, trie;
  trie_.Write(trie);
  speech::MarisaWriter payload(&stream);
  WritePart(trie.str(), &payload);
  WritePart(speech::ImageOf(term_to_key_), &payload);
  WritePart(speech::ImageOf(key_to_term_), &payload);

  MutableLexiconMetadata changes;
  // Empty text marks a base id that was freed. Freed ids without an entry need not be written:
  // after reading, FindFreeIds finds them as gaps below the highest id.
  for (const auto& [id, text] : added_ids_) {
    if (text.empty()) {
      changes.add_free_ids(id);
    } else {
      Term* const term = changes.add_terms();
      term->set_id(id);
      term->set_text(text);
    }
  }
  for (const auto& [text, id] : added_terms_) {
    if (id == kNoneId) changes.add_removed_terms(text);
  }
  WriteChanges(changes, &payload);
  return FrameRecord(stream.str());
}

// Goes from word to key in the trie, then from key to id in the table. A key beyond the table
// means that the two do not fit together.
int32_t MutableLexicon::FindBaseTerm(std::string_view term) const {
  const int32_t key = trie_.Lookup(term);
  if (key < 0) return kUnknownId;
  if (static_cast<size_t>(key) >= key_to_term_.Size()) {
    RecordStoreError(StoreError::kLexiconKey);
    return kUnknownId;
  }
  const int32_t id = key_to_term_.Get(key);
  return IsTermId(id) ? id : kUnknownId;
}

// A kNoneId mark has to end the search, or the trie would bring a removed word back.
int32_t MutableLexicon::FindTerm(std::string_view term) const {
  const auto added = added_terms_.find(term);
  if (added == added_terms_.end()) return FindBaseTerm(term);
  if (added->second == kNoneId) return kUnknownId;
  return added->second;
}

int32_t MutableLexicon::GetTermId(std::string_view term) const {
  const int32_t reserved = GetReservedTermId(term);
  return reserved < kNotReservedId ? reserved : FindTerm(term);
}

int32_t MutableLexicon::AddTerm(std::string_view term) {
  const int32_t reserved = GetReservedTermId(term);
  if (reserved < kNotReservedId) return reserved;
  // Empty text cannot be a term, for in added_ids_ it says that the id is free. This limit is in
  // bytes: 201 letters of 2 bytes make 402 and are refused, whatever max_characters allows.
  if (term.empty() || term.size() > kMaxTermBytes || !IsStructurallyValidUtf8(term)) {
    RecordStoreError(StoreError::kLexiconTerm);
    return kUnknownId;
  }
  if (Utf8CodepointCount(term) > limits_.max_characters) {
    RecordStoreError(StoreError::kTrieMapTermTooLong);
    return kUnknownId;
  }
  int32_t id = FindTerm(term);
  if (id != kUnknownId) return id;
  if (!free_ids_.empty()) {
    id = free_ids_.back();
    free_ids_.pop_back();
  } else if (max_term_id_ < limits_.max_term_id) {
    id = ++max_term_id_;
  } else {
    return kUnknownId;
  }
  // Both maps have to change together, and assigning replaces old marks. Say the base has "cat" as
  // 200: removing it sets "cat" to kNoneId and 200 to "". Adding "dog" then takes 200, the last
  // free id, and sets "dog" to 200 and 200 to "dog", while "cat" stays hidden.
  added_terms_[std::string(term)] = id;
  added_ids_[id] = std::string(term);
  return id;
}

int32_t MutableLexicon::RemoveTerm(std::string_view term) {
  const int32_t id = FindTerm(term);
  if (id == kUnknownId) return kUnknownId;
  // Only what the base has needs a mark: of other words no trace is left.
  if (trie_.Lookup(term) >= 0) {
    added_terms_[std::string(term)] = kNoneId;
  } else {
    added_terms_.erase(added_terms_.find(term));
  }
  // Asked of the id, not of the word, as the two can differ: if "dog" was added on base id 200,
  // its word entry goes, but 200 must keep an empty text, or GetTerm would find the old base word
  // again.
  if (BaseKey(id) >= 0) {
    added_ids_[id].clear();
  } else {
    added_ids_.erase(id);
  }
  free_ids_.push_back(id);
  return id;
}

int32_t MutableLexicon::BaseKey(int32_t id) const {
  return static_cast<size_t>(id) < term_to_key_.Size() ? term_to_key_.Get(id) : -1;
}

bool MutableLexicon::IsUsed(int32_t id) const {
  const auto added = added_ids_.find(id);
  return added != added_ids_.end() ? !added->second.empty() : BaseKey(id) >= 0;
}

std::string MutableLexicon::GetTerm(int32_t id) const {
  if (id >= 0 && id < kNotReservedId) return std::string(GetReservedTermText(id));
  // The range check comes first, for the map would cut a larger id down to 16 bits and find
  // another word. IsUsed then makes sure that there is a text or a key to restore.
  if (IsTermId(id) && IsUsed(id)) {
    const auto added = added_ids_.find(id);
    std::string term = added != added_ids_.end() ? added->second : trie_.Restore(BaseKey(id));
    if (!term.empty()) return term;
  }
  return std::string(GetReservedTermText(kUnknownId));
}

int32_t MutableLexicon::NumTerms() const {
  // Relies on kNoneId being directly below kNotReservedId: with 5 ids given out and 2 of them
  // free, 3 terms are left.
  return max_term_id_ - kNoneId - static_cast<int32_t>(free_ids_.size());
}

void MutableLexicon::ForEachTerm(
    absl::FunctionRef<void(int32_t id, std::string_view term)> visit) const {
  for (int32_t id = kNotReservedId; id <= max_term_id_; ++id) {
    // Goes upwards by id. The text lives only during the call, so a visitor that keeps it must
    // copy it, as GetTerms does.
    if (IsUsed(id)) visit(id, GetTerm(id));
  }
}

std::vector<std::pair<int32_t, std::string>> MutableLexicon::GetTerms() const {
  std::vector<std::pair<int32_t, std::string>> terms;
  ForEachTerm([&terms](int32_t id, std::string_view term) { terms.emplace_back(id, term); });
  return terms;
}

// Appends to free_ids_, so it must run once, while that is still empty. A table of 203 entries
// makes 202 the highest id unless a change has a higher one. Ids are pushed upwards and AddTerm
// takes from the back, so the highest free one is used first.
void MutableLexicon::FindFreeIds() {
  max_term_id_ = std::max<int32_t>(kNoneId, static_cast<int32_t>(term_to_key_.Size()) - 1);
  for (const auto& [id, text] : added_ids_) max_term_id_ = std::max<int32_t>(max_term_id_, id);
  for (int32_t id = kNotReservedId; id <= max_term_id_; ++id) {
    if (!IsUsed(id)) free_ids_.push_back(id);
  }
}

// A base word that was removed and added again counts as added, and no longer as removed.
int32_t MutableLexicon::NumAddedTerms() const {
  return std::count_if(added_terms_.begin(), added_terms_.end(),
                       [](const auto& entry) { return entry.second != kNoneId; });
}

int32_t MutableLexicon::NumRemovedTerms() const {
  return std::count_if(added_terms_.begin(), added_terms_.end(), [this](const auto& entry) {
    return entry.second == kNoneId && trie_.Lookup(entry.first) >= 0;
  });
}

}  // namespace keyboard::lm::triemap
