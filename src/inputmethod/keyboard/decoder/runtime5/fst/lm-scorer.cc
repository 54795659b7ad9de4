/*
 * Scores a single word as the continuation of a text, in the main model and in the user's models.
 * SetContext turns the text into labels and keeps one state for the main model and one for the
 * user's; Score starts from both and stores nothing, so many words can follow one SetContext.
 * Models work in costs, which are negated log-probabilities, hence the sign changes.
 */
#include "inputmethod/keyboard/decoder/runtime5/fst/lm-scorer.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>

#include "base/logging.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "speech/decoder2/rescoring/weight_combiner.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr float kUnknown = -std::numeric_limits<float>::infinity();
constexpr int32_t kContextStart = -1;

}  // namespace

LmScorer::LmScorer(std::string_view model_name, const fst::FstModel* model,
                   const speech::AugmentedSymbolTable* word_symbols,
                   DynamicLmRescoringModel* user_models)
    : model_(*CHECK_NOTNULL(model)),
      word_symbols_(*CHECK_NOTNULL(word_symbols)),
      user_models_(user_models),
      lm_state_(*model->lm_fst(), /*match_output=*/true) {
  index_by_name_.emplace(model_name, 0);
  if (user_models_ != nullptr) {
    // Slot 0 is the main model; the others follow from 1 in the order of user_models(), as Score
    // fills them. A repeated path keeps its first slot, yet the index still advances.
    int32_t index = 0;
    for (const auto& info : user_models_->user_models()) index_by_name_.emplace(info.path, ++index);
  }
}

int32_t LmScorer::IndexOf(std::string_view model_name) const {
  const auto found = index_by_name_.find(model_name);
  return found == index_by_name_.end() ? -1 : found->second;
}

void LmScorer::SetContext(std::string_view text) {
  fst::LmWordContext context(&word_symbols_, *model_.lm_fst(), nullptr);
  context.SetText(text);
  const bool at_sentence_start = context.at_sentence_start();
  std::vector<int32_t> labels = context.labels();
  // What lies before a word that only the user knows says nothing to the main model.
  const int64_t first_user_label = model_.lm_symbols()->AvailableKey();
  // Searching backwards finds the last such label: with a first user label of 800, {5, 900, 7}
  // becomes {-1, 7}.
  const auto unknown = std::find_if(labels.rbegin(), labels.rend(),
                                    [=](int32_t label) { return label >= first_user_label; });
  if (unknown != labels.rend()) {
    *unknown = kContextStart;
    labels.erase(labels.begin(), unknown.base() - 1);
  }
  // {5, 7} becomes {-1, 5, 7} in mid-sentence, while {-1, 7} keeps its single mark.
  if (!at_sentence_start && (labels.empty() || labels[0] != kContextStart)) {
    labels.insert(labels.begin(), kContextStart);
  }
  // It stays the same while a word is typed.
  if (main_state_ == ::fst::kNoStateId || labels != context_ ||
      at_sentence_start != at_sentence_start_) {
    main_state_ = lm_state_.GetState(labels, /*from_unigram=*/!at_sentence_start, &context_cost_);
    context_ = std::move(labels);
    at_sentence_start_ = at_sentence_start;
  }
  // Reads context_, because labels may have been moved from.
  if (user_models_ != nullptr) {
    user_state_ = user_models_->ContextState(context_, at_sentence_start_);
  }
}

std::vector<float> LmScorer::Score(std::string_view text) {
  const size_t num_user_models = user_models_ == nullptr ? 0 : user_models_->user_models().size();
  std::vector<float> scores(1 + num_user_models, kUnknown);
  if (ContainsSpace(text) || CountZeroWidthSpaceSegments(text) != 1) return scores;
  const std::string word = RemoveZeroWidthSpaces(text);
  const int64_t main_label = model_.lm_symbols()->Find(word);
  if (main_label > 0 && main_state_ != ::fst::kNoStateId) {
    // Starting at the cost of the context leaves the word's own share in the difference: 2.0
    // before and 5.5 after give -3.5.
    float cost = context_cost_;
    lm_state_.NextState(main_label, main_state_, &cost);
    scores[0] = context_cost_ - cost;
  }
  if (user_models_ == nullptr) return scores;
  // For a word that the main model lacks, -scores[0] is plus infinity.
  const std::vector<float> costs =
      user_models_->Costs(user_state_, word_symbols_.Find(word), -scores[0]);
  for (size_t i = 0; i < costs.size(); ++i) {
    if (costs[i] != speech_decoder::kNoScore) scores[i + 1] = -costs[i];
  }
  return scores;
}

}  // namespace decoder
}  // namespace keyboard
