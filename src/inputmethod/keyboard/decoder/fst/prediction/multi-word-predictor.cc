/*
 * Finds phrases with a depth-first search that asks for the next word, appends it to the context
 * and asks again. Plain predictions and completions both enter through FindPaths, which fills a
 * Search that the recursion in Expand shares. The caller's context is edited in place along the
 * way, so each level keeps the text it has to return to.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor.h"

#include <algorithm>

#include "base/logging.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {

using speech_decoder::keyboard::WordCompletion;

std::unique_ptr<MultiWordPredictor> MultiWordPredictor::Create(
    NextWordPredictorInterface* next_word_predictor, const ::fst::SymbolTable* word_symbols,
    const MultiWordParams& params) {
  if (next_word_predictor == nullptr || word_symbols == nullptr) return nullptr;
  return std::unique_ptr<MultiWordPredictor>(
      new MultiWordPredictor(next_word_predictor, word_symbols, params));
}

MultiWordPredictor::MultiWordPredictor(NextWordPredictorInterface* next_word_predictor,
                                       const ::fst::SymbolTable* word_symbols,
                                       const MultiWordParams& params)
    : next_word_predictor_(*next_word_predictor), word_symbols_(*word_symbols), params_(params) {}

std::vector<WordPredictions> MultiWordPredictor::PredictPaths(fst::WordContextInterface* context,
                                                              int32_t num_predictions) {
  if (context == nullptr) return {};
  return FindPaths(context, /*is_gesture=*/false, /*offset=*/0, num_predictions);
}

void MultiWordPredictor::ExtendCompletions(const CompletionOptions& options,
                                           fst::WordContextInterface* context,
                                           std::vector<WordCompletion>* completions) {
  if (context == nullptr || completions == nullptr) return;
  // The count is fixed before the loop, so phrases appended below are not extended themselves.
  size_t count = completions->size();
  if (params_.branching >= 1) {
    count = std::min<size_t>(count, params_.branching);
    MoveBestToFront(count, completions);
  }
  for (size_t i = 0; i < count; ++i) {
    // A copy, because push_back below may move the vector's elements.
    const WordCompletion completion = (*completions)[i];
    if (completion.path.empty()) continue;
    // Ends the loop and does not merely skip this completion, so those after it get no phrases
    // either.
    if (completion.path.back().graph_cost > params_.cost_threshold) return;
    const ScopedContextText context_text(context);
    AppendCompletion(completion, word_symbols_, context);
    // Measures what the completion added to the text, so that the length limit covers it together
    // with the words that follow.
    const int32_t offset =
        Utf8LengthInChars(context->text()) - Utf8LengthInChars(context_text.text());
    for (const WordPredictions& path : FindPaths(context, options.is_gesture, offset, 0)) {
      WordCompletion extended = completion;
      for (const auto& [word, cost] : path) {
        ExtendCompletion(word_symbols_.Find(word), cost, &extended);
      }
      // Holds because Expand adds a word to a path before it stores the path.
      CHECK(extended.path.size() > completion.path.size());
      completions->push_back(std::move(extended));
    }
  }
}

std::vector<WordPredictions> MultiWordPredictor::FindPaths(fst::WordContextInterface* context,
                                                           bool is_gesture, int32_t offset,
                                                           int32_t min_predictions) {
  const float penalty = params_.word_penalty + (is_gesture ? params_.gesture_word_penalty : 0);
  Search search = {context, penalty, offset, min_predictions, {}};
  Expand({}, 1, &search);
  // The move is spelled out since returning a member of a local would copy it.
  return std::move(search.paths);
}

void MultiWordPredictor::Expand(const WordPredictions& prefix, int32_t words_predicted,
                                Search* search) {
  CHECK(words_predicted > 0);
  // Taken before PrepareContext, so that Restore also undoes the preparation.
  ScopedContextText context_text(search->context);
  PrepareContext(search->context);
  const WordPredictions predictions = next_word_predictor_.Predict(
      search->context, std::max(params_.predictions_per_request, search->min_predictions));

  // The first word of a plain prediction is listed at any cost. With a threshold of 2, a first
  // word at 3 is listed but not followed.
  const bool takes_any_cost = words_predicted == 1 && search->offset == 0;
  for (size_t i = 0; i < predictions.size(); ++i) {
    // Leaving the loop here and below counts on predictions that come cheapest first. Past the
    // first word, branching limits what is listed as well as what is followed.
    if (words_predicted > 1 && !IsFollowed(i)) return;
    const auto& [word, cost] = predictions[i];
    if (!takes_any_cost && cost > params_.cost_threshold) return;
    WordPredictions path = prefix;
    // The penalty is paid per word, but the threshold is compared with the cost without it.
    path.emplace_back(word, cost + search->word_penalty);
    const int32_t length = search->offset + PathLength(path);
    // A single word may exceed the limit and is still listed; it just gets no successor.
    if (words_predicted >= 2 && length > params_.max_characters) return;
    if (words_predicted >= params_.min_words) search->paths.push_back(path);

    if (words_predicted < params_.max_words && length <= params_.max_characters && IsFollowed(i) &&
        cost <= params_.cost_threshold) {
      // Without this, the second candidate would be appended to the text left by the first.
      context_text.Restore();
      AppendWord(word, search->context);
      Expand(path, words_predicted + 1, search);
    }
  }
}

bool MultiWordPredictor::IsFollowed(size_t index) const {
  // Zero or less means no limit. The cast is reached only by positive values.
  return params_.branching <= 0 || index < static_cast<size_t>(params_.branching);
}

}  // namespace decoder
}  // namespace keyboard
