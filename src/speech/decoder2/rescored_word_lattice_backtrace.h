#ifndef SPEECH_DECODER2_RESCORED_WORD_LATTICE_BACKTRACE_H_
#define SPEECH_DECODER2_RESCORED_WORD_LATTICE_BACKTRACE_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/inlined_vector.h"
#include "speech/decoder2/backtrace.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/internal/trace_pool.h"
#include "speech/decoder2/internal/word_lattice_construction.h"

namespace speech_decoder {

struct ProspectiveSet;
class RescoringComponents;

// Keeps a word lattice in which a language model has weighed every word once more. The best few
// histories of a token stay. They are told apart by their words: all that the model knows nothing
// of end in one of its states, and only one of them would ever stay.
//
// Most steps bring no word and leave the histories as they are. The trace after one shares those of
// its predecessor, the last trace with histories of its own, and only knows what was paid since. It
// gets its own when another or a cheaper way leads to it, or when the lattice is made. Late ones
// may still join the predecessor's (see Trace); `version` counts these changes, and a trace that
// last saw an older one has news to pass on.
class RescoredWordLatticeBacktrace final : public Backtrace {
 public:
  struct History {
    WordLatticeState* state;  // in the lattice; its costs are those of the history
    uint64_t words;           // a hash of them
    int32_t lm_state;
    float word_graph_cost;  // what the word that has begun has cost so far
  };
  using Histories = absl::InlinedVector<History, 2>;

  // Has either histories of its own or a predecessor that has some.
  struct RescoredTrace : Trace {
    bool HasLatticeStates() const { return predecessor == nullptr; }

    Histories histories;
    RescoredTrace* predecessor = nullptr;
    LatticeCosts since_predecessor;
    int32_t version = 0;  // of the histories, its own or those of the predecessor when last seen

    ProspectiveSet* prospective = nullptr;  // for ProspectiveBacktrace
  };

  // `rescoring`, which may be null, must outlive the backtrace.
  explicit RescoredWordLatticeBacktrace(const RescoringComponents* rescoring)
      : rescoring_(rescoring) {}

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
  struct Step {
    int32_t ilabel;
    int32_t olabel;
    LatticeCosts costs;  // since the histories that it starts from
  };

  void GiveOwnHistories(RescoredTrace* trace);
  // Whether the best history is better than what the trace had.
  static bool TakeBestCosts(RescoredTrace* trace);

  // Leads a history on to a place, unless others there are better.
  void TakeStep(const History& from, const Step& step, RescoredTrace* trace);
  // Weighs the word of a step anew and answers the model's next state.
  int32_t Rescore(const History& from, const Step& step, LatticeCosts* costs) const;
  // The place of a history with these words and this cost; null when there is none.
  History* FindPlace(uint64_t words, const LatticeCosts& costs, RescoredTrace* trace);

  const RescoringComponents* const rescoring_;
  size_t num_word_tokens_ = 1;
  WordLatticeBacktraceParams params_;
  TracePool<RescoredTrace> traces_;
  std::unique_ptr<WordLatticeConstruction> construction_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_RESCORED_WORD_LATTICE_BACKTRACE_H_
