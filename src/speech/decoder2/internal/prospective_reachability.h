#ifndef SPEECH_DECODER2_INTERNAL_PROSPECTIVE_REACHABILITY_H_
#define SPEECH_DECODER2_INTERNAL_PROSPECTIVE_REACHABILITY_H_

#include <cstdint>
#include <utility>
#include <vector>

#include "absl/container/node_hash_map.h"

namespace speech_decoder {

// Some states of one component of the decoder graph.
struct ProspectiveSet {
  std::vector<int32_t> states;  // sorted, none twice
  bool in_use = false;          // found in use since the last release
};

// Tells which states of the lexicon can still lead to a word that a language model expects after a
// history. Serves one search at a time, on its thread.
class ProspectiveReachability {
 public:
  class SuccessorModel {
   public:
    virtual ~SuccessorModel() = default;
    // Appends the numbers of what may follow a state of the model.
    virtual void GetSuccessors(int32_t model_state, std::vector<int32_t>* successors) const = 0;
  };

  // `successor_ranges` holds for each successor where its states lie in `reachable_states`. The
  // data and the model must outlive this.
  ProspectiveReachability(const std::vector<std::pair<int32_t, int32_t>>* successor_ranges,
                          const std::vector<int32_t>* reachable_states, const SuccessorModel* model,
                          bool enabled)
      : successor_ranges_(successor_ranges),
        reachable_states_(reachable_states),
        model_(model),
        enabled_(enabled) {}

  bool enabled() const { return enabled_; }

  // The states for a state of the model; null when there are none. Valid until the next release.
  ProspectiveSet* Lookup(int32_t model_state);

  // Drops the sets that are not marked as in use, and takes the marks away.
  void ReleaseUnused();
  void ClearCache() { cache_.clear(); }

 private:
  std::vector<int32_t> FindStates(int32_t model_state) const;

  const std::vector<std::pair<int32_t, int32_t>>* const successor_ranges_;
  const std::vector<int32_t>* const reachable_states_;
  const SuccessorModel* const model_;
  const bool enabled_;
  absl::node_hash_map<int32_t, ProspectiveSet> cache_;  // by model state
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_PROSPECTIVE_REACHABILITY_H_
