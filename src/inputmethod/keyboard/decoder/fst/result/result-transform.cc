#include "inputmethod/keyboard/decoder/fst/result/result-transform.h"

#include <fst/arc-map.h>
#include <fst/arcsort.h>
#include <fst/compose.h>
#include <fst/connect.h>
#include <fst/matcher.h>

#include <cmath>
#include <limits>
#include <memory>
#include <string>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

using ::fst::StdLatticeArc;
using ::fst::StdLatticeWeight;
using Lattice = ResultTransformInterface::Lattice;

// Finds in the transform the category of a label in place of the label, and answers with an arc of
// the label itself: the transform is written in four categories, and all labels pass unchanged.
template <class F>
class ResultTransformMatcher {
 public:
  using FST = F;
  using Arc = typename F::Arc;
  using Label = typename Arc::Label;
  using StateId = typename Arc::StateId;
  using Weight = typename Arc::Weight;

  ResultTransformMatcher(const F& fst, const fst::BiseSymbols* bise_symbols,
                         const SegmentCategoryLabels& categories)
      : inner_(fst, ::fst::MATCH_INPUT, /*binary_label=*/1),
        bise_symbols_(CHECK_NOTNULL(bise_symbols)),
        categories_(categories) {}
  // Composition filters want it, for the case that they are given no matcher.
  ResultTransformMatcher(const F& fst, ::fst::MatchType match_type)
      : inner_(fst, match_type), bise_symbols_(nullptr) {
    CHECK(::fst::MATCH_NONE == match_type);
  }
  ResultTransformMatcher(const ResultTransformMatcher& other, bool safe = false)
      : inner_(other.inner_, safe),
        bise_symbols_(other.bise_symbols_),
        categories_(other.categories_) {}

  ResultTransformMatcher* Copy(bool safe = false) const {
    return new ResultTransformMatcher(*this, safe);
  }
  ::fst::MatchType Type(bool test) const { return inner_.Type(test); }
  const F& GetFst() const { return inner_.GetFst(); }
  uint64_t Properties(uint64_t properties) const { return inner_.Properties(properties); }
  uint32_t Flags() const { return inner_.Flags(); }
  Weight Final(StateId state) const { return inner_.Final(state); }
  ssize_t Priority(StateId state) { return inner_.Priority(state); }

  void SetState(StateId state) { inner_.SetState(state); }
  bool Find(Label label) {
    delegating_ = label == 0 || label == ::fst::kNoLabel;
    if (delegating_) return inner_.Find(label);
    const int64_t category = CategoryOf(label);
    done_ = category == ::fst::kNoLabel || !inner_.Find(category);
    if (!done_) {
      arc_ = inner_.Value();
      arc_.ilabel = arc_.olabel = label;
    }
    return !done_;
  }
  bool Done() const { return delegating_ ? inner_.Done() : done_; }
  const Arc& Value() const { return delegating_ ? inner_.Value() : arc_; }
  void Next() {
    if (delegating_) {
      inner_.Next();
    } else {
      done_ = true;  // a label takes one arc out of a state
    }
  }

 private:
  int64_t CategoryOf(Label label) const {
    if (!bise_symbols_->InRange(label)) return categories_.singleton;  // a whole word
    const bool begins = bise_symbols_->IsBegin(label);
    const bool ends = bise_symbols_->IsEnd(label);
    if (begins) return ends ? categories_.singleton : categories_.begin;
    return ends ? categories_.end : categories_.rho;
  }

  ::fst::SortedMatcher<F> inner_;
  const fst::BiseSymbols* const bise_symbols_;
  const SegmentCategoryLabels categories_;
  bool delegating_ = false;  // the last label was looked up as it is
  bool done_ = true;
  Arc arc_;
};

struct ToLatticeWeight {
  StdLatticeArc operator()(const ::fst::StdArc& arc) const {
    const float cost = arc.weight.Value();
    constexpr float kInfinity = std::numeric_limits<float>::infinity();
    return {arc.ilabel, arc.olabel, StdLatticeWeight(cost == kInfinity ? kInfinity : 0, cost),
            arc.nextstate};
  }
  ::fst::MapFinalAction FinalAction() const { return ::fst::MAP_NO_SUPERFINAL; }
  ::fst::MapSymbolsAction InputSymbolsAction() const { return ::fst::MAP_COPY_SYMBOLS; }
  ::fst::MapSymbolsAction OutputSymbolsAction() const { return ::fst::MAP_COPY_SYMBOLS; }
  uint64_t Properties(uint64_t properties) const {
    return properties & ::fst::kWeightInvariantProperties;
  }
};

SegmentCategoryLabels FindCategories(const ::fst::SymbolTable& word_symbols) {
  return {word_symbols.Find("[[begin]]"), word_symbols.Find("[[end]]"),
          word_symbols.Find("[[singleton]]"), word_symbols.Find("[[rho]]")};
}

}  // namespace

BiseResultTransform::BiseResultTransform(const ::fst::SymbolTable* word_symbols,
                                         const fst::BiseSymbols* bise_symbols,
                                         const ::fst::Fst<::fst::StdArc>& transform_fst,
                                         std::string_view end_of_word_symbol)
    : bise_symbols_(CHECK_NOTNULL(bise_symbols)),
      categories_(FindCategories(*CHECK_NOTNULL(word_symbols))),
      end_of_word_label_(word_symbols->Find(end_of_word_symbol)) {
  ::fst::ArcMap(transform_fst, &transform_, ToLatticeWeight());
  if (transform_.Properties(::fst::kILabelSorted, true) == 0) {
    ::fst::ArcSort(&transform_, ::fst::ILabelCompare<StdLatticeArc>());
  }
}

void BiseResultTransform::TransformLattice(const Lattice& lattice, MutableLattice* out) const {
  using LatticeMatcher = ::fst::SortedMatcher<Lattice>;
  using TransformMatcher = ResultTransformMatcher<::fst::VectorFst<StdLatticeArc>>;
  using Filter = ::fst::AltSequenceComposeFilter<LatticeMatcher, TransformMatcher>;
  // The composition owns the matchers.
  const ::fst::ComposeFstImplOptions<LatticeMatcher, TransformMatcher, Filter> options(
      ::fst::CacheOptions(), new LatticeMatcher(lattice, ::fst::MATCH_NONE),
      new TransformMatcher(transform_, bise_symbols_, categories_));
  *out = ::fst::ComposeFst<StdLatticeArc>(lattice, transform_, options);
  ::fst::Connect(out);
}

void BiseResultTransform::TransformPath(const Lattice& path, MutableLattice* out) const {
  out->DeleteStates();
  int32_t last = out->AddState();
  out->SetStart(last);
  const auto append = [out, &last](StdLatticeArc arc) {
    arc.nextstate = out->AddState();
    out->AddArc(last, arc);
    last = arc.nextstate;
  };
  for (int32_t state = path.Start(); state != ::fst::kNoStateId;) {
    ::fst::ArcIterator<Lattice> arcs(path, state);
    if (arcs.Done()) break;
    const StdLatticeArc arc = arcs.Value();
    arcs.Next();
    if (!arcs.Done()) LOG(ERROR) << "Unexpected FST structure";
    append(arc);
    state = arc.nextstate;
    const bool ends_word = !bise_symbols_->InRange(arc.olabel) || bise_symbols_->IsEnd(arc.olabel);
    if (ends_word && path.Final(state) != StdLatticeWeight::One()) {
      append(StdLatticeArc(end_of_word_label_, end_of_word_label_, StdLatticeWeight::One(), 0));
    }
  }
  out->SetFinal(last, StdLatticeWeight::One());
}

}  // namespace decoder
}  // namespace keyboard
