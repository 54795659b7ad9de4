/*
 * Builds the next-word predictor that fits the type of a language model, after bringing the
 * precomputed predictions of older models into line with the present costs. The parts are checked
 * first, then the penalty is added, then the predictions go to the chosen predictor, so each kind
 * receives them already adjusted. Missing parts or an unknown model type give null.
 */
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

// Raises the costs in the list of the unigram state, the one for no words and no sentence start;
// lists of other states stay as they are. With a penalty of 10, a stored cost of 3 becomes 13.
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
  // The penalty step below dereferences main_lm, so this check has to come first.
  if (parts.main_lm == nullptr || parts.word_symbols == nullptr) return nullptr;
  const fst::PredictionParams& costs = params.prediction_params();
  if (params.lm_content_version() <= kLastVersionWithoutPenalty) {
    AddUnigramPenalty(*parts.main_lm, costs.backoff_cost(), &predictions);
  }

  switch (params.lm_type()) {
    case fst::WORD_LM: {
      std::unique_ptr<const SubwordRewriter> rewriter = MakeSubwordRewriter(params);
      std::unique_ptr<NextWordPredictor> predictor;
      if (rewriter != nullptr) {
        predictor = std::make_unique<CompoundNextWordPredictor>(parts, costs, std::move(rewriter));
      } else {
        predictor = std::make_unique<NextWordPredictor>(parts, costs);
      }
      // Loading walks the model and calls the virtual IsValidPrediction, so it has to wait until
      // the object is complete; from the base constructor the override for compounds would not be
      // reached.
      predictor->LoadPrecomputedPredictions(predictions);
      return predictor;
    }
    case fst::CHAR_LM:
      return std::make_unique<SubwordNextWordPredictor>(parts, params, predictions);
    case fst::BISE_LM:
      return MakeBiseSubwordNextWordPredictor(parts, params, predictions);
  }
  LOG(ERROR) << "Unable to create next word predictor.  Unknown LM type: " << params.lm_type();
  return nullptr;
}

}  // namespace decoder
}  // namespace keyboard
