#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_NBEST_KEYED_HEAP_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_NBEST_KEYED_HEAP_H_

#include <fst/heap.h>

#include <algorithm>
#include <cstdint>
#include <functional>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"

namespace keyboard {
namespace decoder {

// The costs of an entry that compares by its first cost alone; the rest travels with it.
struct NbestRecord {
  float cost = 0;
  float graph_cost = 0;
  int32_t token_index = -1;
  int32_t next_state = -1;

  friend bool operator<(const NbestRecord& a, const NbestRecord& b) { return a.cost < b.cost; }
};

// The best entries seen so far, at most one a key and at most `capacity` in all. A record is better
// when it is less. Takes nothing when the capacity is 0 or less.
template <typename Key, typename Record = NbestRecord, typename KeyHash = std::hash<Key>>
class NbestKeyedHeap {
 public:
  using Entry = std::pair<Key, Record>;

  explicit NbestKeyedHeap(int32_t capacity) : capacity_(capacity) {}

  // Whether the record is worse than all that stay. Most are, so this is worth asking first.
  bool IsTooBad(const Record& record) const {
    return Full() && (Empty() || !(record < Top().second));
  }

  // Whether the entry was added or improved.
  bool Insert(const Key& key, const Record& record) {
    if (IsTooBad(record)) return false;
    const auto found = index_.find(key);
    if (found != index_.end()) {
      if (!(record < heap_.Get(found->second).second)) return false;
      heap_.Update(found->second, Entry(key, record));
      return true;
    }
    index_.emplace(key, heap_.Insert(Entry(key, record)));
    if (Size() > capacity_) PopWorst();
    return true;
  }

  const Entry& Top() const { return heap_.Top(); }  // the worst entry
  Entry PopWorst() {
    Entry worst = heap_.Pop();
    index_.erase(worst.first);
    return worst;
  }

  // All entries, those that are equally good by their keys.
  std::vector<Entry> BestFirst() const {
    std::vector<Entry> entries;
    entries.reserve(Size());
    for (const auto& [key, handle] : index_) entries.push_back(heap_.Get(handle));
    std::sort(entries.begin(), entries.end(), [](const Entry& a, const Entry& b) {
      if (a.second < b.second) return true;
      return !(b.second < a.second) && a.first < b.first;
    });
    return entries;
  }

  bool Contains(const Key& key) const { return index_.contains(key); }
  bool Empty() const { return heap_.Empty(); }
  bool Full() const { return Size() >= capacity_; }
  int32_t Size() const { return heap_.Size(); }
  int32_t capacity() const { return capacity_; }

 private:
  struct WorstFirst {
    bool operator()(const Entry& a, const Entry& b) const { return b.second < a.second; }
  };

  const int32_t capacity_;
  ::fst::Heap<Entry, WorstFirst> heap_;
  absl::flat_hash_map<Key, int, KeyHash> index_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_NBEST_KEYED_HEAP_H_
