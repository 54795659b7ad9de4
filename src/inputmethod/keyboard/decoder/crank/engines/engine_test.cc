/*
 * Checks through CreateEngine which engine types can be built, in which suggestion modes each one
 * dispatches, and how phrases from the global TwiddlerState become candidates. The definitions
 * carry nothing but a type, so the network engines are built here without their files and need
 * only exist and answer the trigger question. The phrase test fills the shared state, builds a new
 * engine for each query and empties the state again.
 */
#include "inputmethod/keyboard/decoder/crank/engines/engine.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "inputmethod/keyboard/decoder/lm/dynamic/twiddler-state.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-dynamic-lm.pb.h"

namespace keyboard::decoder::crank {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

std::unique_ptr<Engine> Create(EngineType type) {
  EngineDefinition definition;
  definition.set_type(type);
  return CreateEngine(definition);
}

// The numbers are values of SuggestionMode: 1 is completion, 2 next word, 3 sentence start and 4
// an empty field. A mode list passed to an Engine constructor has to agree with its row here.
TEST(EngineTest, TakesPartInItsOwnModesOnly) {
  const struct {
    EngineType type;
    std::vector<int> modes;
  } kCases[] = {
      {FAKE, {2, 3}},           {FAKE_DEPENDENT, {3}},
      {TFLITE_NWP, {2}},        {HOST_APPLICATION_CANDIDATE_ENGINE, {4}},
      {TFLITE_EMOJI_PRED, {2}}, {TWIDDLER_MULTIWORD, {1, 2}},
  };
  for (const auto& c : kCases) {
    const std::unique_ptr<Engine> engine = Create(c.type);
    // Ends the test at a null engine, because the next lines dereference it.
    ASSERT_NE(engine, nullptr) << c.type;
    EXPECT_EQ(engine->GetType(), c.type);
    std::vector<int> modes;
    for (int mode = SuggestionMode_MIN; mode <= SuggestionMode_MAX; ++mode) {
      EngineShouldTriggerCriteria criteria;
      criteria.set_suggestion_mode(static_cast<SuggestionMode>(mode));
      // A gesture must dispatch no engine, whatever the mode. The same criteria are then asked
      // again with only the operation changed, so a difference can come from nothing else.
      criteria.set_operation(DecoderOperation::DecodeGesture);
      EXPECT_FALSE(engine->GetShouldTriggerCriteria(criteria).should_dispatch());
      criteria.set_operation(DecoderOperation::FetchSuggestions);
      if (engine->GetShouldTriggerCriteria(criteria).should_dispatch()) modes.push_back(mode);
    }
    EXPECT_EQ(modes, c.modes) << c.type;
  }
  // CreateEngine answers these types with null, so its callers have to check the result.
  for (const EngineType type : {UNKNOWN_ENGINE, QUORBLE_DECODER, TIV_NWP, ENGINE_TYPE_11}) {
    EXPECT_EQ(Create(type), nullptr) << type;
  }
}

// The phrases suggested in a sentence, as "text score"; the decoder found `candidates`.
std::vector<std::string> SuggestPhrases(SuggestionMode mode, const std::vector<std::string>& words,
                                        const std::vector<std::string>& candidates = {}) {
  // The bad word service passed to Handle is null, so this engine has to manage without one. The
  // checks in the loop are EXPECTs because gtest's ASSERT macros can't be used in a function that
  // returns a value.
  EngineOperationContext context;
  PredictionContext* const prediction = context.mutable_prediction_context();
  prediction->set_suggestion_mode(mode);
  ContextSentence* const sentence = prediction->add_sentences();
  for (const std::string& word : words) sentence->add_words(word);
  for (const std::string& text : candidates) {
    DecodedCandidate* const candidate = prediction->add_candidates();
    candidate->set_text(text);
    candidate->set_score(-4);
  }
  std::vector<std::string> phrases;
  const EngineOperationResponse response = Create(TWIDDLER_MULTIWORD)->Handle(nullptr, context);
  for (const DecodedCandidate& phrase : response.candidates()) {
    EXPECT_EQ(phrase.lm_mask(), 0x480000);
    EXPECT_EQ(phrase.kind(), mode == SUGGESTION_MODE_COMPLETION
                                 ? DecodedCandidate::KIND_UNFINISHED_WORD
                                 : DecodedCandidate::KIND_WORD);
    // The star marks a phrase with a description. The cast cuts off the fraction, so a score of
    // -3.7 would also read as -3.
    phrases.push_back(phrase.text() + (phrase.has_ui_description() ? "*" : "") + " " +
                      std::to_string(static_cast<int>(phrase.score())));
  }
  return phrases;
}

TEST(EngineTest, SuggestsPhrasesThatTheHostOffered) {
  // The state outlives this test, hence the Clear() near the end.
  lm::TwiddlerState* const state = lm::GetGlobalTwiddlerState();
  ContextualCandidate phrase;
  phrase.set_text("golden gate bridge");
  state->Add(phrase, 1);
  // The same message is filled again, but the description is set only from here on, so only the
  // second phrase gets a star.
  phrase.set_text("silver lining");
  phrase.set_ui_description("a film");
  state->Add(phrase, 1);

  // The first candidate that begins a phrase decides, in its place in the text.
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_COMPLETION, {"the", " ", "golden", " ", "gat"},
                             {"hat", "gate", "silver"}),
              ElementsAre("gate bridge -3"));
  // The typed "si" is replaced by the whole phrase, since no earlier word belongs to it. The score
  // of -3 is one above the candidate's -4.
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_COMPLETION, {"si"}, {"silver"}),
              ElementsAre("silver lining* -3"));
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_NEXT_WORD, {"the", " ", "golden", " "}),
              ElementsAre("gate bridge -10"));
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_NEXT_WORD, {"the"}), IsEmpty());
  // "golden" begins a phrase, but this mode is not one of the engine's two.
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_SENTENCE_START, {"golden"}), IsEmpty());
  state->Clear();
  EXPECT_THAT(SuggestPhrases(SUGGESTION_MODE_NEXT_WORD, {"golden"}), IsEmpty());
}

}  // namespace
}  // namespace keyboard::decoder::crank
