/*
 * Builds, stores and looks up a trie of n-grams whose counts and times lie in two packed arrays
 * beside the key set. Build sorts the entries into the order of the nodes, so that one index leads
 * to a key, its count and its time. Write puts out the key set, the counts and the times, and Read
 * takes them in the same order and refuses arrays whose lengths don't fit the key set.
 */
#include "inputmethod/keyboard/lm/louds/louds-ngram-trie.h"

#include <algorithm>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/louds/record-io.h"

namespace keyboard::lm::triemap {

PackedCountArray::PackedCountArray(const std::vector<uint32_t>& values)
    : source_size_(values.size()),
      base_(values.empty() ? 0 : *std::min_element(values.begin(), values.end())) {
  std::vector<uint32_t> above_base = values;
  // No value is below base_, so nothing wraps: 7, 9 and 12 are packed as 0, 2 and 5, and Get adds
  // the 7 again.
  for (uint32_t& value : above_base) value -= base_;
  ShrunkArray::Build(above_base.data(), above_base.size(), /*complexity=*/3, &header_, &words_);
  // From here on words_ must stay as it is, for bytes_ and the reader point into it. Write sees
  // only bytes_, so it treats built and mapped arrays alike.
  bytes_ = {reinterpret_cast<const char*>(words_.data()), 8 * words_.size()};
  reader_.Init(bytes_.data(), header_);
}

// Threads share the array, and the faster way to read it keeps a cache.
uint32_t PackedCountArray::Get(size_t i) const {
  CHECK(i < source_size_);
  return base_ + reader_.GetMonotone(i);
}

bool PackedCountArray::Read(speech::MarisaMapper* record) {
  uint64_t size, base, num_bytes;
  if (!ReadRecordNumber(record, &size) || !ReadRecordNumber(record, &base) ||
      !ReadRecordNumber(record, &header_[0]) || !ReadRecordNumber(record, &header_[1]) ||
      !ReadRecordNumber(record, &num_bytes)) {
    LOG(ERROR) << "Cannot read counts metadata, buffer too small.";
    return false;
  }
  if (!MapRecordBlock(record, num_bytes, &bytes_)) {
    LOG(ERROR) << "Cannot read shrunk counts, buffer too small.";
    return false;
  }
  // Has to come before the reader is used, since Get compares an index with source_size_ and
  // nothing else.
  if (!ShrunkArray::ImageFits(header_, bytes_.data(), num_bytes / 8, size)) {
    LOG(ERROR) << "Cannot read shrunk counts, data damaged.";
    return false;
  }
  source_size_ = size;
  base_ = base;
  reader_.Init(bytes_.data(), header_);
  return true;
}

void PackedCountArray::Write(speech::MarisaWriter* record) const {
  for (const uint64_t number :
       {source_size_, uint64_t{base_}, header_[0], header_[1], uint64_t{bytes_.size()}}) {
    WriteRecordNumber(record, number);
  }
  WriteRecordBlock(record, bytes_);
}

std::unique_ptr<LoudsNgramTrie> LoudsNgramTrie::Build(const std::vector<NgramEntry>& entries) {
  std::vector<const NgramEntry*> sorted;
  for (const NgramEntry& entry : entries) sorted.push_back(&entry);
  // Shorter n-grams first, then by term ids, as LoudsKeySet::Build demands: {5, 7}, {9}, {5}
  // become {5}, {9}, {5, 7}, which are nodes 1, 2 and 3.
  std::sort(sorted.begin(), sorted.end(), [](const NgramEntry* a, const NgramEntry* b) {
    const size_t a_size = a->term_ids.size(), b_size = b->term_ids.size();
    return a_size != b_size ? a_size < b_size : a->term_ids < b->term_ids;
  });
  std::vector<std::vector<uint16_t>> keys;
  std::vector<uint32_t> counts, times;  // in the order of the nodes
  for (const NgramEntry* entry : sorted) {
    keys.push_back(entry->term_ids);
    counts.push_back(entry->value.count);
    times.push_back(entry->value.time);
  }
  std::unique_ptr<LoudsNgramTrie> trie(new LoudsNgramTrie(counts, times));
  return trie->keys_.Build(keys) ? std::move(trie) : nullptr;
}

std::unique_ptr<LoudsNgramTrie> LoudsNgramTrie::Read(speech::MarisaMapper* record) {
  std::unique_ptr<LoudsNgramTrie> trie(new LoudsNgramTrie);
  uint64_t size = 0;
  std::string_view image;
  if (ReadRecordNumber(record, &size) && size == 0) {
    LOG(ERROR) << "Cannot read lm louds trie, size is zero.";
    return nullptr;
  }
  if (size == 0 || !MapRecordBlock(record, size, &image)) {
    LOG(ERROR) << "Cannot read lm louds trie, buffer too small.";
    return nullptr;
  }
  speech::MarisaMapper mapper(image);
  if (!trie->keys_.Map(&mapper)) {
    LOG(ERROR) << "Cannot read lm louds trie, data damaged.";
    return nullptr;
  }
  if (!trie->counts_.Read(record) || !trie->times_.Read(record)) return nullptr;
  // The root is a node but no n-gram. With a shorter array, GetValue could pass an index that
  // fails the CHECK in Get.
  const size_t num_ngrams = trie->keys_.num_nodes() - 1;
  if (trie->counts_.size() != num_ngrams || trie->times_.size() != num_ngrams) {
    LOG(ERROR) << "Cannot read lm louds trie, wrong number of counts.";
    return nullptr;
  }
  return trie;
}

void LoudsNgramTrie::Write(speech::MarisaWriter* record) const {
  const std::string image = speech::ImageOf(keys_);
  WriteRecordNumber(record, image.size());
  WriteRecordBlock(record, image);
  counts_.Write(record);
  times_.Write(record);
}

// The key set marks no terminals, so the index is the node less one: node 3 has its values at 2.
// The root and numbers outside the trie give -1.
NgramValue LoudsNgramTrie::GetValue(int32_t node) const {
  const int32_t i = keys_.TerminalIndex(node);
  if (i < 0) {
    LOG(ERROR) << "GetValue with node_id " << node;
    return {};
  }
  return {counts_.Get(i), times_.Get(i)};
}

}  // namespace keyboard::lm::triemap
