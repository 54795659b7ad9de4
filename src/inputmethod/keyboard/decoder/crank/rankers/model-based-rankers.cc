/*
 * Scores candidates with a small network that weighs the decoder's opinion against that of the
 * engines. Each ranker gathers the candidates from the responses and hands them to `Merge` with a
 * function that turns a pair of decoder and engine candidate into features. `Merge` pairs them by
 * lower-case text, and `Score` runs the network on the features. Scores are logarithms outside the
 * network and likelihoods inside it.
 */
#include "inputmethod/keyboard/decoder/crank/rankers/model-based-rankers.h"

#include <cmath>
#include <limits>

#include "absl/strings/str_format.h"
#include "base/strings.h"
#include "i18n/utf8/case_mapping.h"
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"

namespace keyboard::decoder::crank {
namespace {

std::string ModelPath(const RankerDefinition& definition) {
  return definition.model_files().empty() ? "" : definition.model_files(0).file_path();
}

// `input_size` is the ranker's own default and counts only when the definition doesn't set
// `model_input_size`.
TFLiteDnnModel::Shape ModelShape(const RankerDefinition& definition, int32_t input_size) {
  return {GetIntParam(definition.params(), "model_dims_size", 2),
          GetIntParam(definition.params(), "model_input_size", input_size),
          GetIntParam(definition.params(), "model_output_size", 1)};
}

// A missing candidate counts as impossible: null gives 0, a score of 0 gives 1 and -0.6931 gives
// about 0.5.
float Likelihood(const DecodedCandidate* candidate) {
  return candidate == nullptr ? 0 : std::exp(candidate->score());
}

}  // namespace

ModelBasedRanker::ModelBasedRanker(const RankerDefinition& definition, const char* name,
                                   int32_t input_size)
    : name_(name),
      version_(GetIntParam(definition.params(), "current_version", 0)),
      model_(ModelPath(definition), ModelShape(definition, input_size)) {}

std::string ModelBasedRanker::GetDump(bool) const {
  const TFLiteDnnModel::Shape& shape = model_.shape();
  return absl::StrFormat("[%s]\n version %d, dims size %d, in size %d, out size %d", name_,
                         version_, shape.dims, shape.input, shape.output);
}

float ModelBasedRanker::Score(const std::vector<float>& features) const {
  const std::vector<float> result = model_.RunInference(features);
  // Back to a logarithm, so an output of 0.5 becomes -0.6931. A failed run or a negative output
  // gives NaN, which turns into minus infinity and ranks at the bottom.
  const float score = result.empty() ? NAN : std::log(result[0]);
  return std::isnan(score) ? -std::numeric_limits<float>::infinity() : score;
}

// Starts from a copy of the decoder's list, so a joined candidate keeps the decoder's spelling:
// "Hello" from an engine joins "hello". `score` gets null for the side that lacks the text, but
// never for both.
RankerResponse ModelBasedRanker::Merge(const CandidateList& by_decoder,
                                       const CandidateList& by_engines, const Scorer& score) {
  RankerResponse response;
  CandidateList* const list = response.mutable_candidates();
  *list = by_decoder;
  StringMap<DecodedCandidate*> decoder_only;  // by lower-case text
  for (DecodedCandidate& candidate : *list) {
    decoder_only[Utf8ToLowerText(candidate.text())] = &candidate;
  }
  for (const DecodedCandidate& by_engine : by_engines) {
    const auto same = decoder_only.find(Utf8ToLowerText(by_engine.text()));
    if (same == decoder_only.end()) {
      DecodedCandidate* const added = list->Add();
      *added = by_engine;
      added->set_score(score(nullptr, &by_engine));
      continue;
    }
    DecodedCandidate* const joined = same->second;
    // The features need the decoder's own score, which is read here before the network's score
    // replaces it.
    joined->set_score(score(joined, &by_engine));
    JoinSources(by_engine, joined);
    // Keeps a candidate from being scored twice. What remains in the map is what no engine
    // suggested; a second engine candidate with the same text is added on its own.
    decoder_only.erase(same);
  }
  for (const auto& [text, candidate] : decoder_only)
    candidate->set_score(score(candidate, nullptr));
  SortByScore(list);
  return response;
}

DuetBaseRanker::DuetBaseRanker(const RankerDefinition& definition)
    : ModelBasedRanker(definition, "DuetBaseRanker", 2) {}

std::unique_ptr<DuetBaseRanker> DuetBaseRanker::Create(const RankerDefinition& definition) {
  std::unique_ptr<DuetBaseRanker> ranker(new DuetBaseRanker(definition));
  // Null unless the model is ready, so callers must check.
  return ranker->is_ready() ? std::move(ranker) : nullptr;
}

RankerResponse DuetBaseRanker::Rank(const std::vector<EngineOperationResponse>& responses) const {
  CandidateList by_decoder;
  CandidateList next_words;
  for (const EngineOperationResponse& response : responses) {
    // Assigns rather than appends: of several responses of the same kind the last one counts.
    // Responses from other sources are ignored.
    if (IsDecoderResponse(response)) by_decoder = GetDecoderCandidates(response);
    if (IsFrom(response, LanguageModelDescriptor::CRANK_TIV_NWP))
      next_words = response.candidates();
  }
  return Merge(by_decoder, next_words,
               [this](const DecodedCandidate* by_decoder, const DecodedCandidate* next_word) {
                 return Score({Likelihood(by_decoder), Likelihood(next_word)});
               });
}

TrioBaseRanker::TrioBaseRanker(const RankerDefinition& definition)
    : ModelBasedRanker(definition, "TrioBaseRanker", 3) {}

std::unique_ptr<TrioBaseRanker> TrioBaseRanker::Create(const RankerDefinition& definition) {
  std::unique_ptr<TrioBaseRanker> ranker(new TrioBaseRanker(definition));
  return ranker->is_ready() ? std::move(ranker) : nullptr;
}

RankerResponse TrioBaseRanker::Rank(const std::vector<EngineOperationResponse>& responses) const {
  CandidateList by_decoder;
  CandidateList by_engines;
  // How likely the engines think it that they don't know what comes next.
  float unknown_word = 0;
  // Both stay 0 unless the engine reports an `unk_score`; -2.1165 gives about 0.12. `IsFrom` is
  // false for a response without candidates, so its score isn't taken.
  float unknown_emoji = 0;
  for (const EngineOperationResponse& response : responses) {
    if (IsDecoderResponse(response)) {
      // Unlike in `DuetBaseRanker`, the candidates of several responses add up.
      by_decoder.MergeFrom(GetDecoderCandidates(response));
      continue;
    }
    by_engines.MergeFrom(response.candidates());
    if (!response.has_unk_score()) continue;
    const float unknown = std::exp(response.unk_score());
    if (IsFrom(response, LanguageModelDescriptor::CRANK_TIV_NWP)) unknown_word = unknown;
    if (IsFrom(response, LanguageModelDescriptor::CRANK_TIV_EMOJI)) unknown_emoji = unknown;
  }
  const auto score = [&](const DecodedCandidate* by_decoder, const DecodedCandidate* by_engine) {
    // The whole mask is compared, so a candidate with more than one source counts as neither next
    // word nor emoji.
    const int source = by_engine == nullptr ? 0 : by_engine->lm_mask();
    const DecodedCandidate* const next_word = source == kNextWord ? by_engine : nullptr;
    const DecodedCandidate* const emoji = source == kEmoji ? by_engine : nullptr;
    if (by_decoder == nullptr && next_word == nullptr && emoji == nullptr) {
      return by_engine->score();  // the network knows nothing of other engines
    }
    // With both present, the decoder's candidate decides whether this is a multi-word one.
    const DecodedCandidate& candidate = by_decoder != nullptr ? *by_decoder : *by_engine;
    // The order is fixed by the trained network: three likelihoods, three flags for who suggested
    // the text, the two unknowns and the multi-word flag. The flags tell a missing candidate from
    // one whose likelihood is nearly 0.
    return Score({Likelihood(by_decoder), Likelihood(next_word), Likelihood(emoji),
                  by_decoder != nullptr ? 1.0f : 0.0f, next_word != nullptr ? 1.0f : 0.0f,
                  emoji != nullptr ? 1.0f : 0.0f, unknown_word, unknown_emoji,
                  candidate.is_multi_word() ? 1.0f : 0.0f});
  };
  return Merge(by_decoder, by_engines, score);
}

}  // namespace keyboard::decoder::crank
