/*
 * Decides whether a loaded model can serve the decoder, and logs the reason when it cannot.
 * FindFault runs its checks in a fixed order and stops at the first that fails, so one message
 * comes out even if several things are wrong. Earlier checks clear the way for later ones: the
 * lexicon is tested for null before it is dereferenced, and the language model for a start state
 * before its back-off is looked up. What is demanded after that depends on the type of the
 * language model.
 */
#include <fst/accumulator.h>

#include <algorithm>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"
#include "inputmethod/keyboard/decoder/fst/token-binding-types.h"
#include "inputmethod/keyboard/decoder/fst/word-context.h"
#include "speech/decoder2/contrib/keyboard/matcher_factory.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

// A language model must be sorted for the search to look words up.
bool IsLm(const FstModel::StdFst& fst) {
  // kExpanded is read from the stored bits only, while passing true for kILabelSorted makes
  // OpenFst go through the arcs if the bit is not yet known. Testing the start state first spares
  // an empty transducer that work.
  return fst.Start() != ::fst::kNoStateId && fst.Properties(::fst::kExpanded, false) != 0 &&
         fst.Properties(::fst::kILabelSorted, true) != 0;
}

bool CanLookAhead(const FstModel::StdFst& lexicon) {
  const speech_decoder::keyboard::MatcherFactory factory(
      ::fst::FastLogAccumulator<::fst::StdArc>().GetData());
  // Only whether a matcher comes back matters; the temporary unique_ptr frees it at the end of the
  // expression.
  return lexicon.Start() != ::fst::kNoStateId && std::unique_ptr<::fst::MatcherBase<::fst::StdArc>>(
                                                     factory.CreateMatcher(lexicon)) != nullptr;
}

// Zero labels fail just as two do, but having no predictions at all passes.
bool HaveOneLabelEach(const PrecomputedPredictionsData& predictions) {
  for (const PredictionsForState& state : predictions.predictions_for_state()) {
    for (const Prediction& prediction : state.prediction()) {
      if (prediction.label_size() != 1) return false;
    }
  }
  return true;
}

// What is wrong with the model; null for nothing.
const char* FindFault(const FstModel& model) {
  const FstModelParams& params = model.params();
  if (model.lexicon_fst() == nullptr) return "no lexicon";
  if (!CanLookAhead(*model.lexicon_fst())) return "a lexicon that cannot look ahead";
  if (!IsLm(*model.lm_fst())) return "an unsorted or empty language model";
  // Both of these are optional, so null is skipped here, unlike for the lexicon above.
  for (const FstModel::StdFst* fst : {model.literals_fst(), model.supplemental_lm_fst()}) {
    if (fst != nullptr && !IsLm(*fst)) return "an unsorted or empty additional language model";
  }

  const ::fst::SymbolTable* keys = model.key_symbols();
  if (keys == nullptr || !BikeyModel::AreValidKeySymbols(*keys)) {
    return "no key symbols, none for the space key, or labels out of range";
  }

  if (!CompoundBindingTypeDecoder::AreValidMarkers(params.marker_characters())) {
    return "repeated marker characters";
  }
  if (!LatencyAdaptingDecoder::AreValid(params.latency_adaptation_params())) {
    return "impossible bounds for the beam";
  }
  if (params.lm_type() == WORD_LM) {
    if (!HaveOneLabelEach(model.precomputed_predictions())) {
      return "predictions that are not one word";
    }
  } else if (FindUnigramState(*model.lm_fst()) == ::fst::kNoStateId) {
    return "no back-off from the start of the language model";
  }
  if (params.lm_type() == BISE_LM && !BiseSymbols::HasValidPrefixes(params)) {
    return "segment prefixes of unequal length";
  }
  // A result transform needs the segment symbols whatever the type of the language model.
  if ((params.lm_type() == BISE_LM || model.result_transform_fst() != nullptr) &&
      model.bise_symbols() == nullptr) {
    return "no segment symbols";
  }
  return nullptr;
}

}  // namespace

bool FstModel::IsFit() const {
  // FindFault dereferences lm_fst() without a test of its own, so a model without one has to
  // return before that call.
  if (lm_fst_ == nullptr || lm_symbols_ == nullptr) return true;
  const char* fault = FindFault(*this);
  if (fault != nullptr) LOG(ERROR) << "Unfit model: " << fault;
  return fault == nullptr;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
