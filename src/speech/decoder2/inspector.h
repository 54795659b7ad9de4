#ifndef SPEECH_DECODER2_INSPECTOR_H_
#define SPEECH_DECODER2_INSPECTOR_H_

#include <cstdint>
#include <memory>
#include <string>
#include <utility>

#include "speech/decoder/common/registry.h"
#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/fst_search_options.h"

namespace speech_decoder {

// Watches one search: logs, counts or writes debug files, and never changes its course, except that
// it may wrap the backtrace to see the lattice.
class Inspector {
 public:
  virtual ~Inspector() = default;

  virtual void Initialize(const FstSearchParams& /*params*/) {}
  virtual void SetDecoderGraphInfo(const DecoderGraphInfo* /*info*/) {}
  virtual std::unique_ptr<Backtrace> CreateBacktrace(std::unique_ptr<Backtrace> backtrace) {
    return backtrace;
  }

  virtual void Reset() {}
  virtual void StartFrame(int32_t /*frame*/, int64_t /*time*/) {}

  // The walk over what survived the frame, made only when wanted.
  virtual bool WantsStates() const { return true; }
  virtual void InspectState(int32_t /*state*/) {}
  virtual void InspectStateHyp(float /*cost*/, const Trace* /*trace*/) {}
  virtual void InspectArc(const fst::StdArc& /*arc*/) {}
  virtual bool WantsEpsilonArcs() const { return false; }
  virtual void InspectEpsilonArc(const fst::StdArc& /*arc*/) {}
  // The token on the arc inspected last.
  virtual void InspectToken(float /*cost*/, const Trace* /*trace*/) {}

  virtual void InspectFrameStats(const FrameStats& /*stats*/) {}
  virtual void FinalizeFrame() {}
  virtual void FinalizeSearch() {}
};

// The inspectors by class name.
using InspectorRegistry = speech::Registry<std::string, Inspector>;

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INSPECTOR_H_
