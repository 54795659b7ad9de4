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
using LmMatcher = fst::MatcherBase<fst::StdArc>;

// The word labels that each lexicon state reaches, whatever form they are stored in.
class ReachableDataInterface {
 public:
  virtual ~ReachableDataInterface() = default;
  virtual int32_t NumReachable(int32_t lexicon_state) const = 0;
  virtual bool AddReachable(const LmFst& lm, int32_t lexicon_state, int32_t lm_state,
                            const NbestRecord& costs, LmMatcher* matcher, NbestWords* nbest,
                            bool want_next_state) const = 0;
};

namespace {

bool Offer(const fst::StdArc& arc, NbestRecord costs, int32_t next_state, NbestWords* nbest) {
  costs.cost += arc.weight.Value();
  costs.graph_cost += arc.weight.Value();
  costs.next_state = next_state;
  return nbest->Insert(arc.olabel, costs);
}

// Looking labels up costs a binary search for each, going through the arcs one test for each.
bool ScansArcs(int64_t num_arcs, int64_t num_labels) {
  if (num_arcs == 1) return true;
  int log2 = 0;
  for (int64_t n = num_arcs; n > 1; n /= 2) ++log2;
  return num_labels >= 32 * num_arcs / log2;
}

template <typename Data>
class ReachableData : public ReachableDataInterface {
 public:
  explicit ReachableData(std::shared_ptr<Data> data) : data_(std::move(data)) {}

  int32_t NumReachable(int32_t lexicon_state) const override {
    return data_->GetIntervalSet(lexicon_state).Count();
  }

  bool AddReachable(const LmFst& lm, int32_t lexicon_state, int32_t lm_state,
                    const NbestRecord& costs, LmMatcher* matcher, NbestWords* nbest,
                    bool want_next_state) const override {
    const size_t num_arcs = lm.NumArcs(lm_state);
    if (num_arcs == 0) return false;
    const auto& labels = data_->GetIntervalSet(lexicon_state);
    const auto* const intervals = labels.Intervals();
    int64_t num_labels = 0;  // not labels.Count(): a damaged file may say less than there are
    for (int32_t i = 0; i < labels.Size(); ++i) {
      num_labels += int64_t{intervals[i].end} - intervals[i].begin;
    }
    bool taken = false;
    if (matcher == nullptr || ScansArcs(num_arcs, num_labels)) {
      fst::ArcIterator<LmFst> arcs(lm, lm_state);
      const uint8_t flags = fst::kArcILabelValue | fst::kArcOLabelValue | fst::kArcWeightValue |
                            (want_next_state ? fst::kArcNextStateValue : 0);
      arcs.SetFlags(flags, fst::kArcValueFlags);
      for (; !arcs.Done(); arcs.Next()) {
        const fst::StdArc& arc = arcs.Value();
        if (arc.ilabel == 0 || arc.olabel == 0 || !labels.Member(arc.ilabel)) continue;
        taken |= Offer(arc, costs, want_next_state ? arc.nextstate : costs.next_state, nbest);
      }
      return taken;
    }
    matcher->SetState(lm_state);
    for (int32_t i = 0; i < labels.Size(); ++i) {
      for (int32_t label = intervals[i].begin; label < intervals[i].end; ++label) {
        if (!matcher->Find(label) || matcher->Value().olabel == 0) continue;
        taken |= Offer(matcher->Value(), costs, matcher->Value().nextstate, nbest);
      }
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
    : lm_(lm.Copy()), matcher_(lm_->InitMatcher(fst::MATCH_INPUT)), data_(MakeData(lexicon)) {
  if (matcher_ == nullptr) {
    matcher_ =
        std::make_unique<fst::SortedMatcher<fst::Fst<fst::StdArc>>>(lm_.get(), fst::MATCH_INPUT);
  }
  if (matcher_->Type(true) != fst::MATCH_INPUT) {
    LOG(ERROR) << "cannot match on input labels of LM FST";
    matcher_.reset();
  }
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
  return data_->AddReachable(*lm_, lexicon_state, lm_state, costs, matcher_.get(), nbest,
                             want_next_state);
}

}  // namespace keyboard
}  // namespace speech_decoder
