#ifndef SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_
#define SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_

#include <fst/mutable-fst.h>

#include <vector>

#include "speech/decoder2/costs.h"
#include "speech/decoder2/internal/word_lattice_construction.h"
#include "speech/portable/fst/lattice_arc.h"

namespace speech_decoder {

class WordLatticeBacktraceParams;

// Turns the paths of a lattice under construction that lead to some final states into an FST. Used
// once, while the construction stays as it is.
class WordLatticeGenerator {
 public:
  struct Final {
    WordLatticeState* state;
    LatticeCosts costs;  // what ending there adds
  };

  void AddFinal(WordLatticeState* state, const LatticeCosts& costs = {});

  // The lattice cleaned up as the parameters say; `lattice_beam` is used when they give no beam.
  // False, and the lattice is untouched, when no path was added.
  bool Finish(const WordLatticeBacktraceParams& params, float lattice_beam,
              fst::MutableFst<fst::StdLatticeArc>* lattice);

  // The lattice as it was built.
  bool Finish(fst::MutableFst<fst::StdLatticeArc>* lattice);

 private:
  // Leaves out what costs `beam` more than the best path.
  template <typename Arc>
  bool Build(float beam, bool remove_epsilon, fst::MutableFst<Arc>* lattice);

  std::vector<Final> finals_;
  WordLatticeSearch search_;
  float best_cost_ = kImpossible;
};

}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_INTERNAL_WORD_LATTICE_GENERATOR_H_
