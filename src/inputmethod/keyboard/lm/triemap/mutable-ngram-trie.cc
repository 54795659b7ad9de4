/*
 * Keeps n-grams in a compact trie that stays as it was built, overlaid with three kinds of
 * changes: new values for its nodes, the ids of nodes that are gone, and trees of nodes added
 * below its own. Lookups try the compact trie first, pass over what was removed and then turn to
 * the added trees, while edits touch nothing but the overlay. SetChild adds a node beside the
 * compact trie only where that has no remaining child for the term. Write puts the compact trie
 * before the changes, and Read depends on that order.
 */
#include "inputmethod/keyboard/lm/triemap/mutable-ngram-trie.h"

#include "base/logging.h"
#include "inputmethod/keyboard/lm/triemap/store-errors.h"
#include "inputmethod/keyboard/lm/triemap/store-record.h"
#include "inputmethod/keyboard/lm/triemap/triemap-lm.pb.h"

namespace keyboard::lm::triemap {

MutableNgramTrie::Node MutableNgramTrie::BaseNode(int32_t id) {
  Node node;
  node.base_ = id;
  return node;
}

// The pointer stays good while other nodes come and go, since the maps hold their nodes through
// unique_ptr and may move the pointers but not the nodes.
MutableNgramTrie::Node MutableNgramTrie::AddedNode(Added* added) {
  Node node;
  node.added_ = added;
  return node;
}

std::optional<MutableNgramTrie> MutableNgramTrie::Build(const std::vector<NgramEntry>& entries) {
  auto base = LoudsNgramTrie::Build(entries);
  if (base == nullptr) return std::nullopt;
  return MutableNgramTrie(std::move(base));
}

// The label is left to the caller, who uses it as the key. Of two children with the same label the
// first stays.
std::unique_ptr<MutableNgramTrie::Added> MutableNgramTrie::ReadAdded(
    const MutableTrieNode& message) {
  auto added = std::make_unique<Added>();
  added->value = {message.count(), message.day()};
  for (const MutableTrieNode& child : message.children()) {
    added->children.try_emplace(child.label(), ReadAdded(child));
  }
  return added;
}

void MutableNgramTrie::WriteAdded(int32_t term_id, const Added& added, MutableTrieNode* message) {
  message->set_label(term_id);
  message->set_count(added.value.count);
  message->set_day(added.value.time);
  for (const auto& [id, child] : added.children) WriteAdded(id, *child, message->add_children());
}

std::optional<MutableNgramTrie> MutableNgramTrie::Read(speech::MarisaMapper* payload) {
  auto base = LoudsNgramTrie::Read(payload);
  if (base == nullptr) {
    RecordStoreError(StoreError::kNgramTrie);
    return std::nullopt;
  }
  MutableNgramTrie trie(std::move(base));
  MutableNgramTrieMetadata changes;
  // A failure here was already logged and counted by ReadChanges, so it is not recorded again.
  if (!ReadChanges("lm", StoreError::kNgramChanges, payload, &changes)) return std::nullopt;
  for (const AddedNgram& added : changes.added_ngrams()) {
    trie.added_.try_emplace(added.base_node_id(), ReadAdded(added.node()));
  }
  for (const UpdatedNgram& updated : changes.updated_ngrams()) {
    trie.updated_.try_emplace(updated.node_id(), NgramValue{updated.count(), updated.day()});
  }
  trie.removed_.insert(changes.removed_node_ids().begin(), changes.removed_node_ids().end());
  trie.prune_count = changes.prune_count();
  trie.start_time = changes.start_time();
  return trie;
}

void MutableNgramTrie::Write(speech::MarisaWriter* payload) const {
  base_->Write(payload);
  MutableNgramTrieMetadata changes;
  for (const auto& [id, added] : added_) {
    AddedNgram* const message = changes.add_added_ngrams();
    message->set_base_node_id(id);
    // The top of the tree stands for the compact trie's node, which base_node_id names. Its label
    // 0 is therefore ignored on reading, and its value is never looked up.
    WriteAdded(0, *added, message->mutable_node());
  }
  for (const auto& [id, value] : updated_) {
    UpdatedNgram* const message = changes.add_updated_ngrams();
    message->set_node_id(id);
    message->set_count(value.count);
    message->set_day(value.time);
  }
  for (const int32_t id : removed_) changes.add_removed_node_ids(id);
  changes.set_prune_count(prune_count);
  changes.set_start_time(start_time);
  WriteChanges(changes, payload);
}

MutableNgramTrie::Node MutableNgramTrie::Root() const { return BaseNode(0); }

// An added node holds its children itself; for a node of the compact trie they hang on a holder in
// added_, which exists only once something was added there.
MutableNgramTrie::Added* MutableNgramTrie::AddedBelow(Node parent) const {
  if (parent.base_ < 0) return parent.added_;
  const auto added = added_.find(parent.base_);
  return added == added_.end() ? nullptr : added->second.get();
}

int32_t MutableNgramTrie::FindBaseChild(Node parent, int32_t term_id) const {
  if (parent.base_ < 0) return -1;
  const int32_t child = base_->FindChild(parent.base_, term_id);
  return removed_.contains(child) ? -1 : child;
}

MutableNgramTrie::Node MutableNgramTrie::FindChild(Node parent, int32_t term_id) const {
  const int32_t base_child = FindBaseChild(parent, term_id);
  if (base_child >= 0) return BaseNode(base_child);
  const Added* const added = AddedBelow(parent);
  if (added == nullptr) return {};
  const auto child = added->children.find(term_id);
  return child == added->children.end() ? Node() : AddedNode(child->second.get());
}

NgramValue MutableNgramTrie::GetValue(Node node) const {
  if (node.added_ != nullptr) return node.added_->value;
  // A changed value hides the built one: when a node built with count 5 is set to 6, updated_
  // holds the 6 and the compact trie keeps its 5.
  const auto updated = updated_.find(node.base_);
  return updated != updated_.end() ? updated->second : base_->GetValue(node.base_);
}

std::vector<std::pair<int32_t, MutableNgramTrie::Node>> MutableNgramTrie::Children(
    Node parent) const {
  std::vector<std::pair<int32_t, Node>> children;
  if (parent.base_ >= 0) {
    for (auto i = base_->GetChildIterator(parent.base_); i.has_value() && !i->Done(); i->Next()) {
      const auto [term_id, id] = i->Value();
      if (!removed_.contains(id)) children.emplace_back(term_id, BaseNode(id));
    }
  }
  if (const Added* const added = AddedBelow(parent)) {
    for (const auto& [term_id, child] : added->children) {
      children.emplace_back(term_id, AddedNode(child.get()));
    }
  }
  return children;
}

void MutableNgramTrie::SetChild(Node parent, int32_t term_id, NgramValue value) {
  const int32_t base_child = FindBaseChild(parent, term_id);
  if (base_child >= 0) {
    updated_[base_child] = value;
    return;
  }
  Added* added = AddedBelow(parent);
  if (added == nullptr) {
    added = (added_[parent.base_] = std::make_unique<Added>()).get();
  }
  // A child that is already there keeps what continues it; only its value is replaced.
  std::unique_ptr<Added>& child = added->children[term_id];
  if (child == nullptr) child = std::make_unique<Added>();
  child->value = value;
}

// Goes down the whole subtree, because changes to deeper nodes are stored under their own ids and
// would otherwise stay in memory and in the file. A node already in removed_ ends the descent, as
// everything below it went at the same time.
void MutableNgramTrie::RemoveBaseNode(int32_t id) {
  if (!removed_.insert(id).second) return;
  added_.erase(id);
  updated_.erase(id);
  for (auto i = base_->GetChildIterator(id); i.has_value() && !i->Done(); i->Next()) {
    RemoveBaseNode(i->Value().second);
  }
}

// A term can be removed, added and removed again. If term 7 below the root is node 12, the first
// call puts 12 into removed_; SetChild then hangs a new 7, without the old continuations, on
// added_[0]; the next call erases that one. Does nothing when there is no such child.
void MutableNgramTrie::RemoveChild(Node parent, int32_t term_id) {
  const int32_t base_child = FindBaseChild(parent, term_id);
  if (base_child >= 0) {
    RemoveBaseNode(base_child);
  } else if (Added* const added = AddedBelow(parent)) {
    added->children.erase(term_id);
  }
}

}  // namespace keyboard::lm::triemap
