#include "speech/decoder2/contrib/keyboard/next_key_predictor.h"

#include "base/logging.h"
#include "speech/decoder2/keyboard_score_cache.h"

namespace speech_decoder {
namespace keyboard {

NextKeyPredictor::NextKeyPredictor(const KeyboardFstDecoderParams& params,
                                   const fst::Fst<fst::StdArc>* decoder_graph)
    : decoder_graph_(CHECK_NOTNULL(decoder_graph)), nbest_keys_(params.next_key_max_results()) {}

std::vector<NextKey> NextKeyPredictor::Predict(const BestTokens& tokens) {
  CHECK(nbest_keys_.Empty());
  for (const auto& [trace, state] : tokens) {
    nbest_keys_.Insert(state, {trace->cost, trace->graph_cost});
  }
  std::vector<std::pair<int32_t, Costs>> states;
  while (!nbest_keys_.Empty()) states.push_back(nbest_keys_.PopWorst());

  for (const auto& [state, costs] : states) {
    const auto& [total, graph] = costs;
    if (nbest_keys_.Full() && total > nbest_keys_.Top().second.first) continue;
    for (fst::ArcIterator<fst::Fst<fst::StdArc>> it(*decoder_graph_, state); !it.Done();
         it.Next()) {
      const fst::StdArc& arc = it.Value();
      if (arc.ilabel < kFirstKeyLabel && arc.ilabel != kWordEndLabel) continue;
      nbest_keys_.Insert(arc.ilabel, {total + arc.weight.Value(), graph + arc.weight.Value()});
    }
  }

  std::vector<NextKey> keys;
  while (!nbest_keys_.Empty()) {
    const auto [label, costs] = nbest_keys_.PopWorst();
    keys.push_back({label, costs.first - costs.second, costs.second});
  }
  return keys;
}

}  // namespace keyboard
}  // namespace speech_decoder
