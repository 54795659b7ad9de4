/*
 * Keeps expansions in a deque indexed by state number and evicts them through a queue that gives
 * recently used states a second chance. Insert and Drop maintain the count of arcs that lead to a
 * state from expanded ones. GC and DropIf use it to return the numbers that have become
 * unreferenced, which the caller can then give to other states.
 */
#include "speech/decoder2/contrib/keyboard/decoder_graph_cache_store.h"

#include <algorithm>

namespace speech_decoder {
namespace keyboard {

const DecoderGraphCacheState* DecoderGraphCacheStore::Find(int32_t state) {
  if (state >= static_cast<int32_t>(states_.size())) return nullptr;
  DecoderGraphCacheState& found = states_[state];
  // A number in range may have no expansion, since Insert also makes room for the targets of arcs.
  if (found.arcs == nullptr) return nullptr;
  found.last_use = num_trimmings_;
  return &found;
}

const DecoderGraphCacheState* DecoderGraphCacheStore::Insert(int32_t state,
                                                             const std::vector<fst::StdArc>& arcs,
                                                             fst::TropicalWeight final_weight) {
  int32_t last = state;
  for (const fst::StdArc& arc : arcs) last = std::max(last, arc.nextstate);
  if (last >= static_cast<int32_t>(states_.size())) states_.resize(last + 1);
  DecoderGraphCacheState& added = states_[state];
  added.final_weight = final_weight;
  added.num_arcs = arcs.size();
  for (const fst::StdArc& arc : arcs) ++states_[arc.nextstate].num_incoming_arcs;
  added.arcs = std::make_unique<fst::StdArc[]>(arcs.size());
  std::copy(arcs.begin(), arcs.end(), added.arcs.get());
  added.last_use = num_trimmings_;
  queue_.push_back({state, num_trimmings_});
  num_arcs_ += added.num_arcs;
  return &added;
}

std::vector<int32_t> DecoderGraphCacheStore::GC(int64_t limit) {
  std::vector<int32_t> unused;
  ++num_trimmings_;
  while (MemoryUsage() > limit && !queue_.empty()) {
    const Waiting first = queue_.front();
    queue_.pop_front();
    if (num_spared_ > 0) --num_spared_;
    const int32_t last_use = states_[first.state].last_use;
    // Equal stamps mean no use since queueing. A state queued at 3 and found at 4 goes to the back
    // with 4; if this same call reaches it again, the stamps agree and it is dropped, so the loop
    // ends.
    if (last_use == first.last_use) {
      Drop(first.state, &unused);
    } else {
      queue_.push_back({first.state, last_use});
    }
  }
  return unused;
}

void DecoderGraphCacheStore::Drop(int32_t state, std::vector<int32_t>* unused) {
  DecoderGraphCacheState& dropped = states_[state];
  for (int32_t i = 0; i < dropped.num_arcs; ++i) {
    DecoderGraphCacheState& next = states_[dropped.arcs[i].nextstate];
    if (--next.num_incoming_arcs == 0 && next.arcs == nullptr) {
      unused->push_back(dropped.arcs[i].nextstate);
    }
  }
  num_arcs_ -= dropped.num_arcs;
  // Cleared only after the loop, so that a state with an arc to itself is not reported there and
  // again below.
  dropped.arcs = nullptr;
  if (dropped.num_incoming_arcs == 0) unused->push_back(state);
}

std::vector<int32_t> DecoderGraphCacheStore::DropIf(
    const std::function<bool(int32_t)>& predicate) {
  std::vector<int32_t> unused;
  const auto drop = [&](const Waiting& waiting) {
    if (!predicate(waiting.state)) return false;
    Drop(waiting.state, &unused);
    return true;
  };
  queue_.erase(std::remove_if(queue_.begin() + num_spared_, queue_.end(), drop), queue_.end());
  // What is left counts as spared for later calls too, so the predicate's answer for a queued
  // state must not change between calls.
  num_spared_ = queue_.size();
  return unused;
}

void DecoderGraphCacheStore::Clear() {
  states_.clear();
  queue_.clear();
  num_spared_ = 0;
  num_arcs_ = 0;
}

}  // namespace keyboard
}  // namespace speech_decoder
