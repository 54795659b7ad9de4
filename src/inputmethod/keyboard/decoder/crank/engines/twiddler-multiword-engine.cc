/*
 * Turns the phrases of the global twiddler state into candidates that continue the last sentence.
 * `Handle` picks the text to look up by suggestion mode: while a word is being typed it tries the
 * decoder's candidates in place of that word, else it takes the sentence as it stands.
 * `AddPhrases` does the lookup and fills the response. The phrases are not copied into the engine
 * but read from the shared state at each request, and a request that can't be served gets an empty
 * response.
 */
#include "inputmethod/keyboard/decoder/crank/engines/twiddler-multiword-engine.h"

#include <optional>
#include <vector>

#include "absl/strings/str_cat.h"
#include "absl/strings/str_format.h"
#include "absl/strings/str_join.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/crank/debug-texts.h"
#include "inputmethod/keyboard/decoder/crank/key-value-params.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"

namespace keyboard::decoder::crank {
namespace {

// Two bits. `IsFrom` wants a mask of exactly one, so it matches no source for these candidates,
// and `CompositeRanker` gives them to its rules.
constexpr int kSources =
    1 << LanguageModelDescriptor::APP_INDEXING | 1 << LanguageModelDescriptor::CONTEXTUAL;

}  // namespace

TwiddlerMultiwordEngine::TwiddlerMultiwordEngine(const EngineDefinition& definition)
    : Engine(TWIDDLER_MULTIWORD, {SUGGESTION_MODE_COMPLETION, SUGGESTION_MODE_NEXT_WORD}),
      phrases_(lm::GetGlobalTwiddlerState()),
      score_boost_(GetFloatParam(definition.params(), "twiddler_multiword_score_boost", 1)),
      suggest_score_(GetFloatParam(definition.params(), "twiddler_multiword_suggest_score", -10)) {}

EngineOperationResponse TwiddlerMultiwordEngine::Handle(bad_word::BadWordServiceInterface*,
                                                        const EngineOperationContext& context) {
  const std::string log_start = "Handle(): " + EngineTypeName(GetType());
  const PredictionContext& prediction = context.prediction_context();
  EngineOperationResponse response;
  if (prediction.sentences().empty()) {
    VLOG(2) << log_start << ": no result, reason=invalid prediction_context";
    return response;
  }
  // Checked first because an unset protobuf field would read as its default mode.
  if (!prediction.has_suggestion_mode()) {
    VLOG(2) << log_start << ": no result, reason=no suggestion mode";
    return response;
  }
  const auto& words = prediction.sentences().rbegin()->words();
  switch (prediction.suggestion_mode()) {
    case SUGGESTION_MODE_COMPLETION: {
      VLOG(2) << log_start << "COMPLETION MODE.";
      // The last word is the one being typed, which the decoder's candidates replace. An empty
      // sentence has no last word, and stepping back from its end would leave the list.
      const auto end = words.empty() ? words.end() : words.end() - 1;
      const std::string before = absl::StrJoin(words.begin(), end, " ");
      for (const DecodedCandidate& candidate : prediction.candidates()) {
        VLOG(2) << log_start << ": Given decoder candidate: " << candidate.text();
        // With the default boost of 1, a candidate scored -2 gives its phrases -1, ahead of the
        // candidate itself.
        const Start start{candidate.text(), DecodedCandidate::KIND_UNFINISHED_WORD,
                          candidate.score() + score_boost_};
        // The first candidate with a phrase wins. Later ones are not looked up, so the order in
        // which the decoder lists them matters.
        if (AddPhrases(before, start, &response)) break;
      }
      break;
    }
    case SUGGESTION_MODE_NEXT_WORD:
      VLOG(2) << log_start << "PREDICTION MODE.";
      // No word is being typed, so there is no decoder score to build on and all phrases get the
      // same fixed score.
      AddPhrases(absl::StrJoin(words, " "), {"", DecodedCandidate::KIND_WORD, suggest_score_},
                 &response);
      break;
    default:
      VLOG(2) << log_start << "UNSUPPORTED MODE: " << prediction.suggestion_mode();
  }
  return response;
}

bool TwiddlerMultiwordEngine::AddPhrases(const std::string& context, const Start& start,
                                         EngineOperationResponse* response) const {
  const std::string log_start = "Handle(): " + EngineTypeName(GetType());
  const std::string text = start.word.empty() ? context : absl::StrCat(context, " ", start.word);
  VLOG(2) << "Context used: " << text;
  bool found = false;
  for (const auto& completion : phrases_->GetCompletions(text)) {
    const std::optional<lm::TwiddlerState::Candidate> phrase =
        phrases_->GetCandidate(completion.candidate_text);
    // A completion without its full phrase is passed over and doesn't count as found, so `Handle`
    // may go on to the next decoder candidate.
    if (!phrase.has_value()) {
      LOG(WARNING) << "Full string candidate not present.";
      continue;
    }
    DecodedCandidate* const candidate = response->add_candidates();
    // The start word is part of the suggestion: "tomorrow" with the completion "morning" becomes
    // "tomorrow morning". Without a start word the completion stands alone.
    candidate->set_text(start.word.empty() ? completion.text
                                           : absl::StrCat(start.word, " ", completion.text));
    candidate->set_score(start.score);
    candidate->set_kind(start.kind);
    candidate->set_lm_mask(kSources);
    candidate->set_origin(DecodedCandidate::ORIGIN_MULTI_WORD_ENGINE);
    if (phrase->ui_description.empty()) {
      VLOG(2) << log_start << " : Candidate with no ui_description encountered. : "
              << CandidateDebugString(*candidate);
    } else {
      candidate->set_ui_description(phrase->ui_description);
    }
    VLOG(2) << log_start << ": generated candidate :" << CandidateDebugString(*candidate);
    found = true;
  }
  return found;
}

std::string TwiddlerMultiwordEngine::GetDump(bool) const {
  return absl::StrFormat(
      "[TwiddlerMultiwordEngine]\nTWState Num Active: %d score boost: %f suggest score:%f",
      phrases_->NumCandidates(), score_boost_, suggest_score_);
}

}  // namespace keyboard::decoder::crank
