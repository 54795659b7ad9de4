#ifndef SPEECH_DECODER2_WORD_LATTICE_BACKTRACE_H_
#define SPEECH_DECODER2_WORD_LATTICE_BACKTRACE_H_

#include <memory>
#include <vector>

#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/internal/trace_pool.h"
#include "speech/decoder2/internal/word_lattice_construction.h"

namespace speech_decoder {

// Keeps a word lattice beside the best history of every token: where histories meet, all of them
// stay. Each word makes a lattice state; on request each input label does.
class WordLatticeBacktrace final : public Backtrace {
 public:
  void Initialize(const FstSearchParams& params) override;
  Trace* StartTrace(int32_t state) override;
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override;
  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override;
  void MarkActive(Trace* trace) override;
  void Sweep(float beam) override;
  void Clear() override;
  int32_t NumTraces() const override { return traces_.Size(); }

 private:
  struct WordTrace : Trace {
    // Its own, or that of the nearest trace before it that has one.
    WordLatticeState* lattice_state = nullptr;
    bool has_own_state = false;
  };

  void GiveOwnState(WordTrace* trace);

  WordLatticeBacktraceParams params_;
  TracePool<WordTrace> traces_;
  std::unique_ptr<WordLatticeConstruction> construction_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_WORD_LATTICE_BACKTRACE_H_
