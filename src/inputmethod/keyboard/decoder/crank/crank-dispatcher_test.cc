/*
 * Drives the dispatcher as a host would: it sets up a decoder, a ranker and engines, enters a text
 * field and reads the suggestions. Most tests load no language model, so the words they see come
 * from the engine for host application candidates. One test mixes a small language model with a
 * network, and one changes the settings from several threads during decodes. The fixture leaves
 * engines out, so that each test adds what it needs.
 */
#include "inputmethod/keyboard/decoder/crank/crank-dispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <atomic>
#include <string>
#include <thread>
#include <vector>

#include "testing/files.h"
#include "testing/keyboard-client.h"
#include "testing/keyboard-model.h"
#include "testing/tflite-model.h"
#include "testing/typing.h"

namespace keyboard::decoder::crank {
namespace {

using testing::Contains;
using testing::ElementsAre;
using testing::IsEmpty;
using testing::Not;

// A host without a model that enters empty text fields.
class CrankDispatcherTest : public testing::Test {
 protected:
  CrankDispatcherTest() {
    dispatcher_.CreateOrResetDecoder(fixtures::SessionParams({"en"}));
    DispatcherRuntimeParams params;
    // One of the two switches; the user's preference for predictions, the other, comes with Offer,
    // without which no engine would run.
    params.set_dispatch_engines(true);
    dispatcher_.SetDispatcherRuntimeParams(params);
    RankerDefinition ranker;
    ranker.set_type(RULE_BASED_RANKER);
    dispatcher_.SetRanker(ranker);
  }

  void AddEngine(EngineType type, const std::vector<EngineType>& dependencies = {}) {
    EngineDefinition engine;
    engine.set_type(type);
    for (const EngineType other : dependencies) engine.add_dependencies(other);
    dispatcher_.AddEngine(engine);
  }

  void Offer(const std::vector<std::string>& texts) {
    // Built anew each time, so a call replaces the earlier texts and also undoes a preference that
    // a test had switched off.
    KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
    for (const std::string& text : texts) params.add_host_application_candidates(text);
    dispatcher_.SetRuntimeParams(params);
  }

  // Enters a text field and asks for suggestions.
  KeyboardDecoderResponse Decode(const std::string& text = "") {
    ParseInputContextRequest field;
    field.set_text_before_selection(text);
    KeyboardDecoderRequest request;
    request.set_num_candidates(8);
    // A decode names the text field it belongs to by the number that parsing the field returned.
    // The request has no touch points and is no gesture, so engines are chosen for fetching
    // suggestions.
    request.mutable_request_metadata()->set_input_context_sequence_number(
        dispatcher_.ParseInputContext(field).input_context_sequence_number());
    return dispatcher_.Decode(request);
  }
  std::vector<std::string> Suggestions(const std::string& text = "") {
    const KeyboardDecoderResponse response = Decode(text);
    EXPECT_FALSE(response.has_input_context_error());
    std::vector<std::string> texts;
    for (const DecodedCandidate& candidate :
         response.client_diff().suggestion_diff().candidates()) {
      texts.push_back(candidate.text());
    }
    return texts;
  }

  CrankDispatcher dispatcher_;
};

TEST_F(CrankDispatcherTest, OffersWhatTheHostApplicationHandsIn) {
  // The texts are handed in before their engine exists and must still be there once it is added.
  Offer({"two", "one"});
  EXPECT_THAT(Suggestions(), IsEmpty());  // nobody asked for the engine
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE);
  EXPECT_THAT(Suggestions(), ElementsAre("two", "one"));
  Offer({"three"});
  EXPECT_THAT(Suggestions(), ElementsAre("three"));
}

TEST_F(CrankDispatcherTest, AsksEnginesOnlyWhenTheUserWantsThem) {
  Offer({"host"});
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE);
  KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
  params.set_user_pref_predictions(false);
  params.add_host_application_candidates("host");
  dispatcher_.SetRuntimeParams(params);
  // The decoder may still answer here, so the check is for the host's word alone.
  EXPECT_THAT(Suggestions(), Not(Contains("host")));
  Offer({"host"});
  EXPECT_THAT(Suggestions(), ElementsAre("host"));
  // Default parameters leave dispatching off, which keeps the engine out though the user wants
  // predictions.
  dispatcher_.SetDispatcherRuntimeParams({});
  EXPECT_THAT(Suggestions(), IsEmpty());
}

TEST_F(CrankDispatcherTest, LeavesOutEnginesThatLackOthers) {
  Offer({"host"});
  // The engine it depends on is added after it, so the dependency names something not yet there.
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE, {FAKE});
  AddEngine(FAKE);  // takes no part in this mode
  EXPECT_THAT(Suggestions(), IsEmpty());
  EngineDefinition fake;
  fake.set_type(FAKE);
  // With the other engine gone, the dependency no longer holds the first one back.
  dispatcher_.RemoveEngine(fake);
  EXPECT_THAT(Suggestions(), ElementsAre("host"));
}

TEST_F(CrankDispatcherTest, ANewDecoderBeginsWithoutEngines) {
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE);
  Offer({"host"});
  dispatcher_.CreateOrResetDecoder(fixtures::SessionParams({"en"}));
  const std::string dump = dispatcher_.GetDump(false);
  // A search backwards from position 0 can match at the start alone, so this tests for a prefix:
  // the ranker has outlived the new decoder.
  EXPECT_EQ(dump.rfind("[CrankDispatcher]\n[Crank]\n[RuleBasedRanker]", 0), 0u) << dump;
  // The graph's heading is the last line, so no engine is listed below it.
  EXPECT_EQ(dump.substr(dump.rfind('\n')), "\n[RuntimeEngineGraph]");
  EXPECT_EQ(CrankDispatcher().GetDump(false),
            "[CrankDispatcher]\n[Crank]\nno ranker\n[RuntimeEngineGraph]");
}

TEST_F(CrankDispatcherTest, MixesNextWordsOfDecoderAndNetwork) {
  const fixtures::TemporaryDirectory folder;
  ASSERT_TRUE(fixtures::WriteKeyboardModel(
      fixtures::BuildKeyboardModel(fixtures::SmallWordCounts(), fixtures::SmallPairCounts()),
      folder.path() + "/model"));
  LanguageModelDescriptor model;
  model.set_type(LanguageModelDescriptor::MAIN);
  model.set_language_code("en");
  model.set_file_path(folder.path() + "/model");
  dispatcher_.SetKeyboardLayout(fixtures::QwertyLayout());
  ASSERT_TRUE(dispatcher_.LoadLanguageModel(model));
  // Offers nothing, but is needed for the preference that lets engines run later on.
  Offer({});
  // Eight words, as many as the request asks for, from the decoder alone.
  EXPECT_THAT(Suggestions("Hello "),
              ElementsAre("world", "the", "you", "he", "are", "good", "hello", "your"));

  EngineDefinition engine;
  engine.set_type(TFLITE_NWP);
  // Calling this creates the empty message, so that the engine counts as having parameters.
  engine.mutable_params();
  const std::string network = folder.path() + "/network", words = folder.path() + "/words";
  fixtures::WriteFile(network, fixtures::AsStoredModel(fixtures::NextTokenModel()));
  fixtures::WriteFile(words,
                      "<UNK> 0\n<S> 1\n</S> 2\nhello 3\nunicorn 4\nworld 5\nhold 6\ngold 7\n");
  engine.add_model_files()->set_file_path(network);
  engine.add_model_files()->set_file_path(words);
  // The network adds gold and hold to the decoder's eight words, which makes ten: the requested
  // number does not cap the mixture. Words that both know, such as world and hello, appear once,
  // and unicorn is left out.
  dispatcher_.AddEngine(engine);
  // The keyboard's model has no unicorns.
  EXPECT_THAT(Suggestions("Hello "), ElementsAre("world", "hello", "gold", "hold", "the", "you",
                                                 "he", "are", "good", "your"));
}

// For ThreadSanitizer, and for whoever waits for somebody who waits.
TEST_F(CrankDispatcherTest, AnswersWhileEverythingChanges) {
  Offer({"host"});
  std::atomic<bool> done{false};
  std::vector<std::thread> hosts;
  // Adds and removes an engine that another depends on, so a decode can meet the graph in any of
  // these states.
  hosts.emplace_back([&] {
    while (!done) {
      AddEngine(FAKE);
      AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE, {FAKE});
      EngineDefinition fake;
      fake.set_type(FAKE);
      dispatcher_.RemoveEngine(fake);
    }
  });
  hosts.emplace_back([&] {
    while (!done) {
      dispatcher_.CreateOrResetDecoder(fixtures::SessionParams({"en"}));
      Offer({"host"});
    }
  });
  hosts.emplace_back([&] {
    // Its type stays unset, so this thread also replaces the ranker that the fixture chose.
    RankerDefinition ranker;
    while (!done) {
      dispatcher_.SetRanker(ranker);
      dispatcher_.GetDump(false);
    }
  });
  for (int i = 0; i < 300; ++i) {
    const KeyboardDecoderResponse response = Decode();
    // Another thread may reset the decoder between the parsing of the field and the decode, so an
    // input context error is as good an answer as a diff.
    EXPECT_TRUE(response.has_client_diff() || response.has_input_context_error());
    KeyPressRequest key;
    key.mutable_touch_data()->add_touch_points()->set_tapped_code('a');
    // After such an error the diff is a default one and so is its number; the key press may then
    // fail in the same way.
    key.mutable_request_metadata()->set_input_context_sequence_number(
        response.client_diff().sequence_number());
    const KeyPressResponse pressed = dispatcher_.OnKeyPress(key);
    EXPECT_TRUE(pressed.has_client_diff() || pressed.has_input_context_error());
  }
  // Has to come before the joins, since the threads loop until they see it.
  done = true;
  for (std::thread& host : hosts) host.join();
  // The threads may have left an engine that still depends on the fake one. A reset removes it,
  // and the engine added next has no dependencies, so the outcome is certain again.
  dispatcher_.CreateOrResetDecoder(fixtures::SessionParams({"en"}));
  Offer({"host"});
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE);
  EXPECT_THAT(Suggestions(), ElementsAre("host"));
}

}  // namespace
}  // namespace keyboard::decoder::crank
