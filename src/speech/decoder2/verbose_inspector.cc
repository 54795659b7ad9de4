#include "base/logging.h"
#include "speech/decoder2/inspector.h"

namespace speech_decoder {
namespace {

// Logs all there is.
class VerboseInspector : public Inspector {
 public:
  void StartFrame(int32_t frame, int64_t /*time*/) override { LOG(INFO) << "*** frame=" << frame; }
  bool WantsStates() const override { return true; }
  void InspectState(int32_t state) override { state_ = state; }
  void InspectStateHyp(float cost, const Trace* /*trace*/) override {
    LOG(INFO) << "state hyp: state=" << state_ << " path_cost=" << cost;
  }
  void InspectArc(int32_t /*arc_index*/, int32_t ilabel, int32_t olabel, float weight,
                  int32_t nextstate, bool /*flag*/) override {
    LOG(INFO) << "arc: state=" << state_ << " i=" << ilabel << " o=" << olabel << " w=" << weight
              << " n=" << nextstate;
  }
  bool WantsEpsilonArcs() const override { return true; }
  void InspectEpsilonArc(int32_t /*arc_index*/, int32_t ilabel, int32_t olabel, float weight,
                         int32_t nextstate) override {
    LOG(INFO) << "epsilon arc: state=" << state_ << " i=" << ilabel << " o=" << olabel
              << " w=" << weight << " n=" << nextstate;
  }
  bool WantsTokenCosts() const override { return true; }
  void InspectToken(float cost, const Trace* /*trace*/) override {
    LOG(INFO) << "token: cost=" << cost;
  }

 private:
  int32_t state_ = 0;
};

const bool kRegistered =
    InspectorRegistry::Get().RegisterClass<VerboseInspector>("VerboseInspector");

}  // namespace
}  // namespace speech_decoder
