#ifndef SPEECH_DECODER2_ONE_BEST_BACKTRACE_H_
#define SPEECH_DECODER2_ONE_BEST_BACKTRACE_H_

#include <vector>

#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/internal/trace_pool.h"

namespace speech_decoder {

// Keeps the best history of every token and nothing else. Its lattice is the union of the best
// paths into each final token.
class OneBestBacktrace : public Backtrace {
 public:
  Trace* StartTrace(int32_t /*state*/) override { return traces_.New(0); }
  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override;
  void MarkActive(Trace* trace) override { traces_.Mark(trace); }
  void Sweep(float /*beam*/) override { traces_.Sweep(); }
  void Clear() override { traces_.Clear(); }
  int32_t NumTraces() const override { return traces_.Size(); }

 protected:
  // The trace of a place after a step with these costs and labels, linked to `link`.
  Trace* Improve(Trace* existing, Trace* link, int32_t ilabel, int32_t olabel, float graph_cost,
                 float cost, int32_t frame) {
    Trace* const trace = existing != nullptr ? existing : traces_.New(frame);
    if (trace->cost > cost) {
      trace->cost = cost;
      trace->graph_cost = graph_cost;
      trace->prev = link;
      trace->ilabel = ilabel;
      trace->olabel = olabel;
    }
    return trace;
  }

 private:
  TracePool<Trace> traces_;
};

// Every step counts.
class OneBestPhoneBacktrace final : public OneBestBacktrace {
 public:
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override;
};

// Only steps with a word, and the last one, stay in a history.
class OneBestWordBacktrace final : public OneBestBacktrace {
 public:
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_ONE_BEST_BACKTRACE_H_
