/*
 * Answers what a model knows of a word, in the way its type of language model calls for. Create
 * builds the object and lets InitForModelType make the context and the helpers for that type; the
 * later methods switch on the same type and use those helpers mostly without testing for null. An
 * object whose set-up failed is therefore never handed out.
 */
#include "inputmethod/keyboard/decoder/fst/model-words.h"

#include <cmath>
#include <string>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"

namespace keyboard {
namespace decoder {

// Dereferences the symbols and the language model at once, so the model must have both.
ModelWords::ModelWords(const fst::FstModel& model)
    : model_(model),
      symbols_(*model.lm_symbols()),
      lm_state_(*model.lm_fst(), /*match_output=*/true) {
  if (model.params().has_typo_detector_params() && model.word_filter() != nullptr) {
    piece_extractor_ =
        std::make_unique<const WordFeatureExtractor>(model.params().typo_detector_params());
    // Reads from the trie inside the model's word filter, which is not copied here.
    piece_reader_ = std::make_unique<CachedWordFeatureReader>(
        std::make_unique<TrieWordFeatureReader>(&model.word_filter()->trie()));
  }
}

std::unique_ptr<ModelWords> ModelWords::Create(const fst::FstModel& model) {
  // The constructor is private, so make_unique could not call it.
  std::unique_ptr<ModelWords> words(new ModelWords(model));
  return words->InitForModelType() ? std::move(words) : nullptr;
}

bool ModelWords::InitForModelType() {
  const fst::FstModelParams& params = model_.params();
  const fst::FstModel::StdFst& lm = *model_.lm_fst();
  switch (params.lm_type()) {
    case fst::WORD_LM:
      context_ = std::make_unique<fst::LmWordContext>(&symbols_, lm, nullptr);
      if (params.use_subword_segmenter()) {
        // A model that asks for the segmenter but has no supplemental language model ends the
        // process here, rather than making Create return null.
        segmenter_ = MakeSupplementalLexiconSegmenter(&model_symbols(),
                                                      CHECK_NOTNULL(model_.supplemental_lm_fst()));
      }
      return true;
    case fst::CHAR_LM: {
      const int64_t word_end = symbols_.Find(params.word_terminator_symbol());
      if (word_end == ::fst::kNoSymbol) {
        LOG(ERROR) << "Word terminator symbol not found";
        return false;
      }
      context_ = std::make_unique<fst::CharLmWordContext>(&symbols_, lm, word_end, nullptr);
      char_vocabulary_ = std::make_unique<fst::SubwordVocabulary>(
          &lm, &symbols_, model_.weight_discounter(), word_end);
      return true;
    }
    case fst::BISE_LM:
      context_ = std::make_unique<fst::BiseSubwordContext>(fst::BiseSubwordContext::Mode::kContext,
                                                           &symbols_, &lm, params, nullptr);
      segmenter_ = std::make_unique<BiseSubwordSegmenter>(&model_symbols(), &lm, params);
      return true;
  }
  LOG(ERROR) << "Unknown lm_type " << params.lm_type();
  return false;
}

bool ModelWords::IsModelLabel(int64_t label) const {
  // AvailableKey is one above the highest label of the model: if it is 1000, then 999 is the
  // model's and 1000 is not. kNoSymbol is -1 and would pass the second test, hence the first.
  return label != ::fst::kNoSymbol && label < model_symbols().AvailableKey();
}

bool ModelWords::IsInModel(std::string_view word) const {
  if (model_.params().lm_type() == fst::BISE_LM) return segmenter_->CanSegment(word, nullptr);
  return IsModelLabel(symbols_.Find(std::string(word)));
}

bool ModelWords::CanWrite(std::string_view word) {
  if (IsInModel(word)) return true;
  switch (model_.params().lm_type()) {
    case fst::WORD_LM:
      // Only a word without any symbol is tried in pieces; one that has a symbol outside the model
      // is refused.
      return segmenter_ != nullptr && symbols_.Find(std::string(word)) == ::fst::kNoSymbol &&
             segmenter_->CanSegment(word, nullptr);
    case fst::CHAR_LM:
      if (symbols_.Find(std::string(word)) != ::fst::kNoSymbol) return false;
      // This is the same object that context() hands out, so a caller who relies on its text has
      // to set it again afterwards.
      context_->SetText(word);
      return !context_->labels().empty();
    case fst::BISE_LM:
      return false;
  }
  return false;
}

std::optional<float> ModelWords::Cost(std::string_view word) {
  float cost = 0;
  switch (model_.params().lm_type()) {
    case fst::WORD_LM: {
      const int64_t label = symbols_.Find(std::string(word));
      // Label 0 is epsilon in OpenFst and -1 is kNoSymbol; neither is a word.
      if (label <= 0 || !IsModelLabel(label) || !lm_state_.IsValid()) return std::nullopt;
      const ::fst::StdArc* const arc = lm_state_.FindArc(lm_state_.unigram_state(), label);
      // Some models have arcs for labels that are no words.
      if (arc == nullptr || std::isinf(arc->weight.Value())) return std::nullopt;
      return arc->weight.Value();
    }
    case fst::CHAR_LM:
      if (!char_vocabulary_->Cost(word, &cost)) return std::nullopt;
      return cost;
    case fst::BISE_LM:
      if (!segmenter_->CanSegment(word, &cost)) return std::nullopt;
      return cost;
  }
  return std::nullopt;
}

bool ModelWords::IsUsual(std::string_view word) {
  const std::optional<float> cost = Cost(word);
  // A word without a cost is not usual, and neither is one that costs exactly the limit.
  return cost.has_value() && *cost < kUsualWordCost;
}

bool ModelWords::HasUnknownPieces(std::string_view word) {
  // The extractor and the reader are made together, so testing one is enough; without them the
  // answer is false.
  return piece_reader_ != nullptr &&
         WordFeatureLookup(*piece_extractor_, piece_reader_.get(), word);
}

}  // namespace decoder
}  // namespace keyboard
