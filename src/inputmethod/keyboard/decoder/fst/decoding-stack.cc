/*
 * Builds all that one language needs for decoding and predicting, in an order set by who uses
 * whom. The user's models come first, since they add symbols and vocabulary to the shared word
 * tables; the next-word predictor borrows them, and the phrase predictor and the decoder's
 * completions borrow that predictor in turn. The decoder comes last and takes ownership of the
 * user's models it searches with. BuildDecodingStack keeps plain pointers to what has been handed
 * on.
 */
#include "inputmethod/keyboard/decoder/fst/decoding-stack.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/prediction/subword-completion-predictor.h"
#include "inputmethod/keyboard/lm/base/constants.h"
#include "speech/decoder2/rescoring/rescoring_lm_params.pb.h"

namespace keyboard {
namespace decoder {
namespace {

// Null without any model of the user's.
std::unique_ptr<DynamicLmRescoringModel> MakeUserModels(const DecodingStackParts& stack,
                                                        const DecoderAdaptationParams& adaptation) {
  // The word tables stay untouched in this case, markers included.
  if (stack.user_models.empty()) return nullptr;
  // Contexts may begin with these.
  for (const char* marker : {::keyboard::lm::kSentenceStartText, ::keyboard::lm::kUnknownText})
    stack.words->symbols()->AddSymbol(marker);
  // The symbols are shared with the rest of the stack, not copied, so labels mean the same to the
  // user's models, the predictors and the decoder.
  auto model = std::make_unique<DynamicLmRescoringModel>(stack.user_models, stack.words->symbols(),
                                                         stack.model, adaptation);
  // A failure here ends the process; it is not reported as a null stack.
  CHECK(model->Init(speech_decoder::RescoringLmParams()));
  // Models of characters get here twice with the same words. That does no harm: words still
  // waiting are merged, and those that have an added symbol are skipped.
  stack.user_words->AddVocabulary(model->BuildVocabulary());
  return model;
}

// Words of the model that the user knows become likelier where the model has room for that.
void FavourUserWords(const DynamicLmRescoringModel& user_models, const ModelWords& words,
                     fst::FstKeyboardDecoderInterface* decoder) {
  user_models.ForEachDynamicWord([&](std::string_view word, bool in_main_model) {
    // Words outside the main model have no unigram there to change; they get their paths through
    // user_words instead.
    if (!in_main_model) return;
    // The label has to come from the model's own symbols, as the update changes the model's
    // unigram. The answer is ignored, so one refused word does not keep the rest from being tried.
    decoder->UpdateUnigram(words.model_symbols().Find(std::string(word)), word, /*add=*/true);
  });
}

std::unique_ptr<NextWordPredictorInterface> MakeNextWords(const DecodingStackParts& stack,
                                                          DynamicLmRescoringModel* user_models) {
  const fst::FstModel& model = *stack.model;
  NextWordPredictorParts parts;
  parts.main_lm = model.lm_fst();
  parts.word_symbols = stack.words->symbols();
  // Refers to the table of added symbols inside `words`, which is why that must outlive the
  // predictor.
  parts.extra_word_symbols = &stack.words->symbols()->GetAddedSymbols();
  parts.rescoring_model = user_models;
  parts.weight_discounter = model.weight_discounter();
  parts.bise_symbols = model.bise_symbols();
  return MakeNextWordPredictor(parts, model.params(), model.precomputed_predictions());
}

std::unique_ptr<MultiWordPredictorInterface> MakePhrases(
    NextWordPredictorInterface* next_word_predictor, const DecodingStackParts& stack,
    const DecoderExperimentParams& experiments) {
  // Decoding several words needs the predictor as much as predicting them does, so either switch
  // is enough.
  if (!experiments.enable_multi_word_prediction() && !experiments.enable_multi_word_decoding()) {
    return nullptr;
  }
  MultiWordPredictorParts parts;
  parts.next_word_predictor = next_word_predictor;
  parts.word_symbols = stack.words->symbols();
  parts.use_graph_rescoring = experiments.enable_graph_rescoring();
  // Passed on whatever the switch above says, and may be null even when it is on.
  parts.graph_rescoring_model = stack.phrase_lengths;
  MultiWordParams params;
  params.min_words = experiments.multi_word_min_words();
  params.max_words = experiments.multi_word_max_words();
  params.branching = experiments.multi_word_beam_width();
  params.word_penalty = experiments.multi_word_word_cost();
  params.gesture_word_penalty = experiments.multi_word_gesture_word_cost();
  params.cost_threshold = experiments.multi_word_max_cost();
  return MakeMultiWordPredictor(parts, stack.model->params(), params);
}

std::unique_ptr<fst::FstKeyboardDecoderInterface> MakeDecoder(
    const DecodingStackParts& stack, std::unique_ptr<DynamicLmRescoringModel> user_models,
    NextWordPredictorInterface* next_word_predictor) {
  fst::FstKeyboardDecoderParts parts;
  parts.model = stack.model;
  // Copied, as the parts own their search parameters; the wrapper below is given the same ones to
  // start from.
  parts.search_params = *stack.search_params;
  parts.word_symbols = stack.words->symbols();
  // The FST of the user's words is referred to, not copied. It changes as words come and go, so
  // that must not happen during a decode.
  parts.extra_lm = &stack.user_words->fst();
  parts.layout = stack.layout;
  parts.spatial_model = stack.spatial_model;
  parts.rescoring_model = std::move(user_models);
  // Completions may call on the next-word predictor, which therefore has to exist before the
  // decoder and outlive it.
  parts.completion_factory = CompletionFactoryFor(*stack.model, next_word_predictor);
  auto decoder = fst::FstKeyboardDecoder::Create(std::move(parts));
  if (decoder == nullptr) return nullptr;
  // Callers see only the wrapper, which owns the real decoder and measures decodes with the clock
  // of the parts.
  return std::make_unique<fst::LatencyAdaptingDecoder>(
      std::move(decoder), *stack.search_params, stack.model->params().latency_adaptation_params(),
      stack.clock);
}

}  // namespace

std::unique_ptr<DecodingStack> BuildDecodingStack(const DecodingStackParts& parts,
                                                  const DecoderExperimentParams& experiments,
                                                  const DecoderAdaptationParams& adaptation) {
  auto stack = std::make_unique<DecodingStack>();
  std::unique_ptr<DynamicLmRescoringModel> user_models = MakeUserModels(parts, adaptation);
  // Taken before the models are moved into the decoder below, after which `user_models` is empty.
  stack->user_models = user_models.get();
  // Here the decoder and the predictions each get a set of models of their own, and user_models is
  // turned to the set that the stack owns. Without models of the user's, both are null.
  if (parts.model->params().lm_type() == fst::CHAR_LM) {
    stack->prediction_user_models = MakeUserModels(parts, adaptation);
    stack->user_models = stack->prediction_user_models.get();
  }
  stack->next_word_predictor = MakeNextWords(parts, stack->user_models);
  // A missing predictor ends the process, whereas a missing decoder is answered with null below.
  CHECK(stack->next_word_predictor != nullptr)
      << "Unable to create next word predictor for lm_type " << parts.model->params().lm_type();
  stack->multi_word_predictor = MakePhrases(stack->next_word_predictor.get(), parts, experiments);

  stack->decoder = MakeDecoder(parts, std::move(user_models), stack->next_word_predictor.get());
  // Symbols and words that the user's models have added to the parts by now stay there.
  if (stack->decoder == nullptr) return nullptr;
  // Needs the finished decoder, since it is the decoder that changes the unigrams.
  if (stack->user_models != nullptr && parts.model->params().has_unigram_updater_params()) {
    FavourUserWords(*stack->user_models, *parts.words, stack->decoder.get());
  }
  return stack;
}

}  // namespace decoder
}  // namespace keyboard
