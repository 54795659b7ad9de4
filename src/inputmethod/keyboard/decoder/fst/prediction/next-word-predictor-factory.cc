#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"

#include <cstdint>
#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/prediction/bise-subword-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/label-sequence-next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor.h"
#include "inputmethod/keyboard/decoder/fst/words/subword-rewriter.h"

namespace keyboard {
namespace decoder {
namespace {

using StdFst = ::fst::Fst<::fst::StdArc>;

// In models up to this version, the predictions without a context lack the back-off penalty.
constexpr int32_t kLastVersionWithoutPenalty = 20170515;

void AddUnigramPenalty(const StdFst& main_lm, double penalty,
                       fst::PrecomputedPredictionsData* predictions) {
  const int32_t unigram_state =
      speech::NgramFstState(main_lm, /*match_output=*/true).GetState({}, /*from_unigram=*/true);
  for (fst::PredictionsForState& state : *predictions->mutable_predictions_for_state()) {
    if (state.state() != unigram_state) continue;
    for (fst::Prediction& p : *state.mutable_prediction()) p.set_cost(p.cost() + penalty);
  }
}

}  // namespace

std::unique_ptr<NextWordPredictorInterface> MakeNextWordPredictor(
    const NextWordPredictorParts& parts, const fst::FstModelParams& params,
    fst::PrecomputedPredictionsData predictions) {
  const StdFst* const main_lm = parts.main_lm;
  const ::fst::SymbolTable* const word_symbols = parts.word_symbols;
  if (main_lm == nullptr || word_symbols == nullptr) return nullptr;
  const double backoff_penalty = params.prediction_params().prediction_cost_4();
  const float dynamic_base_cost = params.prediction_params().prediction_cost_3();
  if (params.lm_content_version() <= kLastVersionWithoutPenalty) {
    AddUnigramPenalty(*main_lm, backoff_penalty, &predictions);
  }

  switch (params.lm_type()) {
    case fst::WORD_LM: {
      std::unique_ptr<const SubwordRewriter> rewriter = MakeSubwordRewriter(params);
      std::unique_ptr<NextWordPredictor> predictor;
      if (rewriter != nullptr) {
        predictor = std::make_unique<CompoundNextWordPredictor>(
            dynamic_base_cost, backoff_penalty, main_lm, word_symbols, parts.extra_word_symbols,
            parts.rescoring_model, std::move(rewriter));
      } else {
        predictor = std::make_unique<NextWordPredictor>(dynamic_base_cost, backoff_penalty, main_lm,
                                                        word_symbols, parts.extra_word_symbols,
                                                        parts.rescoring_model);
      }
      predictor->LoadPrecomputedPredictions(predictions);
      return predictor;
    }
    case fst::CHAR_LM:
      return SubwordNextWordPredictor::Create(backoff_penalty, main_lm, word_symbols,
                                              word_symbols->Find(params.word_terminator_symbol()),
                                              parts.rescoring_model, parts.weight_discounter,
                                              predictions);
    case fst::BISE_LM:
      CHECK(parts.bise_symbols != nullptr);
      return MakeBiseSubwordNextWordPredictor(dynamic_base_cost, backoff_penalty, main_lm,
                                              word_symbols, parts.bise_symbols,
                                              parts.rescoring_model, params, predictions);
  }
  LOG(ERROR) << "Unable to create next word predictor.  Unknown LM type: " << params.lm_type();
  return nullptr;
}

}  // namespace decoder
}  // namespace keyboard
