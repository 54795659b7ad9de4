#ifndef UTIL_CACHE_SIMPLE_LRU_CACHE_H_
#define UTIL_CACHE_SIMPLE_LRU_CACHE_H_

#include <cstdint>
#include <list>
#include <memory>
#include <optional>
#include <string>
#include <unordered_map>
#include <utility>

#include "absl/hash/hash.h"
#include "base/logging.h"
#include "base/stringprintf.h"
#include "base/timer.h"

namespace util::cache {

// Keeps values up to a number of units and drops the least recently used ones beyond it.
//
// A value that was looked up or inserted is pinned: it stays valid until it is released as often,
// even when another one has taken its key. Not thread-safe. Clear it before it goes.
template <typename Key, typename Value>
class SimpleLRUCache {
 public:
  struct Options {
    bool update_eviction_order = true;
    bool update_last_use_time = true;
  };

  // Values unused for more than `max_idle_time` cycles are dropped; a negative time keeps them.
  // With `reorder_on_release`, a release makes its value the most recent one; without, the order in
  // which the values came decides.
  explicit SimpleLRUCache(int64_t max_units, int64_t max_idle_time = -1,
                          bool reorder_on_release = true)
      : max_units_(max_units),
        max_idle_time_(max_idle_time),
        reorder_on_release_(reorder_on_release) {}
  ~SimpleLRUCache() {
    CHECK(table_.size() == 0u) << "Need to call Clear() before destructing";
    CHECK(defer_.size() == 0u) << "Need to call Clear() before destructing";
  }
  SimpleLRUCache(const SimpleLRUCache&) = delete;
  SimpleLRUCache& operator=(const SimpleLRUCache&) = delete;

  // The value, pinned once more, or null.
  Value* Lookup(const Key& key, Options options = {true, true});
  // Takes the place of the key's earlier value. The new value is pinned once.
  Value* InsertPinned(Key key, std::unique_ptr<Value> value, uint32_t units);
  void Release(const Key& key, const Value* value, Options options = {true, true});
  // No value may be pinned.
  void Clear();

  // A line for each value.
  std::string DebugString() const;

 private:
  struct Element;
  // Elements keep their place in memory, also when they move from `table_` to `defer_`.
  using Table = std::unordered_map<Key, Element, absl::Hash<Key>>;
  using Deferred = std::unordered_multimap<Key, Element, absl::Hash<Key>>;
  using Recency = std::list<typename Table::value_type*>;  // most recent first

  struct Element {
    std::unique_ptr<Value> value;
    uint32_t units;
    int64_t last_use_time;
    int pin = 1;
    std::optional<typename Recency::iterator> position = std::nullopt;  // in `recency_`
  };

  bool IsOverCapacity() const { return units_ > max_units_; }
  void Link(typename Table::value_type* entry);
  void Unlink(Element* e);
  // Takes the value out of `table_`; it lives on in `defer_` while it is pinned.
  void RemoveOrDefer(typename Table::iterator entry);
  void Evict();
  void ExpireIdle();

  const int64_t max_units_;
  const int64_t max_idle_time_;
  const bool reorder_on_release_;
  int64_t units_ = 0;  // of both tables
  Table table_;
  Deferred defer_;  // values that were replaced or dropped while pinned
  // With `reorder_on_release_` only values that nobody pins.
  Recency recency_;
};

template <typename Key, typename Value>
Value* SimpleLRUCache<Key, Value>::Lookup(const Key& key, Options options) {
  if (max_idle_time_ >= 0) ExpireIdle();
  const auto found = table_.find(key);
  if (found == table_.end()) return nullptr;
  Element* const e = &found->second;
  if (max_idle_time_ > 0 && e->pin == 0 && e->last_use_time < CycleClockNow() - max_idle_time_) {
    RemoveOrDefer(found);
    return nullptr;
  }
  if (e->pin == 0 && reorder_on_release_ && options.update_eviction_order) Unlink(e);
  ++e->pin;
  return e->value.get();
}

template <typename Key, typename Value>
Value* SimpleLRUCache<Key, Value>::InsertPinned(Key key, std::unique_ptr<Value> value,
                                                uint32_t units) {
  const auto earlier = table_.find(key);
  if (earlier != table_.end()) RemoveOrDefer(earlier);
  const auto added =
      table_.emplace(std::move(key), Element{std::move(value), units, CycleClockNow()}).first;
  units_ += units;
  if (!reorder_on_release_) Link(&*added);
  Value* const result = added->second.value.get();
  Evict();
  return result;
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::Release(const Key& key, const Value* value, Options options) {
  const auto [first, last] = defer_.equal_range(key);
  for (auto deferred = first; deferred != last; ++deferred) {
    Element* const e = &deferred->second;
    if (e->value.get() != value) continue;
    CHECK(e->pin > 0);
    if (--e->pin > 0) return;
    units_ -= e->units;
    defer_.erase(deferred);
    return;
  }

  const auto found = table_.find(key);
  Element* const e = found == table_.end() ? nullptr : &found->second;
  CHECK(e != nullptr) << ": Tried to release an element not in the cache: " << value;
  CHECK_EQ(e->value.get(), value);
  CHECK(e->pin > 0);
  if (reorder_on_release_ && options.update_eviction_order && options.update_last_use_time) {
    e->last_use_time = CycleClockNow();
  }
  if (--e->pin > 0) return;
  if (reorder_on_release_ && options.update_eviction_order) Link(&*found);
  if (IsOverCapacity()) RemoveOrDefer(found);
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::Clear() {
  for (const auto& [key, element] : table_) {
    const Element* const e = &element;
    CHECK(e->pin == 0);
  }
  CHECK(defer_.empty()) << "Not all entries have been released.";
  table_.clear();
  recency_.clear();
  units_ = 0;
}

template <typename Key, typename Value>
std::string SimpleLRUCache<Key, Value>::DebugString() const {
  std::string text;
  const auto add = [&text](const Element& e, bool is_deferred) {
    StringAppendF(&text, "0x%p: pin: %d, is_deferred: %d\n", static_cast<void*>(e.value.get()),
                  e.pin, is_deferred);
  };
  for (const auto& [key, element] : table_) add(element, false);
  for (const auto& [key, element] : defer_) add(element, true);
  return text;
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::Link(typename Table::value_type* entry) {
  Unlink(&entry->second);
  entry->second.position = recency_.insert(recency_.begin(), entry);
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::Unlink(Element* e) {
  if (e->position.has_value()) recency_.erase(*e->position);
  e->position.reset();
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::RemoveOrDefer(typename Table::iterator entry) {
  Unlink(&entry->second);
  if (entry->second.pin == 0) {
    units_ -= entry->second.units;
    table_.erase(entry);
  } else {
    defer_.insert(table_.extract(entry));
  }
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::Evict() {
  auto next = recency_.end();
  while (IsOverCapacity() && next != recency_.begin()) {
    const auto entry = *--next;
    if (entry->second.pin > 0) continue;
    ++next;  // stays valid
    RemoveOrDefer(table_.find(entry->first));
  }
}

template <typename Key, typename Value>
void SimpleLRUCache<Key, Value>::ExpireIdle() {
  const int64_t oldest_kept = CycleClockNow() - max_idle_time_;
  auto next = recency_.end();
  while (next != recency_.begin()) {
    const auto entry = *--next;
    if (entry->second.last_use_time >= oldest_kept) return;
    if (entry->second.pin > 0 && reorder_on_release_) continue;
    ++next;
    RemoveOrDefer(table_.find(entry->first));
  }
}

}  // namespace util::cache

#endif  // UTIL_CACHE_SIMPLE_LRU_CACHE_H_
