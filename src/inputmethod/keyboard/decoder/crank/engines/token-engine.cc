/*
 * The part that the network engines share: reading words from the context, finding their tokens,
 * ranking the scores and turning predictions into candidates. An engine first collects tokens with
 * GetLastWords and FindWord and then calls Predict. During that call the model runs the engine's
 * own callback, which uses KeepBest and then AddUnknown.
 */
#include "inputmethod/keyboard/decoder/crank/engines/token-engine.h"

#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "i18n/utf8/case_mapping.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"

namespace keyboard::decoder::crank {

TokenEngine::TokenEngine(EngineType type, DecodedCandidate prototype)
    : Engine(type, {SUGGESTION_MODE_NEXT_WORD}), prototype_(std::move(prototype)) {}

void TokenEngine::Predict(const std::vector<int32_t>& tokens, const std::string& preceding_text,
                          bad_word::BadWordServiceInterface* bad_words,
                          EngineOperationResponse* response) const {
  // Candidates keep the order of the predictions. One that is filtered out is not replaced, so
  // three predictions with one bad word give two candidates.
  for (const TokenPrediction& prediction : model_->RunInference(tokens)) {
    if (prediction.token == unknown_output_) {
      response->set_unk_score(prediction.score);
      continue;
    }
    const std::string text = outputs_->Find(prediction.token);
    if (text.empty() ||  // a network with more outputs than the table has symbols
        (filter_candidates_ && bad_words->IsBadCandidate(text, preceding_text, false))) {
      continue;
    }
    DecodedCandidate* const candidate = response->add_candidates();
    *candidate = prototype_;
    // Must follow the copy of the prototype, which overwrites all fields.
    candidate->set_text(text);
    candidate->set_score(prediction.score);
    VLOG(2) << "Handle(), " << EngineTypeName(GetType())
            << ": generated candidate :" << CandidateDebugString(*candidate);
  }
}

void TokenEngine::AddUnknown(const std::vector<float>& scores,
                             std::vector<TokenPrediction>* predictions) const {
  // The symbol may be missing from the table, which gives -1, or lie beyond the network's outputs.
  if (unknown_output_ < 0 || unknown_output_ >= static_cast<int64_t>(scores.size())) return;
  predictions->push_back({scores[unknown_output_], static_cast<int32_t>(unknown_output_)});
}

// Needs at least one sentence; callers check that first. Whitespace is trimmed and inner runs
// become one space, so " New\tYork " gives "New York", and a word that is only a separator
// disappears.
std::vector<std::string> GetLastWords(const PredictionContext& context) {
  std::vector<std::string> words;
  for (const std::string& word : context.sentences().rbegin()->words()) {
    words.push_back(absl::StrJoin(
        absl::StrSplit(word, absl::ByAnyChar(" \t\n\v\f\r"), absl::SkipEmpty()), " "));
    if (words.back().empty()) words.pop_back();
  }
  return words;
}

int64_t FindWord(const ::fst::SymbolTable& symbols, const std::string& word) {
  // The exact spelling goes first, so "May" and "may" can have tokens of their own. "HELLO" falls
  // back to "hello" if only that is in the table.
  const int64_t token = symbols.Find(word);
  return token != ::fst::kNoSymbol ? token : symbols.Find(Utf8ToLowerText(word));
}

std::vector<TokenPrediction> KeepBest(std::vector<TokenPrediction> predictions, int32_t count) {
  const auto rank = [](const TokenPrediction& p) {
    // NaN compares false with everything and would break the order that the sort needs, so it
    // ranks last. Equal scores go by the smaller token, which keeps the result repeatable: scores
    // of -1, NaN, -0.5 and -0.5 rank as tokens 2, 3, 0, 1.
    return std::make_tuple(std::isnan(p.score), std::isnan(p.score) ? 0 : -p.score, p.token);
  };
  // A negative count keeps nothing, and one that is too large keeps everything.
  const size_t kept = std::min<size_t>(std::max(count, 0), predictions.size());
  std::partial_sort(predictions.begin(), predictions.begin() + kept, predictions.end(),
                    [&](const auto& a, const auto& b) { return rank(a) < rank(b); });
  predictions.resize(kept);
  return predictions;
}

}  // namespace keyboard::decoder::crank
