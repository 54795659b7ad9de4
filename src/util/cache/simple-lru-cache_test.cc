/*
 * Checks the cache mainly by driving it and a plain list through the same 20000 random steps and
 * comparing lookups and the number of live values. Counted supplies that number, so a wrong
 * eviction shows even if no lookup asks for the key. Smaller tests cover expiry, eviction without
 * reordering and the fatal checks. Outside the death tests, every pin is released before Clear,
 * and Clear runs before the cache is destroyed.
 */
#include "util/cache/simple-lru-cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <thread>
#include <vector>

namespace util::cache {
namespace {

using Key = std::vector<int32_t>;

struct Counted {
  explicit Counted(int id) : id(id) { ++alive; }
  ~Counted() { --alive; }
  const int id;
  static int alive;
};
int Counted::alive = 0;

using Cache = SimpleLRUCache<Key, Counted>;

// The cache as a plain list.
struct Model {
  // A replaced entry has current false and stays listed, still counting its units, until its last
  // pin goes.
  struct Entry {
    int key, id, units, pins, last_use;
    bool current;
  };
  std::vector<Entry> entries;

  Entry* Current(int key) {
    for (Entry& e : entries) {
      if (e.current && e.key == key) return &e;
    }
    return nullptr;
  }
  int Units() const {
    int units = 0;
    for (const Entry& e : entries) units += e.units;
    return units;
  }
  void Erase(int id) {
    entries.erase(
        std::find_if(entries.begin(), entries.end(), [id](const Entry& e) { return e.id == id; }));
  }
};

TEST(SimpleLRUCacheTest, AgreesWithAPlainList) {
  constexpr int kMaxUnits = 12;
  Cache cache(kMaxUnits);
  Model model;
  std::vector<std::pair<int, const Counted*>> pinned;  // a pin each
  std::mt19937 random(1);
  for (int now = 0; now < 20000; ++now) {
    const int key = random() % 12;
    const int action = random() % 5;
    if (action < 2) {
      const Counted* value = cache.Lookup({key, 1});
      Model::Entry* entry = model.Current(key);
      ASSERT_EQ(value != nullptr, entry != nullptr) << now;
      if (entry == nullptr) continue;
      ASSERT_EQ(value->id, entry->id);
      ++entry->pins;
      pinned.emplace_back(key, value);
    } else if (action == 2 && pinned.size() < 8) {
      const int units = 1 + random() % 3;
      const Counted* added = cache.InsertPinned({key, 1}, std::make_unique<Counted>(now), units);
      pinned.emplace_back(key, added);
      if (Model::Entry* entry = model.Current(key)) {
        // Lookups must now find the new value, but holders of the old one still have valid
        // pointers.
        entry->current = false;
        if (entry->pins == 0) model.Erase(entry->id);
      }
      model.entries.push_back({key, now, units, 1, now, true});
      // The new entry has a pin and cannot be chosen. If all others are pinned too, the total
      // stays above the limit.
      while (model.Units() > kMaxUnits) {
        const Model::Entry* oldest = nullptr;
        for (const Model::Entry& e : model.entries) {
          if (e.pins == 0 && (oldest == nullptr || e.last_use < oldest->last_use)) oldest = &e;
        }
        if (oldest == nullptr) break;
        model.Erase(oldest->id);
      }
    } else if (!pinned.empty()) {
      // Pins are released in random order; a value pinned twice is listed twice.
      std::swap(pinned[random() % pinned.size()], pinned.back());
      const auto [pinned_key, value] = pinned.back();
      pinned.pop_back();
      // Read first, since Release may destroy the value.
      const int id = value->id;
      cache.Release({pinned_key, 1}, value);
      for (Model::Entry& e : model.entries) {
        if (e.id != id) continue;
        // Age counts from the release, not the lookup, because pinned entries are never eviction
        // candidates.
        e.last_use = now;
        // With five pinned entries of 3 units, 15 in all, the first one fully released is erased,
        // leaving 12; the next stays.
        if (--e.pins == 0 && (!e.current || model.Units() > kMaxUnits)) model.Erase(id);
        break;
      }
    }
    ASSERT_EQ(Counted::alive, static_cast<int>(model.entries.size())) << now;
  }
  for (const auto& [key, value] : pinned) cache.Release({key, 1}, value);
  cache.Clear();
  EXPECT_EQ(Counted::alive, 0);
}

TEST(SimpleLRUCacheTest, DropsIdleValues) {
  Cache cache(10, kCyclesPerSecond / 100);
  cache.Release({1}, cache.InsertPinned({1}, std::make_unique<Counted>(1), 1));
  Counted* const pinned = cache.InsertPinned({2}, std::make_unique<Counted>(2), 1);
  std::this_thread::sleep_for(std::chrono::milliseconds(20));
  EXPECT_EQ(cache.Lookup({1}), nullptr);
  EXPECT_EQ(cache.Lookup({2}), pinned);
  EXPECT_EQ(Counted::alive, 1);
  // One release for the insertion's pin, one for the lookup's.
  cache.Release({2}, pinned);
  cache.Release({2}, pinned);
  cache.Clear();
}

TEST(SimpleLRUCacheTest, WithoutReorderingTheOldestGoesFirst) {
  Cache cache(2, -1, false);
  for (int i = 0; i < 3; ++i) {
    cache.Release({i}, cache.InsertPinned({i}, std::make_unique<Counted>(i), 1));
    // Key 0 is used after key 1 arrives, yet inserting key 2 evicts it; with reordering, key 1
    // would go.
    if (Counted* first = cache.Lookup({0})) cache.Release({0}, first);
  }
  EXPECT_EQ(cache.Lookup({0}), nullptr);
  cache.Clear();
}

TEST(SimpleLRUCacheTest, MisuseEndsTheProcess) {
  Cache cache(2);
  Counted* const value = cache.InsertPinned({1}, std::make_unique<Counted>(1), 1);
  // The statement dies in a child process, so this cache keeps its pinned value for the checks
  // below.
  EXPECT_DEATH(cache.Clear(), "e->pin == 0");
  EXPECT_DEATH(cache.Release({2}, value), "Tried to release an element not in the cache");
  cache.Release({1}, value);
  EXPECT_DEATH(cache.Release({1}, value), "e->pin > 0");
  EXPECT_DEATH(
      {
        Cache full(1);
        full.InsertPinned({1}, std::make_unique<Counted>(1), 1);
      },
      "Need to call Clear\\(\\) before destructing");
  cache.Clear();
}

}  // namespace
}  // namespace util::cache
