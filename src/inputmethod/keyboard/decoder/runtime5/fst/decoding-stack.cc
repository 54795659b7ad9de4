/*
 * Puts together the predictors and the decoder for one model. The next-word predictor comes first,
 * because the predictor for several words borrows it, and the decoder is made last by the factory
 * that the caller hands in. The stack owns these three, but not the model, the words, the layout
 * or the spatial model, which go in as bare pointers.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/decoding-stack.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-factory.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-factory.h"
#include "speech/decoder2/contrib/keyboard/word_completions.h"

namespace keyboard {
namespace decoder {
namespace {

std::unique_ptr<NextWordPredictorInterface> MakeNextWords(const DecodingStackParts& stack) {
  const fst::FstModel& model = *stack.model;
  NextWordPredictorParts parts;
  parts.main_lm = model.lm_fst();
  parts.word_symbols = stack.words->symbols();
  parts.extra_word_symbols = &stack.words->symbols()->GetAddedSymbols();
  parts.weight_discounter = model.weight_discounter();
  parts.bise_symbols = model.bise_symbols();
  return MakeNextWordPredictor(parts, model.params(), model.precomputed_predictions());
}

std::unique_ptr<MultiWordPredictorInterface> MakePhrases(
    NextWordPredictorInterface* next_word_predictor, const DecodingStackParts& stack,
    const DecoderExperimentParams& experiments) {
  // Either experiment is enough, since one predictor serves both uses. With neither, the stack
  // goes without it, and its users must expect null.
  if (!experiments.enable_multi_word_prediction() && !experiments.enable_multi_word_decoding()) {
    return nullptr;
  }
  MultiWordPredictorParts parts;
  parts.next_word_predictor = next_word_predictor;
  parts.word_symbols = stack.words->symbols();
  parts.use_graph_rescoring = experiments.enable_graph_rescoring();
  MultiWordParams params;
  params.min_words = experiments.multi_word_min_words();
  params.max_words = experiments.multi_word_max_words();
  params.branching = experiments.multi_word_beam_width();
  params.word_penalty = experiments.multi_word_word_cost();
  params.gesture_word_penalty = experiments.multi_word_gesture_word_cost();
  params.cost_threshold = experiments.multi_word_max_cost();
  return MakeMultiWordPredictor(parts, stack.model->params(), params);
}

}  // namespace

std::unique_ptr<DecodingStack> BuildDecodingStack(const DecodingStackParts& parts,
                                                  const DecoderExperimentParams& experiments,
                                                  const fst::FstKeyboardDecoderFactory& factory) {
  auto stack = std::make_unique<DecodingStack>();
  stack->next_word_predictor = MakeNextWords(parts);
  // A missing next-word predictor ends the process, while a decoder that the factory cannot make
  // only leads to a null stack below.
  CHECK(stack->next_word_predictor != nullptr)
      << "Unable to create next word predictor for lm_type " << parts.model->params().lm_type();
  // The bare pointer holds to the end: members are destroyed in reverse order, so the borrower
  // goes before the predictor that it borrows.
  stack->multi_word_predictor = MakePhrases(stack->next_word_predictor.get(), parts, experiments);

  fst::FstKeyboardDecoderParts decoder;
  decoder.model = parts.model;
  // The search parameters are copied, unlike the model and the layout, so a later change has to be
  // handed to the decoder itself.
  decoder.search_params = *parts.search_params;
  decoder.word_symbols = parts.words->symbols();
  decoder.layout = parts.layout;
  decoder.spatial_model = parts.spatial_model;
  decoder.completion_factory = speech_decoder::keyboard::MakeWordCompletionPredictor;
  stack->decoder = factory(std::move(decoder));
  if (stack->decoder == nullptr) return nullptr;
  return stack;
}

}  // namespace decoder
}  // namespace keyboard
