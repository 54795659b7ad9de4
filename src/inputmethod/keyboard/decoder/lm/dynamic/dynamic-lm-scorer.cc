/*
 * Answers for words that follow a fixed context, by putting the context's words before those of
 * the call and asking the model about the whole row. The context is split once, in the
 * constructor. A corrupted model is not asked: Score gives minus infinity and Predict an empty
 * list.
 */
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-scorer.h"

#include <cstdint>
#include <limits>

#include "absl/strings/str_split.h"
#include "base/strings.h"

namespace keyboard::decoder::lm {

DynamicLmScorer::DynamicLmScorer(const DynamicLm* model, std::string_view context)
    : model_(*model), context_(absl::StrSplit(Sv(context), ' ', absl::SkipEmpty())) {}

std::vector<std::string> DynamicLmScorer::WithContext(absl::Span<const std::string> words) const {
  std::vector<std::string> all = context_;
  all.insert(all.end(), words.begin(), words.end());
  return all;
}

float DynamicLmScorer::UnknownScore() const { return -std::numeric_limits<float>::infinity(); }

float DynamicLmScorer::Score(absl::Span<const std::string> words) const {
  if (model_.IsCorrupted()) return UnknownScore();
  // LogProb has to be given a place for the matched order; the score does not depend on it.
  int32_t matched_order;
  return model_.LogProb(WithContext(words), &matched_order);
}

std::vector<std::pair<std::string, float>> DynamicLmScorer::Predict(
    absl::Span<const std::string> words) const {
  if (model_.IsCorrupted()) return {};
  const std::vector<std::string> all = WithContext(words);
  const std::vector<int32_t> history = model_.HistoryIds(all);
  if (history.empty()) return {};
  return model_.NextWords(history, all.size());
}

}  // namespace keyboard::decoder::lm
