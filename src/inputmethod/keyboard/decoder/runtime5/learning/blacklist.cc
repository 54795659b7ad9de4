/*
 * Holds the terms of one file in two maps, one with times and one with weights, and stores them as
 * a protobuf message with a checksum. `Load` and `Save` take the lock on the path first and
 * `mutex_` only while they touch the maps; the methods for terms take `mutex_` alone. Reading
 * merges the file into what is in memory. When a file is there but can't be read,
 * `is_file_unread_` remembers it, and `Save` must read it before it may write. `TrimTo` keeps both
 * maps within the capacity.
 */
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist.h"

#include <algorithm>
#include <cstring>
#include <ctime>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/personal-file.h"
#include "inputmethod/keyboard/decoder/proto/blacklist.pb.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kMaxTermLength = 100;  // in bytes
// With a capacity of 10, a full greylist is cut to 9, and the new term makes it 10 again.
constexpr float kShareKeptOfFullGreylist = 0.9f;

// Removes the entries with the lowest values until `size` are left.
template <typename Value>
void TrimTo(size_t size, StringMap<Value>* map) {
  // Also keeps `entries.end() - size` below within the vector.
  if (map->size() <= size) return;
  std::vector<std::pair<Value, std::string>> entries;
  entries.reserve(map->size());
  // The value comes first, so pairs compare by value and then by term. Ties therefore don't depend
  // on the order of the map.
  for (const auto& [term, value] : *map) entries.emplace_back(value, term);
  const auto kept = entries.end() - size;
  // Puts the lowest entries in front of `kept` without sorting everything. With 4 entries and a
  // `size` of 3, `kept` is at index 1 and one entry goes.
  std::nth_element(entries.begin(), kept, entries.end());
  std::for_each(entries.begin(), kept, [map](const auto& entry) { map->erase(entry.second); });
}

// Lowest byte first on any machine, as the checksum ends up in a file: 258 gives 2, 1 and six zero
// bytes.
void AppendNumber(uint64_t number, std::string* bytes) {
  for (int shift = 0; shift < 64; shift += 8) *bytes += static_cast<char>(number >> shift);
}

void AppendFloat(float value, std::string* bytes) {
  uint32_t bits;
  // Copies the bits, so the checksum covers the exact weight and not a rounded text of it.
  std::memcpy(&bits, &value, sizeof(bits));
  for (int shift = 0; shift < 32; shift += 8) *bytes += static_cast<char>(bits >> shift);
}

// Over the number of records and what they hold, for each list; a greylist without records does not
// count.
uint32_t ChecksumOf(const BlacklistData& data) {
  // The layout of these bytes is part of the file format: if it changes, `ReadFile` refuses the
  // files already written.
  std::string bytes;
  AppendNumber(data.blacklist_size(), &bytes);
  for (const BlacklistRecord& record : data.blacklist()) {
    bytes += record.word();
    AppendNumber(record.time(), &bytes);
  }
  if (!data.greylist().empty()) AppendNumber(data.greylist_size(), &bytes);
  for (const GreylistRecord& record : data.greylist()) {
    bytes += record.word();
    AppendFloat(record.weight(), &bytes);
  }
  return PersonalFileChecksum(bytes);
}

}  // namespace

Blacklist::Blacklist(std::string path, size_t capacity)
    : Blacklist(std::move(path), capacity, [] { return int64_t{std::time(nullptr)}; }) {}

Blacklist::Blacklist(std::string path, size_t capacity, Clock clock)
    : path_(std::move(path)), capacity_(capacity), clock_(std::move(clock)) {}

// Files

bool Blacklist::Load() {
  const FileLock lock(path_);
  return ReadFile();
}

bool Blacklist::ReadFile() {
  std::string bytes;
  const FileReading reading = ReadPersonalFile(path_, &bytes);
  // A missing file doesn't count as unread, so `Save` may create it. Nor does one that was read
  // but turns out damaged below: the next `Save` replaces it.
  is_file_unread_ = reading != FileReading::kDone && reading != FileReading::kMissing;
  if (reading == FileReading::kMissing) {
    LOG(INFO) << "No blacklist file for a language. "
              << "(This is OK if the language is loaded for the first time.) ";
  }
  if (reading != FileReading::kDone) return false;
  BlacklistData data;
  if (!data.ParseFromString(bytes)) {
    LOG(ERROR) << "Failed to parse data from " << path_;
    return false;
  }
  const uint32_t checksum = ChecksumOf(data);
  // Checked before the maps are touched, so a damaged file adds nothing.
  if (checksum != data.checksum()) {
    LOG(ERROR) << "Invalid check sum " << path_ << " (" << data.checksum() << " != " << checksum
               << ")";
    return false;
  }
  // Taken only now, so that lookups don't wait for the disk.
  WriterMutexLock lock(&mutex_);
  for (const BlacklistRecord& record : data.blacklist()) {
    int64_t& time = terms_[record.word()];
    // A new entry starts at 0 and takes the record's time. For a term already in memory the later
    // time stays: 200 there and 100 in the file give 200.
    time = std::max(time, record.time());
  }
  // Weights replace those in memory and are not added, so reading a file twice doesn't double
  // them.
  for (const GreylistRecord& record : data.greylist()) greylist_[record.word()] = record.weight();
  // File and memory together can exceed the limit: 600 terms and 700 others are cut from 1300 to
  // 1000.
  TrimTo(capacity_, &terms_);
  TrimTo(capacity_, &greylist_);
  return true;
}

BlacklistData Blacklist::ToMessage() const {
  BlacklistData data;
  // One lock for both loops, so the two lists are from the same moment.
  ReaderMutexLock lock(&mutex_);
  for (const auto& [term, time] : terms_) {
    BlacklistRecord* const record = data.add_blacklist();
    record->set_word(term);
    record->set_time(time);
  }
  for (const auto& [term, weight] : greylist_) {
    GreylistRecord* const record = data.add_greylist();
    record->set_word(term);
    record->set_weight(weight);
  }
  // Comes last, since it covers the records and their number.
  data.set_checksum(ChecksumOf(data));
  return data;
}

bool Blacklist::Save() {
  // Held from the start, so that what is written last is the latest.
  const FileLock lock(path_);
  // Another try at a file that failed before. If it works, its terms join those in memory, and the
  // write below keeps both.
  if (is_file_unread_) ReadFile();
  if (is_file_unread_) return false;
  return WritePersonalFile(path_, ToMessage().SerializeAsString());
}

// Blacklist

bool Blacklist::AddTerm(std::string_view term) {
  if (term.size() > kMaxTermLength) return false;
  const int64_t now = clock_();
  WriterMutexLock lock(&mutex_);
  const auto [entry, is_new] = terms_.try_emplace(std::string(term), now);
  // For a known term this renews the time. The maximum matters when the clock was set back, or
  // when a thread with a later time got the lock first.
  entry->second = std::max(entry->second, now);
  if (is_new) TrimTo(capacity_, &terms_);
  return is_new;
}

bool Blacklist::RemoveTerm(std::string_view term) {
  WriterMutexLock lock(&mutex_);
  const auto found = terms_.find(term);
  if (found == terms_.end()) return false;
  terms_.erase(found);
  return true;
}

bool Blacklist::ContainsTerm(std::string_view term) {
  {
    // Most terms are not on the list, and every candidate is looked up.
    ReaderMutexLock lock(&mutex_);
    if (!terms_.contains(term)) return false;
  }
  const int64_t now = clock_();
  WriterMutexLock lock(&mutex_);
  // Looked up again, because another thread may have removed the term between the two locks.
  const auto found = terms_.find(term);
  if (found == terms_.end()) return false;
  found->second = now;
  return true;
}

std::set<std::string> Blacklist::GetTerms() const {
  ReaderMutexLock lock(&mutex_);
  std::set<std::string> terms;
  for (const auto& [term, time] : terms_) terms.insert(term);
  return terms;
}

// Greylist

bool Blacklist::AddGreylistTerm(std::string_view term, std::string_view language, float weight) {
  WriterMutexLock lock(&mutex_);
  const auto found = greylist_.find(term);
  if (found != greylist_.end()) {
    // A negative weight lowers the sum: 2 and then -2 give 0, and the term goes. It is logged
    // before that, as erasing makes `found` invalid.
    found->second += weight;
    VLOG(2) << "AddGreylistTerm: " << term << " " << language << " " << found->second;
    if (found->second <= 0) greylist_.erase(found);
    return false;
  }
  // Written this way round to refuse NaN too, which `weight <= 0` would let through.
  if (!(weight > 0)) return false;
  // Room for some more, so that not every new term goes through the whole list.
  if (greylist_.size() >= capacity_) TrimTo(capacity_ * kShareKeptOfFullGreylist, &greylist_);
  // Added after the trimming, or a new term with a low weight could be the first to go.
  greylist_.emplace(term, weight);
  VLOG(2) << "AddGreylistTerm: " << term << " " << language << " " << weight;
  return true;
}

bool Blacklist::RemoveGreylistTerm(std::string_view term) {
  WriterMutexLock lock(&mutex_);
  const auto found = greylist_.find(term);
  if (found == greylist_.end()) return false;
  greylist_.erase(found);
  return true;
}

float Blacklist::GetGreylistWeight(std::string_view term) const {
  ReaderMutexLock lock(&mutex_);
  const auto found = greylist_.find(term);
  return found == greylist_.end() ? 0 : found->second;
}

}  // namespace decoder
}  // namespace keyboard
