#include "testing/typist.h"

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/bikey/bikey-model.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"
#include "speech/decoder2/contrib/keyboard/keyboard_fst_decoder_params.pb.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"
#include "speech/portable/fst/augmented_symbol_table.h"
#include "testing/typing.h"

namespace fixtures {

using keyboard::decoder::CharSymbols;
using keyboard::decoder::CharToWordFst;
using keyboard::decoder::TouchPointRange;
using keyboard::decoder::fst::BikeyModel;
using keyboard::decoder::fst::FstDecoderHypothesisList;
using keyboard::decoder::fst::FstKeyboardDecoder;
using keyboard::decoder::fst::FstModel;
using keyboard::decoder::fst::FstModelParams;
using keyboard::decoder::fst::LatencyAdaptingDecoder;
using keyboard::decoder::fst::LmWordContext;
using speech_decoder::FstSearchParams;

FstSearchParams SessionSearchParams(const FstModelParams& params) {
  FstSearchParams search_params = params.search_params();
  auto* keyboard_params =
      search_params.MutableExtension(speech_decoder::keyboard::KeyboardFstDecoderParams::id);
  if (!keyboard_params->has_omission_cost()) {
    keyboard_params->set_omission_cost(params.bikey_model_params().omission_cost());
  }
  // Otherwise a decode depends on the one before it.
  if (!keyboard_params->has_reset_omission_states()) {
    keyboard_params->set_reset_omission_states(true);
  }
  return search_params;
}

std::unique_ptr<Typist> Typist::Create(const FstModel& model, const FstSearchParams& params,
                                       Parts parts) {
  std::unique_ptr<Typist> typist(new Typist);
  const auto layout = QwertyLayout();
  typist->model_ = &model;
  typist->params_ = params;
  typist->word_symbols_ = std::make_unique<speech::AugmentedSymbolTable>(*model.lm_symbols());
  typist->context_ =
      std::make_unique<LmWordContext>(typist->word_symbols_.get(), *model.lm_fst(), nullptr);
  typist->spatial_model_ = std::move(parts.spatial_model);
  if (typist->spatial_model_ == nullptr) {
    typist->spatial_model_ = std::make_unique<BikeyModel>(
        layout, model.params().bikey_model_params(), *model.key_symbols());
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
  if (parts.rescoring_model) {
    decoder_parts.rescoring_model = parts.rescoring_model(typist->word_symbols_.get());
  }
  decoder_parts.completion_factory = speech_decoder::keyboard::MakeWordCompletionPredictor;
  auto decoder = FstKeyboardDecoder::Create(std::move(decoder_parts));
  if (decoder == nullptr) return nullptr;
  typist->decoder_ = std::make_unique<LatencyAdaptingDecoder>(
      std::move(decoder), params, model.params().latency_adaptation_params(),
      std::move(parts.clock));
  return typist;
}

bool Typist::AddWord(std::string_view word) {
  return user_words_ != nullptr &&
         user_words_->AddWord(word_symbols_->AddSymbol(std::string(word))) &&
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
