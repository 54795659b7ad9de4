#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_PREDICTION_CACHE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_PREDICTION_CACHE_H_

#include <cstdint>
#include <limits>
#include <list>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/nbest_keyed_heap.h"

namespace keyboard {
namespace decoder {

// The predictions of the language model states that were asked for last.
template <typename Key>
class PredictionCache {
 public:
  using Predictions = std::vector<std::pair<Key, float>>;

  explicit PredictionCache(int32_t max_cached_states) : max_cached_states_(max_cached_states) {
    CHECK(max_cached_states > 0);
  }

  // Null when there are none. They last until the next insertion.
  const Predictions* Lookup(int32_t state) {
    const auto found = index_.find(state);
    if (found == index_.end()) return nullptr;
    nodes_.splice(nodes_.begin(), nodes_, found->second);
    return &nodes_.front().second;
  }

  // Takes the place of earlier ones.
  void Insert(int32_t state, const Predictions& predictions) {
    nodes_.emplace_front(state, predictions);
    const auto [entry, inserted] = index_.try_emplace(state, nodes_.begin());
    if (!inserted) {
      nodes_.erase(entry->second);
      entry->second = nodes_.begin();
    }
    if (Size() <= max_cached_states_) return;
    index_.erase(nodes_.back().first);
    nodes_.pop_back();
  }

  int32_t Size() const { return nodes_.size(); }

 private:
  using Nodes = std::list<std::pair<int32_t, Predictions>>;

  const int32_t max_cached_states_;
  Nodes nodes_;  // the last one used comes first
  absl::flat_hash_map<int32_t, typename Nodes::iterator> index_;
};

// Lists found for states of a language model, kept for the states that took the most work.
template <typename Element>
class WorkCache {
 public:
  using List = std::vector<Element>;

  explicit WorkCache(int32_t max_states) : index_(max_states) {}

  // Null when there is none. Lists last until the next change.
  const List* Find(int32_t state) const {
    const auto found = lists_.find(state);
    return found == lists_.end() ? nullptr : &found->second;
  }

  // The list of a state that stays for good.
  List* Pin(int32_t state) {
    index_.Insert(state, {std::numeric_limits<uint32_t>::max()});
    return &lists_[state];
  }

  // Whether a list that took so much work would be kept.
  bool Admits(uint32_t work) const { return !index_.Full() || Work{work} < index_.Top().second; }

  // Takes the place of the state's earlier list, and when the cache is full that of the state that
  // took the least work. Null when not admitted.
  const List* Insert(int32_t state, uint32_t work, List list) {
    if (!Admits(work)) return nullptr;
    if (index_.Full() && !index_.Contains(state)) lists_.erase(index_.PopWorst().first);
    index_.Insert(state, {work});
    return &(lists_[state] = std::move(list));
  }

 private:
  struct Work {
    uint32_t amount;
    // More work is worth more.
    friend bool operator<(const Work& a, const Work& b) { return a.amount > b.amount; }
  };

  absl::flat_hash_map<int32_t, List> lists_;
  NbestKeyedHeap<int32_t, Work> index_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_PREDICTION_PREDICTION_CACHE_H_
