#include <algorithm>
#include <string_view>

#include "absl/strings/str_format.h"
#include "base/logging.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

// Counts states, arcs and tokens.
class BasicInspector : public Inspector {
 public:
  void Reset() override {
    states_ = arcs_ = tokens_ = active_tokens_ = Counter();
    num_frames_ = 0;
  }
  void StartFrame(int32_t frame, int64_t time) override {
    frame_ = frame;
    time_ = time;
    ++num_frames_;
  }
  void InspectState(int32_t /*state*/) override { ++states_.current; }
  void InspectArc(const fst::StdArc& /*arc*/) override { ++arcs_.current; }
  void InspectToken(float /*cost*/, const Trace* trace) override {
    ++tokens_.current;
    if (trace != nullptr) ++active_tokens_.current;
  }
  void FinalizeFrame() override {
    VLOG(3) << absl::StrFormat("frame = %d time = %d: states=%d arcs=%d tokens=%d active=%d",
                               frame_, time_, states_.current, arcs_.current, tokens_.current,
                               active_tokens_.current);
    for (Counter* counter : {&states_, &arcs_, &tokens_, &active_tokens_}) counter->EndFrame();
  }
  void FinalizeSearch() override {
    if (states_.sum < 1 || num_frames_ < 2) return;
    LOG(INFO) << "# frames: " << num_frames_;
    Report("states", states_);
    Report("arcs", arcs_);
    Report("tokens", tokens_);
    Report("active tokens", active_tokens_);
  }

 private:
  struct Counter {
    void EndFrame() {
      max = std::max(max, current);
      sum += current;
      current = 0;
    }

    int32_t sum = 0;
    int32_t max = 0;
    int32_t current = 0;  // in this frame
  };

  void Report(std::string_view name, const Counter& counter) const {
    LOG(INFO) << name << ": avg=" << static_cast<float>(counter.sum) / num_frames_
              << " max=" << counter.max;
  }

  int32_t frame_ = -1;
  int64_t time_ = -1;
  Counter states_;
  Counter arcs_;
  Counter tokens_;
  Counter active_tokens_;  // with a history
  int32_t num_frames_ = 0;
};

const bool kRegistered = InspectorRegistry::Get().RegisterClass<BasicInspector>("BasicInspector");

}  // namespace
}  // namespace speech_decoder
