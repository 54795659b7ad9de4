/*
 * Decides whether a decoder can be built on a loaded model, so that an unusable one is refused
 * early. FstModel::IsFit asks FindFault, which goes through the parts in a fixed order and stops
 * at the first fault. The order counts, because later checks lean on earlier ones, such as a null
 * test or sorted arcs. The helpers only look at the model and change nothing.
 */
#include "inputmethod/keyboard/decoder/fst/model/fst-model-fitness.h"

#include <fst/accumulator.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/token-binding-types.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"
#include "speech/decoder2/contrib/keyboard/lookahead_fst_visitor.h"
#include "speech/decoder2/contrib/keyboard/matcher_factory.h"
#include "speech/decoder2/key_pair_labels.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

// Spatial models keep some arrays over all pairs of symbols.
constexpr int64_t kMaxKeySymbols = 2048;

// Whether backing off comes to an end, wherever it begins.
bool BacksOffToAnEnd(const FstModel::StdFst& lm) {
  if (lm.Type() != "const" && lm.Type() != "vector") return true;  // others cannot go in circles
  // A state has at most one way to back off, its first arc when the label is 0, so every walk is a
  // chain of single steps. IsLm has made sure of sorted arcs before.
  std::vector<int32_t> next(::fst::CountStates(lm), ::fst::kNoStateId);
  for (size_t s = 0; s < next.size(); ++s) {
    const ::fst::ArcIterator<FstModel::StdFst> arcs(lm, s);
    if (!arcs.Done() && arcs.Value().ilabel == 0) next[s] = arcs.Value().nextstate;
  }
  std::vector<int32_t> seen_from(next.size(), ::fst::kNoStateId);
  for (size_t s = 0; s < next.size(); ++s) {
    int32_t state = s;
    while (state != ::fst::kNoStateId && seen_from[state] == ::fst::kNoStateId) {
      seen_from[state] = s;
      state = next[state];
    }
    // A mark of this same walk means a circle, a mark of an earlier walk a path already known to
    // end. With steps 0 to 1, 1 to 2 and 2 to 1, the walk from 0 marks all three states with 0 and
    // comes back to 1, which carries 0: false.
    if (state != ::fst::kNoStateId && seen_from[state] == static_cast<int32_t>(s)) return false;
  }
  return true;
}

// What the file says of its arcs is believed. Where it says nothing they are looked at; if
// something else that it says turns out wrong then, the library would end the process.
bool IsSorted(const FstModel::StdFst& fst, uint64_t sorted, uint64_t not_sorted) {
  // Two bits give three answers: sorted, not sorted, or neither when it is not known. The false
  // keeps Properties from computing what is missing.
  const uint64_t stored = fst.Properties(::fst::kFstProperties, false);
  if ((stored & (sorted | not_sorted)) != 0) return (stored & sorted) != 0;
  const uint64_t found = ::fst::internal::ComputeProperties(fst, sorted, nullptr);
  return ::fst::internal::CompatProperties(stored, found) && (found & sorted) != 0;
}

// A language model must be sorted for the search to look words up.
bool IsLm(const FstModel::StdFst& fst) {
  return fst.Start() != ::fst::kNoStateId && fst.Properties(::fst::kExpanded, false) != 0 &&
         IsSorted(fst, ::fst::kILabelSorted, ::fst::kNotILabelSorted) && BacksOffToAnEnd(fst);
}

// Whether the words that can come first are in the symbol table. Labels are sorted.
bool HasSymbols(const FstModel::StdFst& lm, const ::fst::SymbolTable& symbols) {
  for (const int32_t state : {lm.Start(), FindBackOffOfStart(lm)}) {
    if (state == ::fst::kNoStateId || lm.NumArcs(state) == 0) continue;
    ::fst::ArcIterator<FstModel::StdFst> arcs(lm, state);
    // The last arc stands for the rest, since labels ascend. AvailableKey is one past the highest
    // label of the table: when it is 100, label 99 passes and label 100 does not.
    arcs.Seek(lm.NumArcs(state) - 1);
    if (arcs.Value().olabel >= symbols.AvailableKey()) return false;
  }
  return true;
}

// The arcs must be sorted by output label, and the factory must really give a matcher, which is
// dropped at once. The flag starts as true, so a lexicon for which the visitor is not called is
// judged by the matcher alone.
bool CanLookAhead(const FstModel::StdFst& lexicon) {
  bool is_sorted = true;
  speech_decoder::keyboard::VisitLookAheadFst(lexicon, [&is_sorted](const auto& fst) {
    is_sorted = IsSorted(fst.GetFst(), ::fst::kOLabelSorted, ::fst::kNotOLabelSorted);
  });
  if (!is_sorted) return false;
  const speech_decoder::keyboard::MatcherFactory factory(
      ::fst::FastLogAccumulator<::fst::StdArc>().GetData());
  return lexicon.Start() != ::fst::kNoStateId && std::unique_ptr<::fst::MatcherBase<::fst::StdArc>>(
                                                     factory.CreateMatcher(lexicon)) != nullptr;
}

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
  // The language model and its symbols are dereferenced below without a test; IsFit returns early
  // when one of them is null.
  const FstModelParams& params = model.params();
  if (model.lexicon_fst() == nullptr) return "no lexicon";
  if (!CanLookAhead(*model.lexicon_fst())) return "a lexicon that cannot look ahead";
  if (!IsLm(*model.lm_fst())) return "a broken language model";
  for (const FstModel::StdFst* fst : {model.literals_fst(), model.supplemental_lm_fst()}) {
    if (fst != nullptr && !IsLm(*fst)) return "a broken additional language model";
  }
  // Only logged and not returned as a fault, so such a model still loads.
  if (!HasSymbols(*model.lm_fst(), *model.lm_symbols())) {
    LOG(ERROR) << "Words without symbols: they cannot be offered";
  }

  const ::fst::SymbolTable* keys = model.key_symbols();
  if (keys == nullptr || !AreValidKeySymbols(*keys)) {
    return "no key symbols, none for the space key, or labels out of range";
  }

  // Their labels would mean other keys.
  if (model.neural_spatial_model() != nullptr &&
      model.neural_spatial_model()->key_syms().AvailableKey() != keys->AvailableKey()) {
    return "a neural spatial model for other keys";
  }
  if (!CompoundBindingTypeDecoder::AreValidMarkers(params.marker_characters())) {
    return "repeated marker characters";
  }
  if (!AreValidLatencyAdaptationParams(params.latency_adaptation_params())) {
    return "impossible bounds for the beam";
  }
  if (params.lm_type() == WORD_LM) {
    if (!HaveOneLabelEach(model.precomputed_predictions())) {
      return "predictions that are not one word";
    }
    if (params.use_subword_segmenter() && model.supplemental_lm_fst() == nullptr) {
      return "no supplemental language model for the segmenter";
    }
  } else if (FindBackOffOfStart(*model.lm_fst()) == ::fst::kNoStateId) {
    return "no back-off from the start of the language model";
  }
  // Find gives -1 for a symbol that is not in the table, and 0 is the label of epsilon, so only a
  // positive label will do.
  if (params.lm_type() == CHAR_LM &&
      model.lm_symbols()->Find(params.word_terminator_symbol()) <= 0) {
    return "no symbol for the end of a word";
  }
  // Tested before the segment symbols: with bad prefixes MakeMissingBiseSymbols gives null, and
  // the log would name the missing symbols instead of the cause.
  if (params.lm_type() == BISE_LM && !BiseSymbols::HasValidPrefixes(params)) {
    return "segment prefixes of unequal length";
  }
  if ((params.lm_type() == BISE_LM || model.result_transform_fst() != nullptr) &&
      model.bise_symbols() == nullptr) {
    return "no segment symbols";
  }
  return nullptr;
}

}  // namespace

bool AreValidKeySymbols(const ::fst::SymbolTable& key_symbols) {
  // The limit keeps a table over all pairs at 2048 * 2048 = 4194304 entries or fewer.
  return key_symbols.Find(speech_decoder::keyboard::kSilenceSymbol) > 0 &&
         key_symbols.AvailableKey() <= kMaxKeySymbols;
}

// Equal beam sizes are accepted. NaN as smoothing factor fails the comparisons and is refused.
bool AreValidLatencyAdaptationParams(const LatencyAdaptationParams& params) {
  return !params.enabled() || (params.min_beam_size() <= params.max_beam_size() &&
                               params.smoothing_factor() >= 0 && params.smoothing_factor() <= 1);
}

bool FstModel::IsFit() const {
  if (lm_fst_ == nullptr || lm_symbols_ == nullptr) return true;
  const char* fault = FindFault(*this);
  if (fault != nullptr) LOG(ERROR) << "Unfit model: " << fault;
  return fault == nullptr;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
