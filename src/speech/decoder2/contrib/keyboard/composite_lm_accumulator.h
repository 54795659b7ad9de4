#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_ACCUMULATOR_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_ACCUMULATOR_H_

#include <fst/accumulator.h>

#include <memory>
#include <utility>

#include "speech/decoder2/contrib/keyboard/composite_lm.h"

namespace speech_decoder {
namespace keyboard {

// Sums weights of a CompositeLmFst's arcs with the stored sums of its main model alone. At the
// unigram state the composite has arcs of its own in front, so the positions there are shifted.
class CompositeLmAccumulator : public fst::FastLogAccumulator<fst::StdArc> {
 public:
  using Base = fst::FastLogAccumulator<fst::StdArc>;

  CompositeLmAccumulator() = default;
  explicit CompositeLmAccumulator(std::shared_ptr<fst::FastLogAccumulatorData> data)
      : Base(std::move(data)) {}
  CompositeLmAccumulator(const CompositeLmAccumulator& other, bool safe = false)
      : Base(other, safe),
        unigram_state_(other.unigram_state_),
        num_entry_arcs_(other.num_entry_arcs_) {}

  void SetState(StateId s) {
    shift_ = s == unigram_state_ ? num_entry_arcs_ : 0;
    Base::SetState(s);
  }

  using Base::Sum;
  template <typename ArcIter>
  Weight Sum(Weight w, ArcIter* arcs, ssize_t begin, ssize_t end) const {
    if (shift_ == 0) return Base::Sum(w, arcs, begin, end);
    ShiftedIterator<ArcIter> shifted{arcs, shift_};
    return Base::Sum(w, &shifted, begin - shift_, end - shift_);
  }

  void Init(const fst::Fst<fst::StdArc>& lm, bool copy = false) {
    const auto* composite = dynamic_cast<const fst::CompositeLmFst*>(&lm);
    if (composite == nullptr) {
      Base::Init(lm, copy);
      return;
    }
    unigram_state_ = composite->unigram_state();
    num_entry_arcs_ = composite->NumEntryArcs();
    // Sums that nobody has made yet are the main model's, too.
    const fst::Fst<fst::StdArc>& main_lm = composite->main_lm();
    if (GetData()->NumPositions() == 0) Base::Init(main_lm, copy);
  }

 private:
  template <typename ArcIter>
  struct ShiftedIterator {
    void Seek(ssize_t position) { arcs->Seek(position + shift); }
    void Next() { arcs->Next(); }
    const fst::StdArc& Value() const { return arcs->Value(); }
    ArcIter* arcs;
    ssize_t shift;
  };

  StateId unigram_state_ = fst::kNoStateId;
  ssize_t num_entry_arcs_ = 0;
  ssize_t shift_ = 0;  // at the current state
};

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_COMPOSITE_LM_ACCUMULATOR_H_
