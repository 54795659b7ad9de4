#include "speech/decoder2/contrib/keyboard/decoder_graph_cache_store.h"

#include <algorithm>
#include <utility>

namespace speech_decoder {
namespace keyboard {

const DecoderGraphCacheState* DecoderGraphCacheStore::Find(int32_t state) {
  if (state >= static_cast<int32_t>(states_.size())) return nullptr;
  DecoderGraphCacheState& found = states_[state];
  if (found.place < 0) return nullptr;
  if (found.place > 0) {
    const int32_t before = order_[found.place - 1];
    std::swap(order_[found.place - 1], order_[found.place]);
    std::swap(states_[before].place, found.place);
  }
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
  added.num_input_epsilons = added.num_output_epsilons = 0;
  for (const fst::StdArc& arc : arcs) {
    added.num_input_epsilons += arc.ilabel == 0;
    added.num_output_epsilons += arc.olabel == 0;
    ++states_[arc.nextstate].num_incoming_arcs;
  }
  added.arcs = std::make_unique<fst::StdArc[]>(arcs.size());
  std::copy(arcs.begin(), arcs.end(), added.arcs.get());
  added.place = order_.size();
  order_.push_back(state);
  num_arcs_ += added.num_arcs;
  return &added;
}

std::vector<int32_t> DecoderGraphCacheStore::GC(int64_t limit, int32_t keep) {
  std::vector<int32_t> unused;
  bool kept = false;
  while (MemoryUsage() + (kept ? kBytesPerState : 0) > limit && !order_.empty()) {
    const int32_t state = order_.back();
    order_.pop_back();
    if (state == keep) {
      kept = true;
      continue;
    }
    Drop(state, &unused);
  }
  if (kept) {
    states_[keep].place = order_.size();
    order_.push_back(keep);
  }
  return unused;
}

void DecoderGraphCacheStore::Drop(int32_t state, std::vector<int32_t>* unused) {
  DecoderGraphCacheState& dropped = states_[state];
  for (int32_t i = 0; i < dropped.num_arcs; ++i) {
    const int32_t next = dropped.arcs[i].nextstate;
    if (--states_[next].num_incoming_arcs == 0 && states_[next].place < 0) unused->push_back(next);
  }
  num_arcs_ -= dropped.num_arcs;
  dropped.arcs = nullptr;
  dropped.place = -1;
  if (dropped.num_incoming_arcs == 0) unused->push_back(state);
}

std::vector<int32_t> DecoderGraphCacheStore::DropIf(
    const std::function<bool(int32_t)>& predicate) {
  std::vector<int32_t> unused;
  size_t num_kept = 0;
  for (const int32_t state : order_) {
    if (predicate(state)) {
      Drop(state, &unused);
    } else {
      states_[state].place = num_kept;
      order_[num_kept++] = state;
    }
  }
  order_.resize(num_kept);
  return unused;
}

void DecoderGraphCacheStore::Clear() {
  states_.clear();
  order_.clear();
  num_arcs_ = 0;
}

}  // namespace keyboard
}  // namespace speech_decoder
