#ifndef INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_NGRAM_TRIE_H_
#define INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_NGRAM_TRIE_H_

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/lm/louds/louds-trie.h"
#include "speech/portable/marisa/marisa_io.h"
#include "util/coding/shrunk_array.h"

namespace keyboard::lm::triemap {

// How often an n-gram was seen, and when last, in a unit that is its owner's.
struct NgramValue {
  uint32_t count = 0;
  uint32_t time = 0;
};

struct NgramEntry {
  std::vector<uint16_t> term_ids;
  NgramValue value;
};

// Integers, packed after the smallest was taken off each: built in memory, or used in place in a
// record.
class PackedCountArray {
 public:
  PackedCountArray() = default;
  explicit PackedCountArray(const std::vector<uint32_t>& values);
  PackedCountArray(const PackedCountArray&) = delete;
  PackedCountArray& operator=(const PackedCountArray&) = delete;

  uint32_t Get(size_t i) const;
  size_t size() const { return source_size_; }

  // False after an ERROR line.
  bool Read(speech::MarisaMapper* record);
  void Write(speech::MarisaWriter* record) const;

 private:
  uint64_t source_size_ = 0;
  uint32_t base_ = 0;
  ShrunkArray::Header header_{};
  std::vector<uint64_t> words_;  // empty when mapped
  std::string_view bytes_;
  ShrunkArray::Reader reader_;
};

// An immutable trie of n-grams of term ids, each with a count and a time. Threads may share it.
//
//   number  size of the key set
//   block   key set
//   counts, then times, each:
//     numbers  number of values, smallest value, two words of header, size of the packed values
//     block    packed values
class LoudsNgramTrie {
 public:
  using Keys = louds::LoudsKeySet<uint16_t>;

  // Every prefix of an entry must be an entry. Null after an ERROR line.
  static std::unique_ptr<LoudsNgramTrie> Build(const std::vector<NgramEntry>& entries);

  // Uses the trie in place in its record, which must outlive it. Null after an ERROR line.
  static std::unique_ptr<LoudsNgramTrie> Read(speech::MarisaMapper* record);
  void Write(speech::MarisaWriter* record) const;

  // Nodes are numbered from the root, 0; -1 is none.
  int32_t FindNode(const std::vector<uint16_t>& term_ids) const { return keys_.FindNode(term_ids); }
  int32_t FindChild(int32_t node, uint16_t term_id) const { return keys_.FindChild(node, term_id); }
  bool HasChildren(int32_t node) const { return keys_.HasChildren(node); }
  std::optional<Keys::ChildIterator> GetChildIterator(int32_t node) const {
    return keys_.GetChildIterator(node);
  }

  // Zeros, after an ERROR line, for a node that is no n-gram.
  NgramValue GetValue(int32_t node) const;

 private:
  LoudsNgramTrie() = default;
  LoudsNgramTrie(const std::vector<uint32_t>& counts, const std::vector<uint32_t>& times)
      : counts_(counts), times_(times) {}

  Keys keys_;
  PackedCountArray counts_;
  PackedCountArray times_;
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_NGRAM_TRIE_H_
