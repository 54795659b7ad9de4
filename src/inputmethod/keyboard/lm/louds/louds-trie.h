#ifndef INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_TRIE_H_
#define INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_TRIE_H_

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <type_traits>
#include <utility>
#include <vector>

#include "base/logging.h"
#include "speech/portable/marisa/marisa_bit_vector.h"
#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_vector.h"

namespace keyboard::lm::louds {

// A trie over labels of type K in level order, used in place in its image or built in memory.
//
// Nodes are numbered breadth first, children by label as an unsigned number; the root is 0. The
// shape is "10", then for each node a 1 for each child and a 0: the i-th 1 stands for node i, and
// the children of node i lie between the i-th 0 and the next (all counted from 0). Keys end at
// terminal nodes, which are marked, or else are all nodes but the root. An empty V takes no space.
//
//   bit vector  shape
//   vector      labels, the root's is 0
//   bit vector  terminals; empty when they are not marked
//   vector      values of the terminals
//   byte        whether terminals are marked, and 7 zeros
template <typename K, typename V>
class LoudsTrieBase {
 public:
  class ChildIterator {
   public:
    bool Done() const {
      return !trie_->louds_[position_] || child_ >= static_cast<int32_t>(trie_->labels_.size());
    }
    // The label and the id of the child.
    std::pair<K, int32_t> Value() const {
      if (Done()) {
        LOG(ERROR) << "Calling Value() after Done()";
        return {K(), -1};
      }
      return {trie_->labels_[child_], child_};
    }
    void Next() {
      if (Done()) {
        LOG(ERROR) << "Calling Next() after Done()";
        return;
      }
      ++position_;
      ++child_;
    }

   private:
    friend class LoudsTrieBase;
    ChildIterator(const LoudsTrieBase* trie, int32_t node)
        : trie_(trie),
          position_(trie->louds_.Select0(node) + 1),
          child_(trie->louds_.Rank1(position_)) {}

    const LoudsTrieBase* trie_;
    size_t position_;
    int32_t child_;
  };

  // Nothing for an invalid node. The trie must outlive the iterator.
  std::optional<ChildIterator> GetChildIterator(int32_t node) const {
    if (!IsNode(node)) {
      LOG(ERROR) << "Calling GetChildIterator with invalid id";
      return std::nullopt;
    }
    return ChildIterator(this, node);
  }

  // -1 when there is none.
  int32_t FindChild(int32_t node, K label) const {
    if (!IsNode(node)) return -1;
    const size_t first = louds_.Select0(node) + 1;
    size_t begin = louds_.Rank1(first);
    size_t end = begin + louds_.Select0(node + 1) - first;
    const size_t last = end;
    while (begin < end) {
      const size_t middle = begin + (end - begin) / 2;
      if (Unsigned(labels_[middle]) < Unsigned(label)) {
        begin = middle + 1;
      } else {
        end = middle;
      }
    }
    return begin < last && labels_[begin] == label ? begin : -1;
  }

  // The node at the end of a sequence of labels; -1 when there is none.
  template <typename Key>
  int32_t FindNode(const Key& key) const {
    int32_t node = 0;
    for (const K label : key) {
      node = FindChild(node, label);
      if (node < 0) return -1;
    }
    return node;
  }

  bool HasChildren(int32_t node) const { return IsNode(node) && louds_[louds_.Select0(node) + 1]; }

  // The place of a terminal among the terminals; -1 for another node.
  int32_t TerminalIndex(int32_t node) const {
    if (!IsNode(node)) return -1;
    if (!has_explicit_terminals_) return node - 1;
    return terminals_[node] ? terminals_.Rank1(node) : -1;
  }

  V Value(int32_t terminal_index) const { return values_[terminal_index]; }

  size_t num_nodes() const { return labels_.size(); }

  // False when the image holds no such trie; else all lookups stay within it.
  bool Map(speech::MarisaMapper* mapper) {
    uint8_t has_explicit_terminals;
    if (!louds_.Map(mapper) || !labels_.Map(mapper) || !terminals_.Map(mapper) ||
        !values_.Map(mapper) || !mapper->Read(&has_explicit_terminals) || !mapper->Skip(7)) {
      return false;
    }
    has_explicit_terminals_ = has_explicit_terminals != 0;
    return IsSound();
  }

  void Write(speech::MarisaWriter* writer) const {
    louds_.Write(writer);
    labels_.Write(writer);
    terminals_.Write(writer);
    values_.Write(writer);
    writer->WriteValue<uint8_t>(has_explicit_terminals_);
    writer->Pad(7);
  }

 protected:
  explicit LoudsTrieBase(bool has_explicit_terminals)
      : has_explicit_terminals_(has_explicit_terminals) {}

  static auto Unsigned(K label) { return static_cast<std::make_unsigned_t<K>>(label); }

  void AddRoot() {
    louds_ = {};
    louds_.push_back(true);
    louds_.push_back(false);
    terminals_ = {};
    if (has_explicit_terminals_) terminals_.push_back(false);
    labels_ = {};
    labels_.push_back(0);
    values_ = {};
  }
  void AddChild(K label) {
    louds_.push_back(true);
    labels_.push_back(label);
  }
  void EndChildren() { louds_.push_back(false); }
  void BuildIndexes() {
    louds_.Build(true, true);
    if (has_explicit_terminals_) terminals_.Build(true, true);
  }

  bool has_explicit_terminals_;
  speech::MarisaBitVector louds_;
  speech::MarisaBitVector terminals_;
  speech::MarisaVector<K> labels_;
  speech::MarisaVector<V> values_;

 private:
  bool IsNode(int32_t node) const {
    return node >= 0 && static_cast<size_t>(node) < labels_.size();
  }

  bool IsSound() const {
    const size_t nodes = labels_.size();
    if (nodes == 0 || louds_.num_1s() != nodes || louds_.size() != 2 * nodes + 1 || !louds_[0] ||
        louds_[1]) {
      return false;
    }
    if (!speech::ParentsComeFirst(louds_)) return false;
    if (has_explicit_terminals_ && terminals_.size() != nodes) return false;
    const size_t num_terminals = has_explicit_terminals_ ? terminals_.num_1s() : nodes - 1;
    return std::is_empty_v<V> || values_.size() == num_terminals;
  }
};

// A trie that maps sequences of labels to values.
template <typename K, typename V>
class LoudsTrie : public LoudsTrieBase<K, V> {
 public:
  // Without marked terminals, every prefix of a key must be a key.
  explicit LoudsTrie(bool has_explicit_terminals = true)
      : LoudsTrieBase<K, V>(has_explicit_terminals) {}

  // From an ordered map whose keys are sequences of labels, compared as unsigned numbers:
  // std::string will do. The empty key is left out.
  template <typename Map>
  void Build(const Map& map);
};

template <typename K, typename V>
template <typename Map>
void LoudsTrie<K, V>::Build(const Map& map) {
  using Entry = const typename Map::value_type*;
  std::vector<Entry> entries;
  for (const auto& entry : map) entries.push_back(&entry);

  this->AddRoot();
  if (entries.empty()) this->EndChildren();
  for (size_t depth = 0; !entries.empty(); ++depth) {
    const auto shares_prefix = [](Entry a, Entry b, size_t length) {
      return a->first.size() >= length && b->first.size() >= length &&
             std::equal(a->first.begin(), a->first.begin() + length, b->first.begin());
    };
    Entry previous = entries[0];
    for (const Entry entry : entries) {
      if (!shares_prefix(previous, entry, depth)) this->EndChildren();
      const auto& key = entry->first;
      if (key.size() > depth && (entry == previous || !shares_prefix(previous, entry, depth + 1))) {
        this->AddChild(key[depth]);
        const bool is_terminal = key.size() == depth + 1;
        if (this->has_explicit_terminals_) this->terminals_.push_back(is_terminal);
        if constexpr (!std::is_empty_v<V>) {
          if (is_terminal) this->values_.push_back(entry->second);
        }
      }
      previous = entry;
    }
    this->EndChildren();
    entries.erase(std::remove_if(entries.begin(), entries.end(),
                                 [&](Entry entry) { return entry->first.size() <= depth; }),
                  entries.end());
  }
  this->BuildIndexes();
}

struct NoValue {};

// A trie in which every node but the root ends a key.
template <typename K>
class LoudsKeySet : public LoudsTrieBase<K, NoValue> {
 public:
  LoudsKeySet() : LoudsTrieBase<K, NoValue>(/*has_explicit_terminals=*/false) {}

  // The keys are sorted by length, then by their labels; key i becomes node i + 1. False after an
  // ERROR line when a prefix of a key is missing.
  bool Build(const std::vector<std::vector<K>>& keys);
};

template <typename K>
bool LoudsKeySet<K>::Build(const std::vector<std::vector<K>>& keys) {
  CHECK(!this->has_explicit_terminals_)
      << "LoudsKeySet does not support has_explicit_terminals_ == true";
  this->AddRoot();
  const std::vector<K> root;
  const std::vector<K>* parent = &root;
  size_t num_ended = 0;  // nodes whose children are complete
  for (size_t i = 0; i < keys.size(); ++i) {
    while (keys[i].size() != parent->size() + 1 ||
           !std::equal(parent->begin(), parent->end(), keys[i].begin())) {
      if (num_ended > i) {
        LOG(ERROR) << "LoudsKeySet build error: the keyset must contains all internal nodes of the "
                      "trie.";
        return false;
      }
      this->EndChildren();
      parent = &keys[num_ended++];
    }
    this->AddChild(keys[i].back());
  }
  for (; num_ended <= keys.size(); ++num_ended) this->EndChildren();
  this->BuildIndexes();
  return true;
}

}  // namespace keyboard::lm::louds

#endif  // INPUTMETHOD_KEYBOARD_LM_LOUDS_LOUDS_TRIE_H_
