/*
 * Predicts the next word of the last sentence with a recurrent network, using one symbol table for
 * both its input and its output. The constructor reads that table before it creates the model,
 * because PickWords, which the model calls after each step, relies on the special symbols found
 * there. Handle turns the sentence into tokens and leaves the run, the filtering and the response
 * to Predict.
 */
#include "inputmethod/keyboard/decoder/crank/engines/tflite-nwp-engine.h"

#include "absl/strings/str_format.h"
#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "speech/portable/fst/symbol_files.h"

namespace keyboard::decoder::crank {
namespace {

DecodedCandidate Prototype() {
  DecodedCandidate candidate;
  candidate.set_kind(DecodedCandidate::KIND_WORD);
  candidate.set_lm_mask(1 << LanguageModelDescriptor::CRANK_TIV_NWP);
  candidate.set_origin(DecodedCandidate::ORIGIN_DECODER);
  return candidate;
}

}  // namespace

TFLiteNwpEngine::TFLiteNwpEngine(const EngineDefinition& definition)
    : TokenEngine(TFLITE_NWP, Prototype()) {
  metrics::MetricsManager::GetInstance()->RecordIntegerHistogramByName("Crank.Engine.Nwp.Setup",
                                                                       SetUp(definition));
}

// Code 3 covers both an unreadable table and a network that isn't ready; the log tells them apart.
// As in the emoji engine, a failure leaves an engine that exists but answers with empty responses.
int TFLiteNwpEngine::SetUp(const EngineDefinition& definition) {
  if (!definition.has_params()) {
    VLOG(1) << "TFLiteNwpEngine(): Missing engine params";
    return 1;
  }
  if (definition.model_files_size() != 2) return 2;
  const KeyValueParams& params = definition.params();
  num_predictions_ = GetIntParam(params, "nwp_num_vocabulary_predictions", 5);
  filter_candidates_ = GetBoolParam(params, "nwp_filter_candidates", true);
  outputs_ = speech::ReadTextSymbols(definition.model_files(1).file_path());
  if (outputs_ == nullptr) {
    VLOG(2) << "TFLiteNwpEngine() " << EngineTypeName(GetType()) << " Invalid syms file.";
    return 3;
  }
  unknown_output_ = outputs_->Find("<UNK>");
  sentence_start_ = outputs_->Find("<S>");
  sentence_end_ = outputs_->Find("</S>");
  model_ = std::make_unique<TFLiteRnnModel>(
      definition.model_files(0).file_path(), GetIntParam(params, "nwp_cache_size", 500), GetType(),
      [this](const std::vector<float>& scores) { return PickWords(scores); });
  return IsReady() ? 0 : 3;
}

std::vector<TokenPrediction> TFLiteNwpEngine::PickWords(const std::vector<float>& scores) const {
  std::vector<TokenPrediction> words;
  for (size_t i = 0; i < scores.size(); ++i) {
    const auto token = static_cast<int32_t>(i);
    // These symbols are not words to suggest. They are dropped before KeepBest so that they don't
    // use up places: with a limit of 5, five words remain even if the unknown symbol scored best.
    if (token == unknown_output_ || token == sentence_start_ || token == sentence_end_) continue;
    words.push_back({scores[i], token});
  }
  words = KeepBest(std::move(words), num_predictions_);
  // Added beyond the limit, so there can be one entry more than num_predictions_. Predict reports
  // it as the unknown score and not as a candidate.
  AddUnknown(scores, &words);
  return words;
}

EngineOperationResponse TFLiteNwpEngine::Handle(bad_word::BadWordServiceInterface* bad_words,
                                                const EngineOperationContext& context) {
  EngineOperationResponse response;
  if (!IsReady() || context.prediction_context().sentences().empty()) {
    VLOG(2) << "Handle(), " << EngineTypeName(GetType())
            << ": no result, reason=" << (IsReady() ? "invalid prediction_context" : "not ready");
    return response;
  }
  const std::vector<std::string> words = GetLastWords(context.prediction_context());
  // The start symbol gives the network something to read even when the sentence has no words yet.
  // It also gives all sentences a common beginning, whose state the model can reuse.
  std::vector<int32_t> tokens = {static_cast<int32_t>(sentence_start_)};
  for (const std::string& word : words) {
    const int64_t token = FindWord(*outputs_, word);
    // Unlike the emoji engine, this one carries on after an unknown word: "Hello qzx" becomes the
    // start symbol, the token of "Hello" or else "hello", and the unknown symbol.
    tokens.push_back(token == ::fst::kNoSymbol ? unknown_output_ : token);
  }
  // The filter gets the words as they were typed, not the lower case forms that the lookup may
  // have used.
  Predict(tokens, absl::StrJoin(words, " "), bad_words, &response);
  return response;
}

std::string TFLiteNwpEngine::GetDump(bool) const {
  return absl::StrFormat("[TFLiteNwpEngine] \nReady? %d, Version? %d, FilterCandidates? %d",
                         IsReady(), 0, filter_candidates_);
}

}  // namespace keyboard::decoder::crank
