/*
 * Turns back-linked traces into a lattice and decides what a new trace links to. Costs in a trace
 * are cumulative, so an arc's weight is the difference between two linked traces, even where steps
 * between them were skipped. The two backtraces share the lattice code and differ in how they
 * link.
 */
#include "speech/decoder2/one_best_backtrace.h"

#include <memory>

#include "absl/container/flat_hash_map.h"
#include "base/logging.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace speech_decoder {
namespace {

template <typename T>
std::unique_ptr<Backtrace> Make(const FstSearchOptions&) {
  return std::make_unique<T>();
}

const bool kRegistered[] = {
    RegisterBacktrace(FstSearchParams::ONEBEST_PHONEME, &Make<OneBestPhoneBacktrace>),
    RegisterBacktrace(FstSearchParams::ONEBEST_WORD, &Make<OneBestWordBacktrace>),
};

// Adds the best paths into final traces to a lattice, common beginnings once.
class BestPathLattice {
 public:
  explicit BestPathLattice(fst::MutableFst<fst::StdLatticeArc>* lattice) : lattice_(lattice) {}

  void AddPath(const Trace* trace) {
    bool added;
    int state = StateOf(trace, &added);
    // A final trace that an earlier path ran through becomes final here and needs no new arcs.
    lattice_->SetFinal(state, fst::StdLatticeWeight::One());
    // Stops once a predecessor already had a state, because the path that added it goes on from
    // there. The arc from that shared state is still added.
    while (added && trace->prev != nullptr) {
      const Trace* const prev = trace->prev;
      const int prev_state = StateOf(prev, &added);
      // If cost goes from 5 to 7.5 and graph cost from 2 to 3, the graph part is 1 and the input
      // part 1.5.
      const float graph_cost = trace->graph_cost - prev->graph_cost;
      const fst::StdLatticeWeight weight((trace->cost - prev->cost) - graph_cost, graph_cost,
                                         prev->frame, trace->frame);
      lattice_->AddArc(prev_state, {trace->ilabel, trace->olabel, weight, state});
      trace = prev;
      state = prev_state;
    }
    if (added && trace->frame == 0) lattice_->SetStart(state);
  }

 private:
  int StateOf(const Trace* trace, bool* added) {
    const auto found = states_.try_emplace(trace, 0);
    *added = found.second;
    if (*added) found.first->second = lattice_->AddState();
    return found.first->second;
  }

  fst::MutableFst<fst::StdLatticeArc>* const lattice_;
  absl::flat_hash_map<const Trace*, int> states_;
};

}  // namespace

bool OneBestBacktrace::CreateLattice(const std::vector<Trace*>& finals,
                                     fst::MutableFst<fst::StdLatticeArc>* lattice) {
  CHECK(lattice != NULL);
  if (finals.empty() || traces_.Size() == 0) return false;
  BestPathLattice paths(lattice);
  for (const Trace* s : finals) {
    CHECK(s != nullptr);
    paths.AddPath(s);
  }
  return true;
}

Trace* OneBestPhoneBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel,
                                     float arc_weight, float cost, int32_t frame) {
  return Improve(existing, prev, ilabel, olabel, prev->graph_cost + arc_weight, cost, frame);
}

Trace* OneBestWordBacktrace::Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel,
                                    float arc_weight, float cost, int32_t frame) {
  // A wordless `prev` is bypassed unless it is the start. Its own link was chosen by the same
  // rule, so one step back is enough. Its graph cost still goes into the sum.
  const bool has_word = prev->olabel != 0 || prev->prev == nullptr;
  return Improve(existing, has_word ? prev : prev->prev, ilabel, olabel,
                 prev->graph_cost + arc_weight, cost, frame);
}

}  // namespace speech_decoder
