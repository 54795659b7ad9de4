#include <string>
#include <vector>

#include "absl/strings/str_format.h"
#include "base/logging.h"
#include "speech/decoder2/costs.h"
#include "speech/decoder2/fst_search_result.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

// Logs the path of the cheapest hypothesis of each frame.
class BestPathInspector : public Inspector {
 public:
  void StartFrame(int32_t frame, int64_t /*time*/) override {
    frame_ = frame;
    best_trace_ = nullptr;
    best_cost_ = kImpossible;
  }
  void InspectStateHyp(float cost, const Trace* trace) override {
    if (trace == nullptr || !(cost < best_cost_)) return;
    best_trace_ = trace;
    best_cost_ = cost;
  }
  void InspectToken(float cost, const Trace* trace) override { InspectStateHyp(cost, trace); }
  void FinalizeFrame() override {
    std::vector<Segment> path;
    if (best_trace_ == nullptr || !CollectSegments(best_trace_, &path)) return;
    std::string text;
    for (const Segment& step : path) {
      absl::StrAppendFormat(&text, "([%d, %d], %d, %d, %f, %f) ", step.start_frame, step.end_frame,
                            step.ilabel, step.olabel, step.input_cost, step.graph_cost);
    }
    LOG(INFO) << "frame: " << frame_;
    LOG(INFO) << "best path: " << text;
  }

 private:
  int32_t frame_ = -1;
  const Trace* best_trace_ = nullptr;
  float best_cost_ = kImpossible;
};

const bool kRegistered =
    InspectorRegistry::Get().RegisterClass<BestPathInspector>("BestPathInspector");

}  // namespace
}  // namespace speech_decoder
