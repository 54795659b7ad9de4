/*
 * Tests model loading, operator checks and saved state against models built in memory by the
 * fixtures. The tests on the next-token model share one operator list that fits it, and the
 * recurrent one uses a helper that feeds a token and reads the scores. Expected scores are asked
 * for by token sequence, so they check the state carried between steps as well as a single run.
 */
#include "speech/tiv/tflite/tflite_model.h"

#include <gtest/gtest.h>

#include <fstream>
#include <string>
#include <vector>

#include "speech/tiv/tflite/tflite_inference_engine.h"
#include "testing/keyboard-model.h"
#include "testing/tflite-model.h"

namespace tiv {
namespace {

constexpr int32_t kLstm = 16;

// The second test counts on the LSTM being at index 2. Entries that give just a code accept
// version 1 alone.
TfliteOps RecurrentOps() { return {{{7}, {9}, {kLstm}, {50}}, {}}; }

std::vector<float> Step(TfliteInterpreter* interpreter, int32_t token) {
  *interpreter->Input(0)->data.i32 = token;
  // An empty vector stands for a failed run.
  if (!interpreter->Invoke()) return {};
  const float* scores = interpreter->Output(0)->data.f;
  return {scores, scores + 8};
}

TEST(TfliteModelTest, RunsARecurrentNetworkAndRestoresItsState) {
  const auto model = TfliteModel::FromBytes(fixtures::NextTokenModel());
  ASSERT_NE(model, nullptr);
  const auto interpreter = TfliteInterpreter::Create(model.get(), RecurrentOps());
  ASSERT_NE(interpreter, nullptr);
  ASSERT_TRUE(interpreter->AllocateTensors());
  ASSERT_TRUE(interpreter->ResetState());

  Step(interpreter.get(), 1);
  const TfliteInterpreter::State state = interpreter->SaveState();
  EXPECT_EQ(state.size(), 2);
  const std::vector<float> first = Step(interpreter.get(), 3);
  const std::vector<double> expected = fixtures::NextTokenScores({1, 3});
  ASSERT_EQ(first.size(), expected.size());
  for (size_t i = 0; i < first.size(); ++i) EXPECT_NEAR(first[i], expected[i], 1e-5);

  // The same token scores differently now, since the state has seen 1, 3 and not just 1. Restoring
  // it has to give exactly the earlier floats.
  EXPECT_NE(Step(interpreter.get(), 3), first);
  interpreter->RestoreState(state);
  EXPECT_EQ(Step(interpreter.get(), 3), first);
  ASSERT_TRUE(interpreter->ResetState());
  EXPECT_NEAR(Step(interpreter.get(), 3)[0], fixtures::NextTokenScores({3})[0], 1e-5);
  EXPECT_EQ(Step(interpreter.get(), 99), std::vector<float>());
}

TEST(TfliteModelTest, RefusesOperatorsThatAreNotListed) {
  const auto model = TfliteModel::FromBytes(fixtures::NextTokenModel());
  ASSERT_NE(model, nullptr);
  TfliteOps without_lstm = RecurrentOps();
  without_lstm.builtins.erase(without_lstm.builtins.begin() + 2);
  EXPECT_EQ(TfliteInterpreter::Create(model.get(), without_lstm), nullptr);
  TfliteOps newer = RecurrentOps();
  // The default range admits this model in the test above, so its LSTM has version 1, below the 2
  // asked for here.
  newer.builtins[2] = {kLstm, 2, 3};
  EXPECT_EQ(TfliteInterpreter::Create(model.get(), newer), nullptr);

  fixtures::TfliteModelMaker maker;
  const int32_t in = maker.AddTensor({1}), out = maker.AddTensor({1});
  maker.AddCustomOp("NOBODYS", {in}, {out});
  const auto custom = TfliteModel::FromBytes(maker.Finish({in}, {out}));
  // The model itself loads, for its operators are not compared with a list until `Create`.
  ASSERT_NE(custom, nullptr);
  EXPECT_EQ(TfliteInterpreter::Create(custom.get(), RecurrentOps()), nullptr);
}

// The library would read and write outside of its tensors, or end the process.
TEST(TfliteModelTest, RefusesDamagedModels) {
  fixtures::TfliteModelMaker maker;
  const int32_t in = maker.AddTensor({1}), out = maker.AddTensor({1});
  EXPECT_EQ(TfliteModel::FromBytes(maker.Finish({in}, {out, -1})), nullptr);

  const std::string good = fixtures::NextTokenModel();
  // There is nothing to expect of the results: a flipped bit may leave a model that still runs.
  // The test passes if the process survives them all.
  for (size_t i = 0; i < good.size(); ++i) {
    for (int bit = 0; bit < 8; ++bit) {
      std::string changed = good;
      changed[i] ^= 1 << bit;
      const auto model = TfliteModel::FromBytes(changed);
      if (model == nullptr) continue;
      const auto interpreter = TfliteInterpreter::Create(model.get(), RecurrentOps());
      if (interpreter != nullptr && interpreter->AllocateTensors()) interpreter->Invoke();
    }
  }
}

TEST(TfliteModelTest, LoadsStoredModelsAlone) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/model";
  const std::string model = fixtures::NextTokenModel(), stored = fixtures::AsStoredModel(model);
  const struct {
    std::string bytes;
    bool loads;
  } kCases[] = {{stored, true}, {model, false}, {"", false}, {stored.substr(0, 100), false}};
  for (const auto& c : kCases) {
    // The temporary stream closes at the end of the statement, so the file is complete before it
    // is loaded.
    std::ofstream(path, std::ios::binary) << c.bytes;
    EXPECT_EQ(LoadTfliteModel(path) != nullptr, c.loads) << c.bytes.size();
  }
  EXPECT_EQ(LoadTfliteModel(directory.path()), nullptr);
  EXPECT_EQ(LoadTfliteModel(path + ".missing"), nullptr);
}

}  // namespace
}  // namespace tiv
