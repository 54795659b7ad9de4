/*
 * Puts together a decoder for one language model and types on it. Create makes the object and
 * hands it out only if Init could build each part: first the words of the model, then the user's
 * words, the spatial model and the decoding stack, which points to the others. Afterwards Type
 * decodes touches in the current context, while AddWord, RemoveWord and Learn change the
 * vocabulary and then restart the search.
 */
#include "testing/typist.h"

#include <cstdint>
#include <limits>
#include <string_view>
#include <utility>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/model/search-params.h"
#include "inputmethod/keyboard/decoder/fst/spatial-model-factory.h"
#include "inputmethod/keyboard/decoder/proto/decoder-adaptation.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/typing.h"
#include "testing/user-model.h"

namespace fixtures {

using keyboard::decoder::BuildDecodingStack;
using keyboard::decoder::DecoderExperimentParams;
using keyboard::decoder::DecodingStackParts;
using keyboard::decoder::DynamicOovWords;
using keyboard::decoder::KeyboardDecoderParams;
using keyboard::decoder::MakeSpatialModel;
using keyboard::decoder::ModelWords;
using keyboard::decoder::TouchPointRange;
using keyboard::decoder::fst::FstDecoderHypothesisList;
using keyboard::decoder::fst::FstModel;
using speech_decoder::FstSearchParams;

std::unique_ptr<Typist> Typist::Create(const FstModel& model, Parts parts) {
  keyboard::decoder::fst::SearchParamsDefaults defaults;
  defaults.reset_omission_states = true;
  return Create(model, ConfigureSearchParams(model.params(), defaults), std::move(parts));
}

std::unique_ptr<Typist> Typist::Create(const FstModel& model, const FstSearchParams& params,
                                       Parts parts) {
  // The constructor copies the pointer to the user model before Init takes the rest of the parts.
  // It is private, which rules out std::make_unique.
  std::unique_ptr<Typist> typist(new Typist(model, params, parts.user_model));
  return typist->Init(std::move(parts)) ? std::move(typist) : nullptr;
}

Typist::Typist(const FstModel& model, const FstSearchParams& params,
               keyboard::decoder::lm::DynamicLm* user_model)
    : model_(model), params_(params), layout_(QwertyLayout()), user_model_(user_model) {}

bool Typist::Init(Parts parts) {
  words_ = ModelWords::Create(model_);
  if (words_ == nullptr) return false;
  KeyboardDecoderParams decoder_params;
  // The largest budget there is, so that the time a test machine takes does not decide which words
  // get in.
  decoder_params.set_new_vocabulary_budget_ms(std::numeric_limits<int32_t>::max());
  user_words_ = std::make_unique<DynamicOovWords>(
      decoder_params, &model_, words_.get(), [this](std::string_view word) {
        return user_model_ != nullptr && user_model_->ContainsTerm(word);
      });
  DecoderExperimentParams experiments;
  experiments.set_use_neural_spatial_model(true);
  // A spatial model brought by the caller wins; MakeSpatialModel is then not called at all.
  spatial_model_ = parts.spatial_model != nullptr
                       ? std::move(parts.spatial_model)
                       : MakeSpatialModel(model_, layout_, experiments, words_.get());
  if (spatial_model_ == nullptr) return false;

  // The stack gets plain pointers to members, so these must stay in place for as long as it is
  // used.
  DecodingStackParts stack;
  stack.model = &model_;
  stack.search_params = &params_;
  stack.layout = &layout_;
  stack.spatial_model = spatial_model_.get();
  stack.words = words_.get();
  stack.user_words = user_words_.get();
  if (user_model_ != nullptr) stack.user_models = {user_model_};
  stack.clock = std::move(parts.clock);
  stack_ = BuildDecodingStack(stack, experiments, /*adaptation=*/{});
  return stack_ != nullptr;
}

bool Typist::AddWord(std::string_view word) {
  user_words_->AddLater(word);
  // When the word is not taken, the search is left as it was and the result is false.
  return user_words_->AddNow(word) && SearchAnew();
}

bool Typist::RemoveWord(std::string_view word) {
  return user_words_->RemoveWord(word) && SearchAnew();
}

void Typist::Learn(std::string_view text, int times) {
  // Needs a user model. The text is taught first, so that the vocabulary built from the models can
  // hold its new words; the search restarts last, when both are up to date.
  Teach(text, times, user_model_);
  user_words_->AddVocabulary(stack_->user_models->BuildVocabulary());
  SearchAnew();
}

FstDecoderHypothesisList Typist::Type(const keyboard::decoder::TouchData& touches,
                                      bool with_completions) {
  const TouchPointRange range(&touches);
  const auto result = decoder().Decode(range, &context(), {});
  // Completions must join the result before GetResults reads it. The next keys come from the same
  // predictions, so without completions they are not set either.
  if (with_completions && !range.is_gesture()) {
    const auto predictions = decoder().GetCompletions(nullptr, nullptr, {});
    result->AddCompletions(predictions.completions, model_.params().tap_completion_cost());
    result->set_next_keys(decoder().GetNextKeys(predictions.next_keys));
  }
  FstDecoderHypothesisList list;
  result->GetResults({}, range, &list);
  list.Finalize();
  return list;
}

}  // namespace fixtures
