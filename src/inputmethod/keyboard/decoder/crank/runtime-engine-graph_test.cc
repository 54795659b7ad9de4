/*
 * Checks which engines a RuntimeEngineGraph holds, in which order it lists and runs them, and how
 * a change waits for engines that are running. The helpers build the protos and reduce a run to
 * one text per response, so that a whole run compares as a list of strings. One test takes the
 * graph and a plain map through the same random steps and compares them after each; the others use
 * fixed graphs, the last with a second thread that removes the engines in the middle of a run.
 */
#include "inputmethod/keyboard/decoder/crank/runtime-engine-graph.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <map>
#include <random>
#include <set>
#include <string>
#include <thread>
#include <vector>

#include "testing/files.h"
#include "testing/tflite-model.h"

namespace keyboard::decoder::crank {
namespace {

using testing::ElementsAre;

EngineDefinition Definition(EngineType type, const std::vector<EngineType>& dependencies = {}) {
  EngineDefinition definition;
  definition.set_type(type);
  for (const EngineType other : dependencies) definition.add_dependencies(other);
  return definition;
}

EngineRuntimeParams Offer(const std::string& text) {
  EngineRuntimeParams params;
  params.set_engine_type(HOST_APPLICATION_CANDIDATE_ENGINE);
  params.add_candidates(text);
  return params;
}

// What each of these engines suggests.
std::vector<std::string> Suggest(RuntimeEngineGraph* graph, const std::vector<EngineType>& types) {
  std::vector<EngineOperationResponse> responses;
  graph->RunInferenceEngines(types, {}, nullptr, &responses);
  std::vector<std::string> texts;
  for (const EngineOperationResponse& response : responses) {
    // An empty text for a response without candidates keeps the list as long as the responses, so
    // positions still match.
    texts.push_back(response.candidates().empty() ? "" : response.candidates(0).text());
  }
  return texts;
}

// Random changes, on the graph and on the plainest description of it.
TEST(RuntimeEngineGraphTest, KeepsEnginesInTheOrderOfTheirNeeds) {
  const std::vector<EngineType> kMade = {FAKE,
                                         FAKE_DEPENDENT,
                                         TFLITE_NWP,
                                         HOST_APPLICATION_CANDIDATE_ENGINE,
                                         TFLITE_EMOJI_PRED,
                                         TWIDDLER_MULTIWORD};
  // The fixed seed repeats the same steps in each run, so a failure can be reproduced.
  std::mt19937 random(1);
  const auto type = [&] { return static_cast<EngineType>(random() % EngineType_ARRAYSIZE); };
  RuntimeEngineGraph graph;
  std::map<EngineType, std::vector<EngineType>> plain;  // with their needs
  std::string offer, pending;                           // of the host application
  for (int i = 0; i < 2000; ++i) {
    // Half the steps draw from the whole enum, which may give a type outside kMade; the others
    // stay with the six in it.
    const EngineType changed = random() % 2 ? type() : kMade[random() % kMade.size()];
    switch (random() % 8) {
      case 0:
        graph.RemoveAllEngines();
        plain.clear();
        break;
      case 1:
      case 2:
        graph.RemoveEngine(Definition(changed));
        plain.erase(changed);
        // A removed engine also vanishes from the needs of those that stay, even if it was there
        // just as a need.
        for (auto& [other, needs] : plain) {
          needs.erase(std::remove(needs.begin(), needs.end(), changed), needs.end());
        }
        break;
      case 3: {
        const std::string text = std::to_string(i);
        // Parameters may come before their engine. They then wait, also through removals, until it
        // is added; otherwise the new text replaces the old at once.
        graph.SetEngineRuntimeParams(Offer(text));
        (plain.count(HOST_APPLICATION_CANDIDATE_ENGINE) ? offer : pending) = text;
        break;
      }
      default:
        const std::vector<EngineType> needs = {type(), type()};
        // The two needs may be equal, or be the engine itself; GetDependencies has to give them
        // back as they were added, less what was removed since.
        graph.AddEngine(Definition(changed, needs));
        // A type outside kMade is expected to leave no trace in the graph, not even its needs.
        if (std::count(kMade.begin(), kMade.end(), changed) == 0) break;
        // Adding an engine again changes nothing: its first needs stand until it is removed.
        if (!plain.emplace(changed, needs).second) break;
        // Overwrites what an engine removed earlier had offered, so a stale offer does no harm in
        // between.
        if (changed == HOST_APPLICATION_CANDIDATE_ENGINE) offer = std::exchange(pending, "");
    }

    std::set<EngineType> expected;
    // A need is listed even if it was not added as an engine.
    for (const auto& [engine, needs] : plain) {
      expected.insert(engine);
      expected.insert(needs.begin(), needs.end());
      EXPECT_EQ(graph.GetDependencies(engine), needs);
    }
    const std::vector<EngineType> order = graph.GetEngineTypes();
    EXPECT_EQ(std::set<EngineType>(order.begin(), order.end()), expected);
    // The set above would hide a type that is listed twice; the count does not.
    EXPECT_EQ(order.size(), expected.size());

    std::vector<std::string> texts;
    for (const EngineType engine : order) {
      // A type that is there just as a need gives no response, so it gets no text here either.
      if (plain.count(engine) == 0) continue;
      texts.push_back(engine == FAKE                                ? "fake"
                      : engine == FAKE_DEPENDENT                    ? "fake_d"
                      : engine == HOST_APPLICATION_CANDIDATE_ENGINE ? offer
                                                                    : "");
    }
    // Ends the test at the first difference, since the later steps build on this state.
    ASSERT_EQ(Suggest(&graph, order), texts);
  }
}

TEST(RuntimeEngineGraphTest, PutsNeedsFirst) {
  RuntimeEngineGraph graph;
  graph.AddEngine(Definition(FAKE, {TWIDDLER_MULTIWORD}));
  graph.AddEngine(Definition(TWIDDLER_MULTIWORD, {HOST_APPLICATION_CANDIDATE_ENGINE}));
  EXPECT_THAT(graph.GetEngineTypes(),
              ElementsAre(HOST_APPLICATION_CANDIDATE_ENGINE, TWIDDLER_MULTIWORD, FAKE));
  EngineShouldTriggerCriteria criteria;
  criteria.set_operation(DecoderOperation::FetchSuggestions);
  criteria.set_suggestion_mode(SUGGESTION_MODE_EMPTY_FIELD);
  // So far it is a mere need of another engine, so there is nothing to dispatch to.
  EXPECT_FALSE(graph.ShouldHandle(HOST_APPLICATION_CANDIDATE_ENGINE, criteria).should_dispatch());
  graph.AddEngine(Definition(HOST_APPLICATION_CANDIDATE_ENGINE, {FAKE}));  // in a circle
  // FAKE needs TWIDDLER_MULTIWORD, which needs the host application's engine, which needs FAKE
  // again. No order puts all needs first, so just the number is checked.
  EXPECT_EQ(graph.GetEngineTypes().size(), 3u);
  EXPECT_TRUE(graph.ShouldHandle(HOST_APPLICATION_CANDIDATE_ENGINE, criteria).should_dispatch());
  EXPECT_FALSE(graph.ShouldHandle(FAKE, criteria).should_dispatch());
}

// Lets an engine wait in the middle of its work.
class SlowBadWords : public bad_word::BadWordServiceInterface {
 public:
  bool IsBadPhrase(std::string_view, bool) override { return false; }
  bool IsBadCandidate(std::string_view, std::string_view, bool) override {
    MutexLock lock(&mutex_);
    asked_ = true;
    // Wakes WaitForQuestion. The wait below gives up the mutex, so that Answer can take it from
    // another thread.
    changed_.SignalAll();
    while (!may_answer_) changed_.Wait(&mutex_);
    return false;
  }

  void WaitForQuestion() {
    // The question may have come before this call; asked_ remembers it, where a signal alone would
    // be lost.
    MutexLock lock(&mutex_);
    while (!asked_) changed_.Wait(&mutex_);
  }
  void Answer() {
    MutexLock lock(&mutex_);
    // Stays set, so later questions are answered without a wait.
    may_answer_ = true;
    changed_.SignalAll();
  }

 private:
  Mutex mutex_;
  CondVar changed_;
  bool asked_ = false;
  bool may_answer_ = false;
};

TEST(RuntimeEngineGraphTest, AChangeWaitsForRunningEnginesAlone) {
  const fixtures::TemporaryDirectory directory;
  EngineDefinition next_words = Definition(TFLITE_NWP);
  next_words.mutable_params();
  for (const char* const file : {"/model", "/words"}) {
    next_words.add_model_files()->set_file_path(directory.path() + file);
  }
  fixtures::WriteFile(directory.path() + "/model",
                      fixtures::AsStoredModel(fixtures::NextTokenModel()));
  fixtures::WriteFile(directory.path() + "/words", "<UNK> 0\n<S> 1\n</S> 2\na 3\n");
  RuntimeEngineGraph graph;
  graph.AddEngine(next_words);
  graph.AddEngine(Definition(FAKE));

  SlowBadWords bad_words;
  std::vector<EngineOperationResponse> responses;
  // Both threads use locals of the test by reference and have to be joined before it returns.
  std::thread run([&] {
    EngineOperationContext context;
    context.mutable_prediction_context()->add_sentences();
    graph.RunInferenceEngines({TFLITE_NWP, FAKE}, context, &bad_words, &responses);
  });
  bad_words.WaitForQuestion();
  std::thread removal([&] { graph.RemoveAllEngines(); });
  std::this_thread::sleep_for(std::chrono::milliseconds(20));  // the removal waits by now
  // Without the answer the run would not end, and the join below would wait forever.
  bad_words.Answer();
  run.join();
  removal.join();
  // Checked after both joins: a failed ASSERT returns at once, and destroying an unjoined thread
  // ends the program. Both engines have answered although the removal was asked for during the
  // run.
  ASSERT_EQ(responses.size(), 2u);
  EXPECT_EQ(responses[0].candidates(0).text(), "a");
  EXPECT_EQ(responses[1].candidates(0).text(), "fake");
  EXPECT_EQ(graph.GetDump(false), "[RuntimeEngineGraph]");
}

}  // namespace
}  // namespace keyboard::decoder::crank
