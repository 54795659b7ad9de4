#include "testing/typist.h"

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"
#include "inputmethod/keyboard/decoder/fst/model/search-params.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/prediction/subword-completion-predictor.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "testing/typing.h"
#include "testing/user-model.h"

namespace fixtures {

using keyboard::decoder::CharSymbols;
using keyboard::decoder::CharToWordFst;
using keyboard::decoder::DynamicLmRescoringModel;
using keyboard::decoder::KeyboardLayout;
using keyboard::decoder::NextWordPredictorParts;
using keyboard::decoder::TouchPointRange;
using keyboard::decoder::fst::BikeyModel;
using keyboard::decoder::fst::BiseSubwordContext;
using keyboard::decoder::fst::CharLmWordContext;
using keyboard::decoder::fst::FstDecoderHypothesisList;
using keyboard::decoder::fst::FstKeyboardDecoder;
using keyboard::decoder::fst::FstModel;
using keyboard::decoder::fst::FstModelParams;
using keyboard::decoder::fst::LatencyAdaptingDecoder;
using keyboard::decoder::fst::LmWordContext;
using keyboard::decoder::fst::SpatialModel;
using keyboard::decoder::fst::WordContextInterface;
using keyboard::spatial_model::NeuralSpatialModel;
using speech_decoder::FstSearchParams;

std::unique_ptr<Typist> Typist::Create(const FstModel& model, Parts parts) {
  keyboard::decoder::fst::SearchParamsDefaults defaults;
  defaults.reset_omission_states = true;
  return Create(model, ConfigureSearchParams(model.params(), defaults), std::move(parts));
}

namespace {

std::unique_ptr<WordContextInterface> MakeContext(const FstModel& model,
                                                  const fst::SymbolTable* word_symbols) {
  const FstModelParams& params = model.params();
  switch (params.lm_type()) {
    case keyboard::decoder::fst::CHAR_LM:
      return std::make_unique<CharLmWordContext>(
          word_symbols, *model.lm_fst(), word_symbols->Find(params.word_terminator_symbol()),
          nullptr);
    case keyboard::decoder::fst::BISE_LM:
      return std::make_unique<BiseSubwordContext>(BiseSubwordContext::Mode::kContext, word_symbols,
                                                  model.lm_fst(), params, nullptr);
    default:
      return std::make_unique<LmWordContext>(word_symbols, *model.lm_fst(), nullptr);
  }
}

std::unique_ptr<SpatialModel> MakeSpatialModel(const FstModel& model,
                                               const KeyboardLayout& layout) {
  if (model.neural_spatial_model() == nullptr) {
    return std::make_unique<BikeyModel>(layout, model.params().bikey_model_params(),
                                        *model.key_symbols());
  }
  auto neural = NeuralSpatialModel::Create(model.neural_spatial_model(), {});
  if (neural != nullptr) neural->SetKeyboardLayout(layout);
  return neural;
}

}  // namespace

std::unique_ptr<Typist> Typist::Create(const FstModel& model, const FstSearchParams& params,
                                       Parts parts) {
  std::unique_ptr<Typist> typist(new Typist);
  const auto layout = QwertyLayout();
  typist->model_ = &model;
  typist->params_ = params;
  typist->word_symbols_ = std::make_unique<speech::AugmentedSymbolTable>(*model.lm_symbols());
  typist->context_ = MakeContext(model, typist->word_symbols_.get());
  typist->spatial_model_ = std::move(parts.spatial_model);
  if (typist->spatial_model_ == nullptr) {
    typist->spatial_model_ = MakeSpatialModel(model, layout);
    if (typist->spatial_model_ == nullptr) return nullptr;
  }
  if (CharSymbols(typist->word_symbols_.get(), nullptr).HasClosureSymbol()) {
    typist->user_words_ = std::make_unique<CharToWordFst>(
        typist->word_symbols_.get(), model.literal_symbols(), CharToWordFst::GetDefaultLookupFn(),
        model.params().dynamic_word_cost(), std::vector<std::string>());
  }
  keyboard::decoder::fst::FstKeyboardDecoderParts decoder_parts;
  decoder_parts.model = &model;
  decoder_parts.search_params = params;
  decoder_parts.word_symbols = typist->word_symbols_.get();
  if (typist->user_words_ != nullptr) decoder_parts.extra_lm = &typist->user_words_->fst();
  decoder_parts.layout = &layout;
  decoder_parts.spatial_model = typist->spatial_model_.get();
  typist->user_model_ = parts.user_model;
  if (parts.user_model != nullptr) {
    typist->rescoring_ = typist->MakeRescoring();
    auto rescoring = typist->MakeRescoring();
    if (rescoring == nullptr) return nullptr;
    for (const std::string& word : rescoring->BuildVocabulary()) typist->AddSymbol(word);
    decoder_parts.rescoring_model = std::move(rescoring);
  }
  NextWordPredictorParts next_words;
  next_words.main_lm = model.lm_fst();
  next_words.word_symbols = typist->word_symbols_.get();
  next_words.rescoring_model = typist->rescoring_.get();
  next_words.weight_discounter = model.weight_discounter();
  next_words.bise_symbols = model.bise_symbols();
  typist->next_words_ = MakeNextWordPredictor(next_words, model.params());
  if (typist->next_words_ == nullptr) return nullptr;
  decoder_parts.completion_factory = CompletionFactoryFor(model, typist->next_words_.get());
  auto decoder = FstKeyboardDecoder::Create(std::move(decoder_parts));
  if (decoder == nullptr) return nullptr;
  typist->decoder_ = std::make_unique<LatencyAdaptingDecoder>(
      std::move(decoder), params, model.params().latency_adaptation_params(),
      std::move(parts.clock));
  return typist;
}

std::unique_ptr<DynamicLmRescoringModel> Typist::MakeRescoring() const {
  auto rescoring = std::make_unique<DynamicLmRescoringModel>(
      std::vector{user_model_}, word_symbols_.get(), model_,
      keyboard::decoder::DecoderAdaptationParams());
  return rescoring->Init({}) ? std::move(rescoring) : nullptr;
}

bool Typist::AddSymbol(std::string_view word) {
  const int64_t label = word_symbols_->AddSymbol(std::string(word));
  return user_words_ != nullptr && user_words_->AddWord(label);
}

bool Typist::AddWord(std::string_view word) {
  return AddSymbol(word) && decoder_->SetSearchParams(params_, /*reset=*/true);
}

void Typist::Learn(std::string_view text, int times) {
  Teach(text, times, user_model_);
  for (const std::string& word : rescoring_->BuildVocabulary()) AddSymbol(word);
  decoder_->SetSearchParams(params_, /*reset=*/true);
}

bool Typist::RemoveWord(std::string_view word) {
  return user_words_ != nullptr &&
         user_words_->RemoveWord(word_symbols_->Find(std::string(word))) &&
         decoder_->SetSearchParams(params_, /*reset=*/true);
}

FstDecoderHypothesisList Typist::Type(const keyboard::decoder::TouchData& touches,
                                      bool with_completions) {
  const TouchPointRange range(&touches);
  const auto result = decoder_->Decode(range, context_.get(), {});
  if (with_completions && !range.is_gesture()) {
    const auto predictions = decoder_->GetCompletions(nullptr, nullptr, {});
    result->AddCompletions(predictions.completions, model_->params().tap_completion_cost());
    result->set_next_keys(decoder_->GetNextKeys(predictions.next_keys));
  }
  FstDecoderHypothesisList list;
  result->GetResults({}, range, &list);
  list.Finalize();
  return list;
}

}  // namespace fixtures
