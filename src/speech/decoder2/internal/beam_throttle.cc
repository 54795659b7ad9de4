/*
 * Keeps a sliding window each of arc hypothesis and state counts, and cuts the beam to about a
 * third while both averages lie above their limits. Throttle only reads what Record stored, so a
 * cut lasts until cheaper frames bring one average back to its limit.
 */
#include "speech/decoder2/internal/beam_throttle.h"

#include <algorithm>
#include <limits>
#include <numeric>

#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace speech_decoder {
namespace {

constexpr float kThrottledShare = 0.33f;

float Average(const std::deque<int32_t>& values) {
  if (values.empty()) return 0;
  // The 0.0 makes the sum a double, so large counts cannot overflow an int32_t.
  return std::accumulate(values.begin(), values.end(), 0.0) / values.size();
}

void Append(int32_t value, size_t max_size, std::deque<int32_t>* values) {
  values->push_back(value);
  if (values->size() > max_size) values->pop_front();
}

}  // namespace

void BeamThrottle::Initialize(const FstSearchParams& params) {
  const BeamThrottleParams& throttle = params.beam_throttle_params();
  max_avg_states_ = throttle.max_avg_states();
  max_avg_arcs_ = throttle.max_avg_arcs();
  // A negative length would turn into a huge size_t, and the windows would never drop a value.
  history_len_ = std::max(throttle.history_len(), 0);
  if (max_avg_arcs_ < 1) {
    // For max_arcs 2000 the limit becomes 10000; the 64-bit product cannot overflow before it is
    // clamped.
    max_avg_arcs_ =
        std::clamp<int64_t>(int64_t{5} * params.max_arcs(), 0, std::numeric_limits<int32_t>::max());
  }
  enabled_ = max_avg_arcs_ >= 1 && max_avg_states_ >= 1;
  VLOG(1) << "Initializing:\nmax_avg_arcs: " << max_avg_arcs_
          << "\nmax_avg_states:" << max_avg_states_ << "\nhistory_len: " << history_len_;
}

void BeamThrottle::Reset() {
  arc_hyps_.clear();
  states_.clear();
}

void BeamThrottle::Record(int32_t num_arc_hyps, int32_t num_states) {
  if (!enabled_) return;
  Append(num_arc_hyps, history_len_, &arc_hyps_);
  Append(num_states, history_len_, &states_);
}

float BeamThrottle::Throttle(float beam) const {
  if (!enabled_) return beam;
  const float states = Average(states_);
  const float arcs = Average(arc_hyps_);
  if (states <= static_cast<float>(max_avg_states_) || arcs <= static_cast<float>(max_avg_arcs_)) {
    return beam;
  }
  const float throttled = beam * kThrottledShare;
  VLOG(1) << "Throttled beam: " << throttled << "  avg arcs : " << arcs
          << "  avg states: " << states;
  return throttled;
}

}  // namespace speech_decoder
