#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_NGRAM_TRIE_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_NGRAM_TRIE_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

#include "absl/container/btree_map.h"
#include "absl/container/flat_hash_map.h"
#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/lm/louds/louds-ngram-trie.h"
#include "speech/portable/marisa/marisa_io.h"

namespace keyboard::lm::triemap {

class MutableTrieNode;

// N-grams of term ids with their counts and times: a compact trie that never changes, maybe used in
// place in its file, and beside it what has changed since it was built.
//
// Each n-gram is a node, whose children continue it. Nodes of the compact trie have numbers. What
// was added below one of them hangs there as a tree of its own; a node that was removed takes all
// below it along.
class MutableNgramTrie {
  struct Added;

 public:
  // Names a node until it is removed.
  class Node {
   public:
    explicit operator bool() const { return base_ >= 0 || added_ != nullptr; }
    bool IsRoot() const { return base_ == 0; }

   private:
    friend class MutableNgramTrie;
    int32_t base_ = -1;
    Added* added_ = nullptr;
  };

  // Every prefix of an entry must be an entry. Nothing after an ERROR line.
  static std::optional<MutableNgramTrie> Build(const std::vector<NgramEntry>& entries);

  // The payload of a record: the compact trie, then MutableNgramTrieMetadata, the changes. Nothing
  // after an ERROR line. The bytes have to outlive the trie.
  static std::optional<MutableNgramTrie> Read(speech::MarisaMapper* payload);
  void Write(speech::MarisaWriter* payload) const;

  Node Root() const;
  Node FindChild(Node parent, int32_t term_id) const;
  NgramValue GetValue(Node node) const;
  // By term id, those of the compact trie first.
  std::vector<std::pair<int32_t, Node>> Children(Node parent) const;

  // Adds the child if need be.
  void SetChild(Node parent, int32_t term_id, NgramValue value);
  void RemoveChild(Node parent, int32_t term_id);

  // Kept for the owner.
  int32_t prune_count = 0;
  int64_t start_time = 0;

 private:
  struct Added {
    NgramValue value;
    absl::btree_map<int32_t, std::unique_ptr<Added>> children;
  };

  explicit MutableNgramTrie(std::unique_ptr<LoudsNgramTrie> base) : base_(std::move(base)) {}

  static Node BaseNode(int32_t id);
  static Node AddedNode(Added* added);
  static std::unique_ptr<Added> ReadAdded(const MutableTrieNode& message);
  static void WriteAdded(int32_t term_id, const Added& added, MutableTrieNode* message);

  // What hangs below a node apart from the compact trie's own; null for nothing.
  Added* AddedBelow(Node parent) const;
  int32_t FindBaseChild(Node parent, int32_t term_id) const;  // -1 also for a removed one
  void RemoveBaseNode(int32_t id);

  std::unique_ptr<LoudsNgramTrie> base_;
  absl::flat_hash_map<int32_t, std::unique_ptr<Added>> added_;  // by the node of the compact trie
  absl::flat_hash_map<int32_t, NgramValue> updated_;
  absl::flat_hash_set<int32_t> removed_;
};

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_MUTABLE_NGRAM_TRIE_H_
