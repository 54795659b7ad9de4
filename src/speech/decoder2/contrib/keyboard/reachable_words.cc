#include "speech/decoder2/contrib/keyboard/reachable_words.h"

#include <fst/expanded-fst.h>

#include <type_traits>
#include <utility>

#include "base/logging.h"
#include "speech/decoder2/contrib/keyboard/lookahead_fst_visitor.h"

namespace speech_decoder {
namespace keyboard {
namespace internal {

using LmFst = fst::Fst<fst::StdArc>;

// The word labels that each lexicon state reaches, whatever form they are stored in.
class ReachableDataInterface {
 public:
  virtual ~ReachableDataInterface() = default;
  virtual int32_t NumReachable(int32_t lexicon_state) const = 0;
  // `sorted`: the arcs of the language model are, by label.
  virtual bool AddReachable(const LmFst& lm, bool sorted, int32_t lexicon_state, int32_t lm_state,
                            const NbestRecord& costs, NbestWords* nbest,
                            bool want_next_state) const = 0;
};

namespace {

// Moves to the first arc with this label or a higher one.
void SeekLabel(int32_t label, size_t num_arcs, fst::ArcIterator<LmFst>* arcs) {
  size_t first = 0;
  while (num_arcs > 0) {
    const size_t half = num_arcs / 2;
    arcs->Seek(first + half);
    if (arcs->Value().ilabel < label) {
      first += half + 1;
      num_arcs -= half + 1;
    } else {
      num_arcs = half;
    }
  }
  arcs->Seek(first);
}

template <typename Data>
class ReachableData : public ReachableDataInterface {
 public:
  explicit ReachableData(std::shared_ptr<Data> data) : data_(std::move(data)) {}

  int32_t NumReachable(int32_t lexicon_state) const override {
    return data_->GetIntervalSet(lexicon_state).Count();
  }

  bool AddReachable(const LmFst& lm, bool sorted, int32_t lexicon_state, int32_t lm_state,
                    const NbestRecord& costs, NbestWords* nbest,
                    bool want_next_state) const override {
    const auto& labels = data_->GetIntervalSet(lexicon_state);
    const size_t num_arcs = lm.NumArcs(lm_state);
    const uint8_t flags = fst::kArcILabelValue | fst::kArcOLabelValue | fst::kArcWeightValue |
                          (want_next_state ? fst::kArcNextStateValue : 0);
    bool taken = false;
    const auto offer = [&](const fst::StdArc& arc) {
      if (arc.ilabel == 0 || arc.olabel == 0 || arc.weight == fst::StdArc::Weight::Zero()) return;
      NbestRecord word = costs;
      word.cost += arc.weight.Value();
      if (nbest->IsTooBad(word)) return;
      word.graph_cost += arc.weight.Value();
      if (want_next_state) word.next_state = arc.nextstate;
      taken |= nbest->Insert(arc.olabel, word);
    };
    fst::ArcIterator<LmFst> arcs(lm, lm_state);
    if (!sorted || num_arcs <= static_cast<size_t>(labels.Size())) {
      arcs.SetFlags(flags, fst::kArcValueFlags);
      for (; !arcs.Done(); arcs.Next()) {
        if (labels.Member(arcs.Value().ilabel)) offer(arcs.Value());
      }
      return taken;
    }
    for (int32_t i = 0; i < labels.Size(); ++i) {
      const auto& interval = labels.Intervals()[i];
      arcs.SetFlags(fst::kArcILabelValue, fst::kArcValueFlags);
      SeekLabel(interval.begin, num_arcs, &arcs);
      arcs.SetFlags(flags, fst::kArcValueFlags);
      for (; !arcs.Done() && arcs.Value().ilabel < interval.end; arcs.Next()) offer(arcs.Value());
    }
    return taken;
  }

 private:
  const std::shared_ptr<Data> data_;
};

}  // namespace
}  // namespace internal

namespace {

std::unique_ptr<internal::ReachableDataInterface> MakeData(const fst::Fst<fst::StdArc>& lexicon) {
  std::unique_ptr<internal::ReachableDataInterface> data;
  VisitLookAheadFst(lexicon, [&data](const auto& fst) {
    auto labels = ReachableLabels(fst);
    if (labels == nullptr) {
      LOG(ERROR) << "No MatcherData";
      return;
    }
    using Labels = typename std::decay_t<decltype(fst)>::MatcherData;
    data = std::make_unique<internal::ReachableData<Labels>>(std::move(labels));
  });
  if (data == nullptr) LOG(ERROR) << "Invalid lexicon FST: " << lexicon.Type();
  return data;
}

}  // namespace

ReachableWords::ReachableWords(const fst::Fst<fst::StdArc>& lexicon,
                               const fst::Fst<fst::StdArc>& lm)
    : lm_(lm.Copy()),
      lm_is_sorted_(lm_->Properties(fst::kILabelSorted, true) != 0),
      data_(MakeData(lexicon)) {
  if (!lm_is_sorted_) LOG(ERROR) << "cannot match on input labels of LM FST";
  num_reachable_ = NumReachable(lexicon.Start());
  lm_num_states_ = fst::CountStates(*lm_);
}

ReachableWords::~ReachableWords() = default;

bool ReachableWords::IsValid() const {
  if (data_ == nullptr) {
    LOG(ERROR) << "No interval sets";
    return false;
  }
  if (num_reachable_ == 0) {
    LOG(ERROR) << "No reachable labels";
    return false;
  }
  if (lm_->Start() == fst::kNoStateId || lm_num_states_ == 0) {
    LOG(ERROR) << "Empty LM";
    return false;
  }
  return true;
}

int32_t ReachableWords::NumReachable(int32_t lexicon_state) const {
  if (lexicon_state == fst::kNoStateId || data_ == nullptr) return 0;
  return data_->NumReachable(lexicon_state);
}

bool ReachableWords::AddReachable(int32_t lexicon_state, int32_t lm_state, const NbestRecord& costs,
                                  NbestWords* nbest, bool want_next_state) {
  if (data_ == nullptr || lm_state >= lm_num_states_) return false;
  return data_->AddReachable(*lm_, lm_is_sorted_, lexicon_state, lm_state, costs, nbest,
                             want_next_state);
}

}  // namespace keyboard
}  // namespace speech_decoder
