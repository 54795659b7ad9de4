/*
 * Keeps running counts of the states that the search reports and logs them at the end of each
 * frame. InspectState uses the decoder graph info to map a graph state to its language model part
 * and state, and adds one to each; FinalizeFrame prints both tables. The counts are totals over
 * the frames so far, not figures for one frame.
 */
#include <algorithm>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

constexpr size_t kNumSorted = 10;

// Counts how many hypotheses each part of the language model and each of its states has had.
class StateInspector : public Inspector {
 public:
  void SetDecoderGraphInfo(const DecoderGraphInfo* info) override { info_ = info; }
  void Reset() override { frame_ = 0; }
  void StartFrame(int32_t frame, int64_t /*time*/) override { frame_ = frame; }
  void InspectState(int32_t state) override {
    // Without graph info a state cannot be mapped, so nothing is counted.
    if (info_ == nullptr) return;
    const int32_t submodel = info_->LmSubmodel(state);
    if (submodel >= 0) {
      // Grows on demand with zeros: submodel 4 stretches a table of two entries to five. A
      // negative submodel never gets here, as it would be no valid index.
      if (static_cast<size_t>(submodel) >= submodels_.size()) submodels_.resize(submodel + 1);
      ++submodels_[submodel];
    }
    if (info_->HasLmStates()) ++lm_states_[info_->ComponentStates(state).second];
  }
  void FinalizeFrame() override {
    LOG(INFO) << "frame: " << frame_;
    for (size_t i = 0; i < submodels_.size(); ++i) {
      if (submodels_[i] < 1) continue;
      LOG(INFO) << "state hyps for LM submodel " << i << ": " << submodels_[i];
    }
    std::vector<std::pair<int32_t, int32_t>> counts(lm_states_.begin(), lm_states_.end());
    // Puts the largest counts first; entries after the first kNumSorted follow in no particular
    // order. The min keeps the middle iterator within range when there are fewer entries.
    std::partial_sort(counts.begin(), counts.begin() + std::min(kNumSorted, counts.size()),
                      counts.end(),
                      [](const auto& a, const auto& b) { return a.second > b.second; });
    for (const auto& [state, count] : counts) {
      LOG(INFO) << "state hyps for LM state " << state << ": " << count;
    }
  }

 private:
  const DecoderGraphInfo* info_ = nullptr;
  int32_t frame_ = 0;
  std::vector<int32_t> submodels_;  // counts by submodel
  absl::flat_hash_map<int32_t, int32_t> lm_states_;
};

const bool kRegistered = InspectorRegistry::Get().RegisterClass<StateInspector>("StateInspector");

}  // namespace
}  // namespace speech_decoder
