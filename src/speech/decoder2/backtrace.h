#ifndef SPEECH_DECODER2_BACKTRACE_H_
#define SPEECH_DECODER2_BACKTRACE_H_

#include <fst/mutable-fst.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "speech/decoder2/costs.h"
#include "speech/portable/fst/lattice_arc.h"

namespace speech_decoder {

class FstSearchParams;
struct FstSearchOptions;

// What every record of a token's history begins with. Each step of a token has one, linked to the
// one before; the backtrace that made it owns it and adds fields of its own.
//
// Where tokens meet, only the cheapest goes on, but the trace may keep the histories of the others,
// for the lattice. One may arrive late, when the arcs without a key that lead on from there have
// been passed in this frame. It makes nothing cheaper, so the search would leave it at that, and
// the traces behind those arcs would miss it. `has_news` tells the search to pass them once more.
struct Trace {
  int32_t frame = 0;         // where the step ends
  bool marked = false;       // seen by the running collection
  bool has_news = false;     // histories came or became cheaper: steps from here are due again
  float cost = kImpossible;  // of the best history found so far
  float graph_cost = 0;      // the part of it that arc weights make up
  Trace* prev = nullptr;     // null for the trace that starts the search
  int32_t ilabel = -1;       // of the step from `prev`
  int32_t olabel = -1;
};

// Keeps the history of every token of a search and turns those of the final tokens into a lattice.
// The response type of the search parameters chooses the kind. One search uses it, on one thread.
class Backtrace {
 public:
  virtual ~Backtrace() = default;

  virtual void Initialize(const FstSearchParams& /*params*/) {}
  virtual void SetLatticeBeam(float beam) { lattice_beam_ = beam; }
  float lattice_beam() const { return lattice_beam_; }

  // The trace of the token that starts the search.
  virtual Trace* StartTrace(int32_t state) = 0;

  // A token with the trace `prev` takes a step to a place that already holds the trace `existing`
  // (null: a new place) and then has the total cost `cost`. Returns the trace that the place keeps.
  virtual Trace* Extend(Trace* prev, Trace* existing, int32_t ilabel, int32_t olabel,
                        float arc_weight, float cost, int32_t frame) = 0;
  virtual void EndFrame() {}

  // False, and the lattice is untouched, when there is nothing to make one from.
  virtual bool CreateLattice(const std::vector<Trace*>& finals,
                             fst::MutableFst<fst::StdLatticeArc>* lattice) = 0;

  // Collection: the traces of all surviving tokens are marked, then the others are freed.
  virtual void MarkActive(Trace* trace) = 0;
  virtual void Sweep(float beam) = 0;
  virtual void Clear() = 0;
  virtual int32_t NumTraces() const = 0;

  virtual bool UsesProspectivePruning() const { return false; }
  virtual bool IsProspective(const Trace* /*trace*/, int32_t /*state*/) const { return false; }

 private:
  float lattice_beam_ = kImpossible;
};

// Registers a factory for a response type; false when it is taken. For static initialisers.
using BacktraceFactory = std::unique_ptr<Backtrace> (*)(const FstSearchOptions&);
bool RegisterBacktrace(int32_t response_type, BacktraceFactory factory);

// The backtrace for the response type of the parameters; null for an unknown one.
std::unique_ptr<Backtrace> CreateBacktrace(const FstSearchParams& params,
                                           const FstSearchOptions& options);

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_BACKTRACE_H_
