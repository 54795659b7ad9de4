#ifndef SPEECH_DECODER2_INTERNAL_PROSPECTIVE_BACKTRACE_H_
#define SPEECH_DECODER2_INTERNAL_PROSPECTIVE_BACKTRACE_H_

#include <cstdint>
#include <vector>

#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/internal/prospective_reachability.h"
#include "speech/decoder2/rescored_word_lattice_backtrace.h"

namespace speech_decoder {

class DecoderGraphInfo;

// A rescored word lattice that also knows, for every token, where in the graph the words lie that
// its best history makes likely. A search space can ask for that to prune the others.
class ProspectiveBacktrace final : public Backtrace {
 public:
  // All three must outlive the backtrace.
  ProspectiveBacktrace(const RescoringComponents* rescoring, ProspectiveReachability* reachability,
                       const DecoderGraphInfo* decoder_graph);

  void Initialize(const FstSearchParams& params) override { lattice_.Initialize(params); }
  // For the finished lattice. Collections leave out only what no token needs.
  void SetLatticeBeam(float beam) override { lattice_.SetLatticeBeam(beam); }
  Trace* StartTrace(int32_t state) override;
  Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel, float arc_weight,
                float cost, int32_t frame) override;
  bool CreateLattice(const std::vector<Trace*>& finals,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) override {
    return lattice_.CreateLattice(finals, lattice);
  }
  void MarkActive(Trace* trace) override;
  void Sweep(float beam) override;
  void Clear() override;
  int32_t NumTraces() const override { return lattice_.NumTraces(); }

  bool UsesProspectivePruning() const override;
  bool IsProspective(const Trace* trace, int32_t state) const override;

 private:
  using ProspectiveTrace = RescoredWordLatticeBacktrace::RescoredTrace;

  const DecoderGraphInfo* const decoder_graph_;
  RescoredWordLatticeBacktrace lattice_;
  ProspectiveReachability* const reachability_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_PROSPECTIVE_BACKTRACE_H_
