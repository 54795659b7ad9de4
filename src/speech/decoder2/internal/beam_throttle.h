#ifndef SPEECH_DECODER2_INTERNAL_BEAM_THROTTLE_H_
#define SPEECH_DECODER2_INTERNAL_BEAM_THROTTLE_H_

#include <cstddef>
#include <cstdint>
#include <deque>

namespace speech_decoder {

class FstSearchParams;

// Cuts the beam while the last frames were too much work. Off unless the parameters limit both the
// average number of states and that of arc hypotheses.
class BeamThrottle {
 public:
  void Initialize(const FstSearchParams& params);

  void Reset();
  void Record(int32_t num_arc_hyps, int32_t num_states);

  float Throttle(float beam) const;

 private:
  bool enabled_ = false;
  int32_t max_avg_states_ = 0;
  int32_t max_avg_arcs_ = 0;
  size_t history_len_ = 0;
  std::deque<int32_t> arc_hyps_;  // of the last frames
  std::deque<int32_t> states_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_BEAM_THROTTLE_H_
