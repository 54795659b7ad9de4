/*
 * Writes a log line for each frame, state hypothesis, arc and token it is shown. InspectState only
 * remembers the state, and the later hypothesis and arc lines print it, so it has to be called
 * before them.
 */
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
  void InspectArc(const fst::StdArc& arc) override { LogArc("arc", arc); }
  bool WantsEpsilonArcs() const override { return true; }
  void InspectEpsilonArc(const fst::StdArc& arc) override { LogArc("epsilon arc", arc); }
  void InspectToken(float cost, const Trace* /*trace*/) override {
    LOG(INFO) << "token: cost=" << cost;
  }

 private:
  // Ordinary and epsilon arcs share one format and differ in the leading word. The source state
  // comes from state_, because an arc knows only its destination.
  void LogArc(const char* kind, const fst::StdArc& arc) const {
    LOG(INFO) << kind << ": state=" << state_ << " i=" << arc.ilabel << " o=" << arc.olabel
              << " w=" << arc.weight.Value() << " n=" << arc.nextstate;
  }

  // Printed as 0 until a state has been inspected.
  int32_t state_ = 0;
};

const bool kRegistered =
    InspectorRegistry::Get().RegisterClass<VerboseInspector>("VerboseInspector");

}  // namespace
}  // namespace speech_decoder
