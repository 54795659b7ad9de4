/*
 * Builds paths of up to three words by asking the next-word predictor for the best word, appending
 * it to the context and asking again, then cuts each path to the length a neural model prefers.
 * PredictPaths starts from next words and ExtendCompletions from completions; both go through
 * ExtendPath and DecideWordCount. The context's text is changed on the way, so it must be back at
 * the caller's text before a new path starts.
 */
#include "inputmethod/keyboard/decoder/fst/prediction/graph-rescoring-multi-word-predictor.h"

#include <algorithm>
#include <cmath>
#include <string>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

using neural::FloatMatrix;
using speech_decoder::keyboard::WordCompletion;

constexpr size_t kNumExtended = 3;  // predictions or completions, the best ones

// For each length of the path, its probability and its number of characters. False when the costs
// give no probabilities.
bool MakeModelInput(int32_t offset, const WordPredictions& path, FloatMatrix* input) {
  float probability = 1;
  float length = -1;  // no blank before the first word
  // A running product and a running sum: "to day" with costs 0.5 and 1 gives probabilities 0.61
  // and 0.22 and lengths 2 and 6.
  for (size_t i = 0; i < path.size(); ++i) {
    float word_length = Utf8LengthInChars(path[i].first);
    // Characters typed already do not count, but at least one always remains.
    if (i == 0) word_length = std::max(word_length - offset, 1.0f);
    probability *= std::exp(-path[i].second);
    length += 1 + word_length;
    // A negative total cost would give more than 1. Written this way round, the test turns away
    // NaN too.
    if (!(probability >= 0 && probability <= 1)) return false;
    (*input)(0, i) = probability;
    (*input)(1, i) = length;
  }
  return true;
}

}  // namespace

GraphRescoringMultiWordPredictor::GraphRescoringMultiWordPredictor(
    NextWordPredictorInterface* next_word_predictor, const ::fst::SymbolTable* word_symbols,
    ::keyboard::lm::GraphRescoringModelInterface* model, const MultiWordParams& params)
    : next_word_predictor_(*CHECK_NOTNULL(next_word_predictor)),
      word_symbols_(*CHECK_NOTNULL(word_symbols)),
      model_(*CHECK_NOTNULL(model)),
      params_(params) {}

std::vector<WordPredictions> GraphRescoringMultiWordPredictor::PredictPaths(
    fst::WordContextInterface* context, int32_t num_predictions) {
  if (context == nullptr) return {};
  ScopedContextText context_text(context);
  PrepareContext(context);
  std::vector<WordPredictions> paths;
  // More words may be requested, and returned, than `num_predictions`; those after the first
  // kNumExtended stay single words.
  for (const auto& prediction : next_word_predictor_.Predict(
           context, std::max(params_.predictions_per_request, num_predictions))) {
    WordPredictions path = {prediction};
    if (paths.size() < kNumExtended) {
      // ExtendPath leaves its words in the context; without this the next path would go on from
      // the last one.
      context_text.Restore();
      AppendWord(prediction.first, context);
      ExtendPath(/*offset=*/0, context, &path);
    }
    paths.push_back(std::move(path));
  }
  return paths;
}

void GraphRescoringMultiWordPredictor::ExtendCompletions(const CompletionOptions& options,
                                                         fst::WordContextInterface* context,
                                                         std::vector<WordCompletion>* completions) {
  if (context == nullptr || completions == nullptr) return;
  const size_t count = std::min(kNumExtended, completions->size());
  MoveBestToFront(count, completions);
  const std::string separator(WordSeparatorFor(context->text()));
  for (size_t i = 0; i < count; ++i) {
    WordCompletion& completion = (*completions)[i];
    if (completion.path.empty()) continue;
    const ScopedContextText context_text(context);
    AppendCompletion(completion, word_symbols_, context);
    std::string text;
    for (const speech_decoder::Segment& segment : completion.path) {
      if (segment.olabel != 0)
        absl::StrAppend(&text, separator, word_symbols_.Find(segment.olabel));
    }
    WordPredictions path = {{text, completion.graph_cost}};
    ExtendPath(options.text_length, context, &path);
    // The first entry is the completion itself, so only the words after it are added.
    for (size_t j = 1; j < path.size(); ++j) {
      ExtendCompletion(word_symbols_.Find(path[j].first), path[j].second, &completion);
    }
  }
}

void GraphRescoringMultiWordPredictor::ExtendPath(int32_t offset,
                                                  fst::WordContextInterface* context,
                                                  WordPredictions* path) {
  if (params_.max_words < 2 || !AppendBestWord(context, path)) return;
  if (params_.max_words >= 3) {
    // The third word has to follow the second, which the context lacks until now.
    AppendWord(path->back().first, context);
    AppendBestWord(context, path);
  }
  // The count lies between 1 and the size of the path, so this only cuts.
  path->resize(DecideWordCount(offset, *path));
}

bool GraphRescoringMultiWordPredictor::AppendBestWord(fst::WordContextInterface* context,
                                                      WordPredictions* path) {
  PrepareContext(context);
  const WordPredictions best = next_word_predictor_.Predict(context, 1);
  if (best.empty()) return false;
  path->push_back(best.front());
  return true;
}

int32_t GraphRescoringMultiWordPredictor::DecideWordCount(int32_t offset,
                                                          const WordPredictions& path) {
  const int32_t size = path.size();
  FloatMatrix input(2, size);
  // Without usable input, or without one posterior for each length, nothing is proposed beyond the
  // first word.
  if (!MakeModelInput(offset, path, &input)) return 1;
  const FloatMatrix posteriors = model_.ComputePosteriors(input);
  if (posteriors.rows() != 1 || posteriors.cols() != size) return 1;

  int32_t limit = 1;
  // Counts the words that fit, the first one whatever its length. With `max_characters` at 12 and
  // three words allowed, "good morning everyone" has lengths 4, 12 and 21, and the limit is 2.
  while (limit < std::min(size, params_.max_words) && input(1, limit) <= params_.max_characters) {
    ++limit;
  }
  // When no length is better than all others, the longest is taken.
  const float* const p = posteriors.column(0);
  if (limit >= 3) {
    // Posteriors 0.4, 0.4 and 0.2 give 3, as neither of the first two beats the other.
    if (p[0] > p[1] && p[0] > p[2]) return 1;
    return p[1] > p[0] && p[1] > p[2] ? 2 : 3;
  }
  // A third posterior is ignored when the third word does not fit; a tie goes to two words.
  return limit == 2 && !(p[0] > p[1]) ? 2 : 1;
}

}  // namespace decoder
}  // namespace keyboard
