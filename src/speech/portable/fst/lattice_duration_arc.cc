/*
 * Computes the best distance from the start to each state and uses its duration as the start frame
 * of the arcs that leave the state. States keep their numbers, so that arcs can be copied with
 * their targets unchanged.
 */
#include "speech/portable/fst/lattice_duration_arc.h"

#include <fst/shortest-distance.h>

#include <memory>
#include <vector>

#include "base/logging.h"

namespace speech {

void ConvertToFrames(const fst::Fst<LatticeDurationArc>& durations,
                     fst::MutableFst<fst::StdLatticeArc>* lattice) {
  using Weight = LatticeDurationArc::Weight;
  constexpr float kDelta = 1e-6f;
  std::vector<Weight> distance;
  // Plus picks one whole weight, so each distance carries the duration of the cheapest path.
  fst::ShortestDistance(durations, &distance, /*reverse=*/false, kDelta);

  lattice->DeleteStates();
  // All states must exist before arcs are added, as an arc may lead to a later state.
  for (fst::StateIterator<fst::Fst<LatticeDurationArc>> states(durations); !states.Done();
       states.Next()) {
    lattice->AddState();
  }
  lattice->SetStart(durations.Start());
  for (int s = 0; s < lattice->NumStates(); ++s) {
    // The distances end at the last state that can be reached.
    const int32_t start = static_cast<size_t>(s) < distance.size() ? distance[s].duration : 0;
    lattice->ReserveArcs(s, durations.NumArcs(s));
    for (fst::ArcIterator<fst::Fst<LatticeDurationArc>> arcs(durations, s); !arcs.Done();
         arcs.Next()) {
      const LatticeDurationArc& arc = arcs.Value();
      // An unreachable state before the last reachable one has distance Zero, whose duration is
      // the int32 maximum; the sum then wraps around.
      const fst::StdLatticeWeight weight(arc.weight.value1.Value(), arc.weight.value2.Value(),
                                         start, internal::AddDurations(start, arc.weight.duration));
      lattice->AddArc(s, {arc.ilabel, arc.olabel, weight, arc.nextstate});
    }
    // Only the costs of a final weight are kept; its duration is dropped.
    const Weight final = durations.Final(s);
    if (final != Weight::Zero()) {
      lattice->SetFinal(s, {final.value1.Value(), final.value2.Value()});
    }
  }
}

}  // namespace speech
