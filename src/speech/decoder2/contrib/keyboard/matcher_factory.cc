#include "speech/decoder2/contrib/keyboard/matcher_factory.h"

#include <type_traits>
#include <utility>

#include "speech/decoder2/contrib/keyboard/composite_lm_accumulator.h"
#include "speech/decoder2/contrib/keyboard/lookahead_fst_visitor.h"

namespace speech_decoder {
namespace keyboard {

fst::MatcherBase<fst::StdArc>* MatcherFactory::CreateMatcher(
    const fst::Fst<fst::StdArc>& fst) const {
  if (lm_data_ == nullptr || lm_data_->ArcPeriod() < 1) return nullptr;
  fst::MatcherBase<fst::StdArc>* matcher = nullptr;
  VisitLookAheadFst(fst, [&](const auto& lexicon) {
    using Lexicon = std::decay_t<decltype(lexicon)>;
    using Matcher =
        speech::OLabelLookAheadMatcher<typename Lexicon::FST, typename Lexicon::MatcherData,
                                       CompositeLmAccumulator>;
    auto labels = ReachableLabels(lexicon);
    if (labels == nullptr) return;
    matcher = new Matcher(&lexicon.GetFst(), fst::MATCH_OUTPUT, std::move(labels),
                          new CompositeLmAccumulator(lm_data_));
  });
  return matcher;
}

bool MatcherFactory::LacksReachableLabels(const fst::Fst<fst::StdArc>& fst) {
  bool lacks = false;
  VisitLookAheadFst(fst, [&lacks](const auto& lexicon) {
    lacks = lexicon.GetAddOn() == nullptr || lexicon.GetAddOn()->Second() == nullptr;
  });
  return lacks;
}

}  // namespace keyboard
}  // namespace speech_decoder
