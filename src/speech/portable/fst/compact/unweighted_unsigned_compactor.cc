/*
 * Decides whether an FST can be packed by the compactor without loss, and names the compactor's
 * type. The check walks every arc of every state and stops with an ERROR line at the first one
 * that does not fit.
 */
#include "speech/portable/fst/compact/unweighted_unsigned_compactor.h"

#include "base/logging.h"

namespace speech {

bool UnweightedUnsignedCompactor::Compatible(const fst::Fst<Arc>& fst) const {
  if (!fst.Properties(fst::kUnweighted, true)) {
    LOG(ERROR) << "Weighted FST is not supported";
    return false;
  }
  for (fst::StateIterator<fst::Fst<Arc>> states(fst); !states.Done(); states.Next()) {
    for (fst::ArcIterator<fst::Fst<Arc>> arcs(fst, states.Value()); !arcs.Done(); arcs.Next()) {
      const Arc& arc = arcs.Value();
      // The cast turns negative labels into huge ones, so one comparison rejects both ends: -1
      // becomes 4294967295. The largest label accepted is 65534.
      if (static_cast<uint32_t>(arc.ilabel) >= kFinal) {
        LOG(ERROR) << "Invalid ilabel: " << arc.ilabel;
        return false;
      }
      if (arc.olabel < 0) {
        LOG(ERROR) << "Invalid olabel: " << arc.olabel;
        return false;
      }
      if (arc.nextstate == fst::kNoStateId) {
        LOG(ERROR) << "Invalid nextstate: " << arc.nextstate;
        return false;
      }
    }
  }
  return true;
}

const std::string& UnweightedUnsignedCompactor::Type() {
  // Never deleted, so the reference stays valid while other static objects are destroyed.
  static const std::string* const type = new std::string("unweighted-unsigned");
  return *type;
}

}  // namespace speech
