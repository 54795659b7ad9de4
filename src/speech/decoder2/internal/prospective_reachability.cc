/*
 * Turns a language model state into the sorted set of graph states listed for its successors, and
 * caches it by model state. Lookup hands out pointers into the cache, which ReleaseUnused makes
 * invalid for sets left unmarked.
 */
#include "speech/decoder2/internal/prospective_reachability.h"

#include <algorithm>

namespace speech_decoder {

ProspectiveSet* ProspectiveReachability::Lookup(int32_t model_state) {
  if (!enabled_) return nullptr;
  const auto found = cache_.try_emplace(model_state);
  ProspectiveSet& set = found.first->second;
  // An empty result is cached too, so the model is not asked again before the next release.
  if (found.second) set.states = FindStates(model_state);
  return set.states.empty() ? nullptr : &set;
}

std::vector<int32_t> ProspectiveReachability::FindStates(int32_t model_state) const {
  std::vector<int32_t> successors, states;
  model_->GetSuccessors(model_state, &successors);
  for (const int32_t successor : successors) {
    // As unsigned, -1 becomes 4294967295, so one comparison skips negative numbers and those past
    // the table.
    if (static_cast<uint32_t>(successor) >= successor_ranges_->size()) continue;
    const std::pair<int32_t, int32_t> range = (*successor_ranges_)[successor];
    states.insert(states.end(), reachable_states_->begin() + range.first,
                  reachable_states_->begin() + range.second);
  }
  std::sort(states.begin(), states.end());
  // unique only drops equal neighbours, hence the sort before it.
  states.erase(std::unique(states.begin(), states.end()), states.end());
  return states;
}

void ProspectiveReachability::ReleaseUnused() {
  for (auto entry = cache_.begin(); entry != cache_.end();) {
    if (entry->second.in_use) {
      entry->second.in_use = false;
      ++entry;
    } else {
      cache_.erase(entry++);
    }
  }
}

}  // namespace speech_decoder
