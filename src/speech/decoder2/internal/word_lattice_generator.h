#ifndef SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_
#define SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_

#include <fst/mutable-fst.h>

#include <utility>
#include <vector>

#include "speech/decoder2/internal/word_lattice_construction.h"
#include "speech/portable/fst/lattice_arc.h"

namespace speech_decoder {

class WordLatticeBacktraceParams;

// Turns the paths of a lattice under construction that lead to some final states into an FST. Used
// once, while the construction stays as it is.
class WordLatticeGenerator {
 public:
  using State = WordLatticeConstruction::State;

  WordLatticeGenerator() = default;
  ~WordLatticeGenerator();
  WordLatticeGenerator(const WordLatticeGenerator&) = delete;
  WordLatticeGenerator& operator=(const WordLatticeGenerator&) = delete;

  // `costs`: what ending there adds.
  void AddFinal(State* state, const LatticeCosts& costs = {});

  // The lattice cleaned up as the parameters say; `lattice_beam` is used when they give no beam.
  // False, and the lattice is untouched, when no path was added.
  bool Finish(const WordLatticeBacktraceParams& params, float lattice_beam,
              fst::MutableFst<fst::StdLatticeArc>* lattice) const;

  // The lattice as it was built.
  bool FinishAsIs(fst::MutableFst<fst::StdLatticeArc>* lattice) const;

 private:
  void NumberStates(State* last);

  template <typename Arc>
  bool Build(fst::MutableFst<Arc>* lattice) const;

  std::vector<State*> states_;  // by number: every state after those that lead to it
  std::vector<std::pair<State*, LatticeCosts>> finals_;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_
