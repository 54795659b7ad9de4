#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_STATE_TABLE_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_STATE_TABLE_H_

#include <fst/state-table.h>

#include <cstdint>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "absl/hash/hash.h"

namespace speech_decoder {
namespace keyboard {

// Numbers the states of a composition. The numbers of states that nothing refers to any more are
// given to new ones.
template <typename FilterState>
class DecoderGraphStateTable {
 public:
  using StateTuple = fst::DefaultComposeStateTuple<int32_t, FilterState>;

  explicit DecoderGraphStateTable(int32_t init_size) : index_(0, Hash{&tuples_}, Equal{&tuples_}) {
    if (init_size <= 0) return;
    tuples_.reserve(init_size);
    index_.reserve(init_size);
  }
  DecoderGraphStateTable(const DecoderGraphStateTable&) = delete;
  DecoderGraphStateTable& operator=(const DecoderGraphStateTable&) = delete;

  // The number of a state, a new one when it has none.
  int32_t FindState(const StateTuple& tuple) {
    const auto found = index_.find(tuple);
    if (found != index_.end()) return *found;
    int32_t state = tuples_.size();
    if (free_.empty()) {
      tuples_.push_back(tuple);
    } else {
      state = free_.back();
      free_.pop_back();
      tuples_[state] = tuple;
    }
    index_.insert(state);
    return state;
  }

  // Valid until the next state is added.
  const StateTuple& Tuple(int32_t state) const { return tuples_[state]; }

  int32_t Size() const { return index_.size(); }  // states in use

  // Nothing refers to this state any more.
  void Free(int32_t state) {
    index_.erase(state);
    free_.push_back(state);
  }

  void Clear() {
    index_.clear();
    tuples_.clear();
    free_.clear();
  }

 private:
  struct Hash {
    using is_transparent = void;
    size_t operator()(const StateTuple& tuple) const {
      return absl::HashOf(tuple.StateId1(), tuple.StateId2(), tuple.GetFilterState().Hash());
    }
    size_t operator()(int32_t state) const { return (*this)((*tuples)[state]); }
    const std::vector<StateTuple>* tuples;
  };
  struct Equal {
    using is_transparent = void;
    bool operator()(int32_t a, int32_t b) const { return a == b; }
    bool operator()(int32_t state, const StateTuple& tuple) const {
      return (*tuples)[state] == tuple;
    }
    bool operator()(const StateTuple& tuple, int32_t state) const {
      return (*tuples)[state] == tuple;
    }
    const std::vector<StateTuple>* tuples;
  };

  std::vector<StateTuple> tuples_;  // by number; stale where the number is free
  std::vector<int32_t> free_;
  absl::flat_hash_set<int32_t, Hash, Equal> index_;  // numbers in use, found by their tuples
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_DECODER_GRAPH_STATE_TABLE_H_
