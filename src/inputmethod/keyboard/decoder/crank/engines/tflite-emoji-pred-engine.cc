/*
 * Predicts emoji for the last sentence with a recurrent network whose output is corrected for how
 * common each emoji is. Setup reads the tables first and builds the model last, handing it
 * PickEmoji as the function that turns raw scores into predictions. Handle maps the words to
 * tokens and lets Predict run the model and fill the response. The model remembers the results of
 * PickEmoji, so whatever that method uses must be set before the first request and stay the same.
 */
#include "inputmethod/keyboard/decoder/crank/engines/tflite-emoji-pred-engine.h"

#include <cmath>
#include <limits>

#include "absl/strings/numbers.h"
#include "absl/strings/str_format.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/files.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/emoji.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "speech/portable/fst/symbol_files.h"

namespace keyboard::decoder::crank {
namespace {

// What all emoji candidates have in common; Predict copies it and adds the text and the score.
DecodedCandidate Prototype() {
  DecodedCandidate candidate;
  candidate.set_kind(DecodedCandidate::KIND_EMOJI);
  candidate.set_lm_mask(1 << LanguageModelDescriptor::CRANK_TIV_EMOJI);
  candidate.set_origin(DecodedCandidate::ORIGIN_OUTSIDE);
  return candidate;
}

}  // namespace

TFLiteEmojiPredEngine::TFLiteEmojiPredEngine(const EngineDefinition& definition)
    : TokenEngine(TFLITE_EMOJI_PRED, Prototype()) {
  // A failed setup doesn't stop construction. Its code goes to the histogram, and Handle then
  // gives empty responses because IsReady() is false.
  metrics::MetricsManager::GetInstance()->RecordIntegerHistogramByName("Crank.Engine.Emoji.Setup",
                                                                       SetUp(definition));
}

// The codes are 1 for missing parameters, 2 for a wrong number of files, 3 for the word table, 4
// for the emoji table, 5 for the usage counts and 6 for the network. They are recorded as metrics,
// so a new failure needs a new number rather than a reused one.
int TFLiteEmojiPredEngine::SetUp(const EngineDefinition& definition) {
  if (!definition.has_params()) {
    VLOG(1) << "TFLiteEmojiPredEngine(): Missing engine params";
    return 1;
  }
  if (definition.model_files_size() != 4) {
    VLOG(1) << "TFLiteEmojiPredEngine(): Incorrect number of file descriptors.";
    return 2;
  }
  const KeyValueParams& params = definition.params();
  filter_candidates_ = GetBoolParam(params, "emoji_filter_candidates", true);
  filter_preceding_text_ = GetBoolParam(params, "emoji_filter_preceding_text", true);
  unknown_threshold_ = GetFloatParam(params, "emoji_predictor_unk_threshold", -6);
  num_predictions_ = GetIntParam(params, "emoji_num_vocabulary_predictions", 3);
  if (const int failure = ReadAdditionalFiles(definition); failure != 0) return failure;
  // The callback holds a pointer to this engine, so the engine must stay at its address for as
  // long as it owns the model.
  model_ = std::make_unique<TFLiteRnnModel>(
      definition.model_files(0).file_path(), GetIntParam(params, "emoji_cache_size", 500),
      GetType(), [this](const std::vector<float>& scores) { return PickEmoji(scores); });
  return IsReady() ? 0 : 6;
}

int TFLiteEmojiPredEngine::ReadAdditionalFiles(const EngineDefinition& definition) {
  words_ = speech::ReadTextSymbols(definition.model_files(1).file_path());
  if (words_ == nullptr) {
    VLOG(2) << "ReadAdditionalFiles() " << EngineTypeName(GetType()) << " Invalid token_syms file.";
    return 3;
  }
  outputs_ = speech::ReadTextSymbols(definition.model_files(2).file_path());
  if (outputs_ == nullptr) {
    VLOG(2) << "ReadAdditionalFiles() " << EngineTypeName(GetType()) << " Invalid emoji_syms file.";
    return 4;
  }
  // A table without this symbol gives -1, which equals no index in PickEmoji and makes AddUnknown
  // do nothing.
  unknown_output_ = outputs_->Find("<UNK>");
  // An exponent below 1 softens the correction: with 0.7, counts of 1000 and 10 become divisors of
  // about 126 and 5, so a hundredfold use weighs only about 25 times as much.
  const float factor = GetFloatParam(definition.params(), "emoji_predictor_scaling_factor", 0.7);
  return ReadEmojiDistributionFile(definition.model_files(3).file_path(), factor) ? 0 : 5;
}

bool TFLiteEmojiPredEngine::ReadEmojiDistributionFile(const std::string& path,
                                                      float scaling_factor) {
  const auto fail = [this](const char* reason) {
    VLOG(2) << "ReadEmojiDistributionFile() " << EngineTypeName(GetType()) << reason;
    return false;
  };
  std::string bytes;
  if (ReadWholeFile(path, &bytes) != FileReading::kDone) {
    return fail(": Unable to open emoji_scale file");
  }
  // The pieces are views into `bytes`, which has to stay unchanged while they are in use. An empty
  // file gives one empty piece, which is removed, and counts as a valid file without scales. An
  // empty line in the middle is an error.
  std::vector<absl::string_view> lines = absl::StrSplit(bytes, '\n');
  if (lines.back().empty()) lines.pop_back();  // what follows the last line feed
  StringSet seen;
  for (const absl::string_view line : lines) {
    const std::vector<std::string> pieces = absl::StrSplit(line, ',');
    int64_t count;
    if (pieces.size() < 2 || !absl::SimpleAtoi(pieces[1], &count)) {
      return fail(": Invalid emoji_scale file");
    }
    const auto scale = static_cast<float>(std::pow(count, double{scaling_factor}));
    // The first line of an emoji wins, even if its scale can't be used: after "x,0" a later "x,5"
    // is ignored. Writing !(scale > 0) also catches the NaN that a negative count gives.
    if (!seen.insert(pieces[0]).second || !(scale > 0) || !std::isfinite(scale)) continue;
    // Emoji that the table lacks all land under the key -1, which no output index ever looks up.
    scales_.emplace(outputs_->Find(pieces[0]), scale);
  }
  return true;
}

// Divides and makes all likelihoods add up to 1 again.
std::vector<TokenPrediction> TFLiteEmojiPredEngine::PickEmoji(
    const std::vector<float>& scores) const {
  std::vector<TokenPrediction> emoji;
  double total = 0;
  for (size_t i = 0; i < scores.size(); ++i) {
    const auto token = static_cast<int32_t>(i);
    if (token == unknown_output_) continue;
    const auto scale = scales_.find(token);
    // Nobody used the others.
    const double divisor =
        scale == scales_.end() ? std::numeric_limits<float>::max() : scale->second;
    // With likelihoods of 0.6 and 0.2 and divisors of 126 and 5, the quotients are about 0.0048
    // and 0.04. Divided by their sum they become 0.11 and 0.89, so the rarer emoji wins. An emoji
    // without a scale loses about 88.7 from its logarithm and ends up far behind.
    total += std::exp(double{scores[i]}) / divisor;
    emoji.push_back({static_cast<float>(scores[i] - std::log(divisor)), token});
  }
  // Keeps nothing when the total is 0, infinite or NaN, since its logarithm would spoil every
  // score. The total covers all emoji, so the few that are kept usually add up to less than 1.
  emoji = KeepBest(std::move(emoji), total > 0 && std::isfinite(total) ? num_predictions_ : 0);
  for (TokenPrediction& prediction : emoji) prediction.score -= std::log(total);
  // Comes after the scaling, so the unknown token keeps the network's own score and takes none of
  // the places of the emoji.
  AddUnknown(scores, &emoji);
  return emoji;
}

EngineOperationResponse TFLiteEmojiPredEngine::Handle(bad_word::BadWordServiceInterface* bad_words,
                                                      const EngineOperationContext& context) {
  EngineOperationResponse response;
  if (!IsReady() || context.prediction_context().sentences().empty()) {
    VLOG(2) << "Handle(): no result, reason="
            << (IsReady() ? "invalid prediction_context" : "not ready");
    return response;
  }
  const std::vector<std::string> words = GetLastWords(context.prediction_context());
  const std::string text = absl::StrJoin(words, " ");
  // Checked before the network runs. The service is used only when a filter is on, and must not be
  // null then.
  if (filter_preceding_text_ && bad_words->IsBadPhrase(text, false)) return response;
  const std::vector<int32_t> tokens = FindTokens(words);
  if (tokens.empty()) return response;
  // Set only once there are tokens to predict from; the earlier returns leave the threshold unset.
  response.set_unk_threshold(unknown_threshold_);
  Predict(tokens, text, bad_words, &response);
  return response;
}

std::vector<int32_t> TFLiteEmojiPredEngine::FindTokens(
    const std::vector<std::string>& words) const {
  std::vector<int32_t> tokens;
  for (const std::string& word : words) {
    const int64_t token = FindWord(*words_, word);
    // An emoji missing from the word table is passed over, so "good", an emoji and "morning" give
    // the tokens of the two words. Any other unknown word gives up the whole sentence.
    if (token == ::fst::kNoSymbol && TextStartsWithEmoji(word)) continue;
    if (token == ::fst::kNoSymbol || token == words_->Find("<UNK>")) {
      VLOG(2) << "Handle(): no result, reason=found <unk>";
      return {};
    }
    tokens.push_back(token);
  }
  if (tokens.empty()) VLOG(2) << "Handle(): no result, reason = empty context";
  return tokens;
}

std::string TFLiteEmojiPredEngine::GetDump(bool) const {
  return absl::StrFormat(
      "[TFLiteEmojiPredEngine] \nReady? %d, Version? %d, FilterCandidates? %d, FilterContext? %d",
      IsReady(), 0, filter_candidates_, filter_preceding_text_);
}

}  // namespace keyboard::decoder::crank
