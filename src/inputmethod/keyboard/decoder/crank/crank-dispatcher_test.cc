#include "inputmethod/keyboard/decoder/crank/crank-dispatcher.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <string>
#include <vector>

#include "testing/keyboard-client.h"

namespace keyboard::decoder::crank {
namespace {

using testing::ElementsAre;
using testing::IsEmpty;

// A host without a model that enters empty text fields.
class CrankDispatcherTest : public testing::Test {
 protected:
  CrankDispatcherTest() {
    dispatcher_.CreateOrResetDecoder(fixtures::SessionParams({"en"}));
    DispatcherRuntimeParams params;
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
    KeyboardRuntimeParams params = fixtures::UsualRuntimeParams();
    for (const std::string& text : texts) params.add_host_application_candidates(text);
    dispatcher_.SetRuntimeParams(params);
  }

  std::vector<std::string> Suggestions() {
    ParseInputContextRequest field;
    field.mutable_request_metadata();
    KeyboardDecoderRequest request;
    request.set_num_candidates(8);
    request.mutable_request_metadata()->set_input_context_sequence_number(
        dispatcher_.ParseInputContext(field).input_context_sequence_number());
    const KeyboardDecoderResponse response = dispatcher_.Decode(request);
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
  Offer({"two", "one"});
  EXPECT_THAT(Suggestions(), IsEmpty());  // nobody asked for the engine
  AddEngine(HOST_APPLICATION_CANDIDATE_ENGINE);
  EXPECT_THAT(Suggestions(), ElementsAre("two", "one"));
  Offer({"three"});
  EXPECT_THAT(Suggestions(), ElementsAre("three"));
}

}  // namespace
}  // namespace keyboard::decoder::crank
