#ifndef SPEECH_DECODER2_FRAME_STATS_INSPECTOR_H_
#define SPEECH_DECODER2_FRAME_STATS_INSPECTOR_H_

#include <cstdint>

#include "speech/decoder2/inspector.h"

namespace speech_decoder {

// Keeps what the search did in the last frame and in all frames since its last reset.
class FrameStatsInspector : public Inspector {
 public:
  void Reset() override { total_arc_hyps_ = total_states_ = 0; }
  bool WantsStates() const override { return false; }
  void InspectFrameStats(const FrameStats& stats) override {
    last_ = stats;
    total_arc_hyps_ += stats.num_arc_hyps;
    total_states_ += stats.num_states;
  }

  const FrameStats& last() const { return last_; }
  int32_t total_arc_hyps() const { return total_arc_hyps_; }
  int32_t total_states() const { return total_states_; }

 private:
  FrameStats last_;
  int32_t total_arc_hyps_ = 0;
  int32_t total_states_ = 0;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_FRAME_STATS_INSPECTOR_H_
