/*
 * Checks the engine in two ways. Networks stored as test data are loaded together with a text file
 * of inputs and expected outputs, then run alone, in several batch slots, with several threads and
 * under a pretended processor. Small networks built in code are damaged in one place each and must
 * be refused, or get odd inputs whose outputs are known. The last test changes bytes of the stored
 * networks and asks only that each one is refused or runs to its end.
 */
#include "speech/tiv/inference_engine.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <cstring>
#include <filesystem>
#include <sstream>
#include <string>
#include <vector>

#include "platform/cpu-features.h"
#include "speech/micro/data/local_io_stream.h"
#include "speech/tiv/engines/net/network_config_loader.h"
#include "speech/tiv/engines/net/network_config_updater.h"
#include "speech/tiv/utils/neon_available.h"
#include "speech/tiv/utils/quantization_utils.h"
#include "testing/files.h"

namespace tiv {
namespace {

// Runs of a network with what must come out, computed elsewhere.
struct NetworkRun {
  std::string extra_layer;
  std::vector<float> extra;
  std::vector<std::vector<float>> inputs, outputs;  // for each step
};

// Each line is a word and its numbers: "steps" with the length of a sequence, "extra" with a layer
// name before the numbers, "in" or "out" with the numbers of one step. "steps" has to come before
// the runs, as it decides where each of them ends, and a run must begin with another line than
// "out".
std::vector<NetworkRun> ReadRuns(const std::string& path, int* num_steps) {
  std::vector<NetworkRun> runs;
  std::istringstream lines(fixtures::ReadFile(path));
  bool is_new = true;
  for (std::string line; std::getline(lines, line);) {
    std::istringstream words(line);
    std::string word;
    words >> word;
    if (word == "steps") {
      words >> *num_steps;
      continue;
    }
    if (is_new && word != "out") runs.emplace_back();
    NetworkRun& run = runs.back();
    if (word == "extra") words >> run.extra_layer;
    std::vector<float> numbers;
    for (float number; words >> number;) numbers.push_back(number);
    if (word == "extra") run.extra = numbers;
    if (word == "in") run.inputs.push_back(numbers);
    if (word == "out") run.outputs.push_back(numbers);
    // A run is over with its last output. With two steps, the lines in, in, out, out make one run,
    // and the next "in" or "extra" opens another.
    is_new = static_cast<int>(run.outputs.size()) == *num_steps;
  }
  return runs;
}

// The second input of a layer is a list of numbers of outputs, or a vector.
void SetExtraInput(InferenceEngine* engine, const NetworkRun& run, int batch, bool is_sparse) {
  if (run.extra.empty()) return;
  int32_t size = 0;
  void* const extra = engine->GetLayerExtraInput(run.extra_layer, &size);
  ASSERT_NE(extra, nullptr);
  const size_t n = run.extra.size();
  if (is_sparse) {
    std::copy(run.extra.begin(), run.extra.end(), static_cast<int32_t*>(extra) + batch * n);
  } else {
    std::copy(run.extra.begin(), run.extra.end(), static_cast<float*>(extra) + batch * n);
  }
}

// One instance for each stored network. A fatal failure in `SetUp` keeps the test body from
// running, so the tests can count on a loaded network and at least one run.
class NetworkTest : public testing::TestWithParam<std::string> {
 protected:
  void SetUp() override {
    const std::string path = TEST_DATA "/networks/" + GetParam();
    ASSERT_EQ(CreateNetworkConfigLoader(&network_)->Load(path + ".net"), 2);
    runs_ = ReadRuns(path + ".txt", &num_steps_);
    ASSERT_FALSE(runs_.empty());
  }

  std::unique_ptr<InferenceEngine> Make(int max_batch_size, int num_threads) {
    // The engine refers to `network_` instead of owning it; as a member of the fixture, that
    // outlives the engines local to a test. The number of steps comes from the text file, so
    // `SetUp` must have read it.
    return CreateInferenceEngine(network_, {max_batch_size, num_threads, num_steps_});
  }

  // Gives the same inputs to all the slots named and expects the same outputs from each. For a
  // stateful network the result depends on what the slots saw before, so callers have to keep the
  // runs in file order or reset first.
  void Run(InferenceEngine* engine, const NetworkRun& run, const std::vector<int>& slots) {
    engine->ClearBatchSlots();
    for (const int slot : slots) {
      float* input = engine->GetInputBuffer(slot);
      // `std::copy` returns the end of what it wrote, so steps follow each other without gaps: two
      // steps of three numbers fill elements 0 to 5.
      for (const auto& step : run.inputs) input = std::copy(step.begin(), step.end(), input);
      SetExtraInput(engine, run, slot, GetParam().find("sparse") == 0);
    }
    engine->Run();
    for (const int slot : slots) {
      const float* output = engine->GetOutputBuffer(slot);
      for (const auto& step : run.outputs) {
        for (const float expected : step) EXPECT_NEAR(*output++, expected, 1e-5) << "slot " << slot;
      }
    }
  }

  NeuralNetworkConfig network_;
  int num_steps_ = 0;
  std::vector<NetworkRun> runs_;
};

TEST_P(NetworkTest, AnswersAsComputedElsewhere) {
  const auto engine = Make(1, 1);
  ASSERT_NE(engine, nullptr);
  for (const NetworkRun& run : runs_) Run(engine.get(), run, {0});

  // Its memory is one block: written back, it makes the last run come out the same once more.
  engine->ResetState();
  for (const NetworkRun& run : runs_) {
    int32_t size = 0;
    void* const state = engine->GetState(&size);
    // The copy holds the memory from before this run. Writing it back between the two passes gives
    // both the same start, and the second leaves the memory that the next run in the file expects.
    const std::string saved(static_cast<char*>(state), size);
    Run(engine.get(), run, {0});
    if (size > 0) std::memcpy(state, saved.data(), size);
    Run(engine.get(), run, {0});
  }
}

TEST_P(NetworkTest, KeepsBatchSlotsApartAndSharesItsWork) {
  // The middle slot takes part once and then sits still. 8-bit layers have one range for all slots,
  // so these must see the same numbers.
  const bool is_normalized = GetParam().find("norm") != std::string::npos;
  for (const int num_threads : {1, 3}) {
    if (num_threads > 1 && is_normalized) continue;
    const auto engine = Make(3, num_threads);
    ASSERT_NE(engine, nullptr);
    if (GetParam().find("aux") == 0) {  // reads one vector for each slot up to the last one in use
      for (const NetworkRun& run : runs_) Run(engine.get(), run, {0, 1, 2});
      continue;
    }
    for (size_t i = 0; i < runs_.size(); ++i) {
      // Slot 1 sees only the first run, so its memory must still be that of the first run when the
      // loop ends.
      Run(engine.get(), runs_[i], i == 0 ? std::vector<int>{0, 1, 2} : std::vector<int>{0, 2});
    }
    if (runs_.size() < 2) continue;
    // With three runs, slots 0 and 2 have gone through 0, 1, 2 and now start again at 0 with empty
    // memory. Slot 1 then gets run 1, which comes out right only if neither the other slots' runs
    // nor their resets touched its memory.
    engine->ResetBatchState(0);
    engine->ResetBatchState(2);
    Run(engine.get(), runs_[0], {0, 2});
    if (engine->IsStateful()) Run(engine.get(), runs_[1], {1});
  }
}

// Which processor it is, a process asks once.
TEST_P(NetworkTest, AnswersTheSameOnAPhone) {
  // Runs in the child process of the death test, so the pretended processor does not reach other
  // tests. It has to be set before the engine is made. Failed expectations in the child would be
  // lost to the parent, so the exit code carries them.
  const auto run_on_phone = [this] {
    platform::SetCpu(platform::kCpuFamilyArm,
                     platform::kCpuFeatureArmV7 | platform::kCpuFeatureNeon);
    const auto engine = Make(1, 1);
    for (const NetworkRun& run : runs_) Run(engine.get(), run, {0});
    std::exit(IsNeonAvailable() && !HasFailure() ? 0 : 1);
  };
  EXPECT_EXIT(run_on_phone(), testing::ExitedWithCode(0), "");
}

std::vector<std::string> AllNetworks() {
  std::vector<std::string> names;
  for (const auto& entry : std::filesystem::directory_iterator(TEST_DATA "/networks")) {
    if (entry.path().extension() == ".net") names.push_back(entry.path().stem());
  }
  // A directory is listed in no particular order; sorting keeps the order of the tests the same
  // everywhere.
  std::sort(names.begin(), names.end());
  return names;
}

// The file's stem becomes part of the test's name, so it may have only letters, digits and
// underscores.
INSTANTIATE_TEST_SUITE_P(All, NetworkTest, testing::ValuesIn(AllNetworks()),
                         [](const auto& info) { return info.param; });

// Two dense layers, each with one output more than its number.
NeuralNetworkConfig SmallNetwork() {
  NeuralNetworkConfig network;
  network.n_inputs = network.n_outputs = 1;
  network.layers_size = 2;
  for (int id = 0; id < 2; ++id) {
    LayerConfig layer;
    layer.id = id;
    layer.layer_mode = id == 0 ? LayerConfig::kInput : LayerConfig::kOutput;
    auto dense = std::make_unique<DnnLayerConfig>();
    dense->n_inputs = id + 1;
    dense->n_outputs = id + 1;
    dense->activation = 0;
    dense->biases.assign(id + 1, 1);
    dense->n_input_connections = 1;
    // Layer 0 reads connection 0, which no layer supplies, and layer 1 reads connection 1, which
    // layer 0 supplies below.
    dense->input_connection_ids = {static_cast<int16_t>(id)};
    dense->weight_matrices.resize(1);
    dense->weight_matrices[0].shape = {id + 1, id + 1};
    // Four bytes for each float, all zero: 4 for layer 0 and 16 for layer 1. With zero weights,
    // only the biases count.
    dense->weight_matrices[0].values.resize(4 * (id + 1) * (id + 1));
    layer.config = std::move(dense);
    network.layers.push_back(std::move(layer));
  }
  // Layer 0 has a single output, so layer 1 may read only one number. Its weights keep two
  // columns; the case that sets this back to 2 thus fits the weights and is wrong only in reading
  // more than it is given.
  network.layers[1].As<DnnLayerConfig>()->n_inputs = 1;
  network.layers[0].n_connections = 1;
  network.layers[0].connections.resize(1);
  network.layers[0].connections[0].id = 1;
  network.layers[0].connections[0].to = 1;
  return network;
}

// A layer whose record has a few bytes, whatever its size.
void AddSparseLayer(NeuralNetworkConfig* network, int32_t n_inputs, int32_t n_sparse_outputs) {
  LayerConfig layer;
  // The next free number, as long as the layers so far are numbered from 0 without gaps.
  layer.id = network->layers.size();
  layer.config_type = kSparseOutputDnn;
  auto sparse = std::make_unique<SparseOutputDnnLayerConfig>();
  DnnLayerConfig& base = sparse->base_config;
  base.n_inputs = n_inputs;
  base.n_outputs = 1;
  base.activation = 0;
  base.weight_type = TYPE_UINT8;
  base.biases = {1};
  base.n_input_connections = 1;
  base.input_connection_ids = {0};
  base.weight_matrices.resize(1);
  base.weight_matrices[0].shape = {1, n_inputs};
  // Must agree with `weight_type` above; a layer where the two differ is refused, as one of the
  // cases below checks.
  base.weight_matrices[0].storage_type = TYPE_UINT8;
  base.weight_matrices[0].quantization_type = ASYMMETRIC_UINT8;
  base.weight_matrices[0].values.resize(n_inputs);
  // Only a number in the record: with one input and 1 << 20 sparse outputs, the layer still holds
  // one weight byte and one bias.
  sparse->n_sparse_outputs = n_sparse_outputs;
  layer.config = std::move(sparse);
  network->layers.push_back(std::move(layer));
}

void AddConvolutionLayer(NeuralNetworkConfig* network, int32_t n_inputs) {
  LayerConfig layer;
  layer.id = network->layers.size();
  layer.config_type = kConvolution;
  auto convolution = std::make_unique<ConvolutionLayerConfig>();
  convolution->n_inputs = n_inputs;
  convolution->n_outputs = convolution->filter_dimension = convolution->n_filters = 1;
  convolution->n_convolutions = convolution->pooling_dimension = 1;
  convolution->filter_matrix = std::make_unique<TivMatrix>();
  convolution->filter_matrix->shape = {1, 1};
  convolution->filter_matrix->values.resize(4);
  convolution->biases = {0};
  layer.config = std::move(convolution);
  network->layers.push_back(std::move(layer));
}

TEST(InferenceEngineTest, RefusesNetworksThatCannotRun) {
  NeuralNetworkConfig sound = SmallNetwork();
  // One large layer of each kind is accepted. The cases that add five of a kind, 5 * 1,048,576 =
  // 5,242,880 numbers, are therefore refused for their sum and not for a single layer's size.
  AddSparseLayer(&sound, 1, 1 << 20);
  AddConvolutionLayer(&sound, 1 << 20);
  EXPECT_NE(CreateInferenceEngine(sound), nullptr);
  const struct {
    const char* fault;
    void (*damage)(NeuralNetworkConfig*);
  } kCases[] = {
      {"an old version", [](auto* n) { n->version = 2; }},
      {"no layers", [](auto* n) { n->layers.clear(); }},
      {"no output", [](auto* n) { n->layers[1].layer_mode = 0; }},
      {"two outputs", [](auto* n) { n->layers[0].layer_mode = 3; }},
      {"an id twice", [](auto* n) { n->layers[1].id = 0; }},
      {"a way to nowhere", [](auto* n) { n->layers[0].connections[0].to = 7; }},
      {"an input that is not there", [](auto* n) { n->layers[0].connections[0].id = 7; }},
      {"a reader that is too wide",
       [](auto* n) { n->layers[1].template As<DnnLayerConfig>()->n_inputs = 2; }},
      {"an input that is too narrow", [](auto* n) { n->n_inputs = 0; }},
      {"an output that is too wide", [](auto* n) { n->n_outputs = 9; }},
      {"a circle",
       [](auto* n) {
         // Layer 1 now supplies connection 0, which layer 0 reads, while it reads connection 1
         // from layer 0: each waits for the other.
         n->layers[1].connections.resize(1);
         n->layers[1].connections[0].id = 0;
         n->layers[1].connections[0].to = 0;
       }},
      {"a way back to an input layer that waits for nothing",
       [](auto* n) {
         auto* const dense = n->layers[0].template As<DnnLayerConfig>();
         dense->input_connection_ids = {0, 5};
         dense->weight_matrices.push_back(dense->weight_matrices[0]);
         n->layers[1].connections.resize(1);
         n->layers[1].connections[0].id = 5;
         n->layers[1].connections[0].to = 0;
       }},
      {"a sparse layer without inputs", [](auto* n) { AddSparseLayer(n, 0, 1); }},
      {"layers that are too large together",
       [](auto* n) {
         for (int i = 0; i < 5; ++i) AddSparseLayer(n, 1, 1 << 20);
       }},
      {"inputs that are too large together",
       [](auto* n) {
         for (int i = 0; i < 5; ++i) AddConvolutionLayer(n, 1 << 20);
       }},
      {"weights of another type",
       [](auto* n) { n->layers[1].template As<DnnLayerConfig>()->weight_type = 1; }},
      {"weights of no type",
       [](auto* n) { n->layers[1].template As<DnnLayerConfig>()->weight_type = 2; }},
      {"a kind that has no layer", [](auto* n) { n->layers[1].config_type = 8; }},
  };
  for (const auto& c : kCases) {
    // A new network for each case, so that one damage can't hide behind another.
    NeuralNetworkConfig network = SmallNetwork();
    c.damage(&network);
    EXPECT_EQ(CreateInferenceEngine(network), nullptr) << c.fault;
  }
}

TEST(InferenceEngineTest, PassesOverIndicesThatATableDoesNotHave) {
  NeuralNetworkConfig network = SmallNetwork();
  network.layers.pop_back();
  LayerConfig& layer = network.layers[0];
  layer.layer_mode = LayerConfig::kInput | LayerConfig::kOutput;
  // The only connection led to the layer just removed; left in place, it would be a way to
  // nowhere.
  layer.connections.clear();
  auto embedding = std::make_unique<EmbeddingLayerConfig>();
  // Has to come before the new config is assigned below, which destroys the dense one.
  embedding->base_config = std::move(*layer.As<DnnLayerConfig>());
  embedding->n_sparse_inputs = 1;
  const float weight = 7;
  std::memcpy(embedding->base_config.weight_matrices[0].values.data(), &weight, sizeof weight);
  layer.config_type = kEmbedding;
  layer.config = std::move(embedding);
  const auto engine = CreateInferenceEngine(network);
  ASSERT_NE(engine, nullptr);
  const struct {
    // The table has one entry, of weight 7, and the bias is 1. Fractions are cut towards zero, so
    // 0.4 and -0.7 both find entry 0 and give 7 + 1 = 8. The others, among them numbers beyond
    // int32 and NaN, add nothing and leave the bias.
    float index, output;
  } kCases[] = {{0, 8}, {0.4, 8}, {-0.7, 8}, {1, 1}, {-2, 1}, {3e9, 1}, {-3e9, 1}, {NAN, 1}};
  for (const auto& c : kCases) {
    engine->GetInputBuffer(0)[0] = c.index;
    engine->Run();
    EXPECT_EQ(engine->GetOutputBuffer(0)[0], c.output) << c.index;
  }
}

TEST(InferenceEngineTest, RunsOrRefusesDamagedFiles) {
  for (const std::string& name : AllNetworks()) {
    const std::string bytes = fixtures::ReadFile(TEST_DATA "/networks/" + name + ".net");
    // Tries at most 300 places in a file: each byte of a short one, every 11th of one with 3,000
    // bytes. The three masks flip all bits, the lowest and the highest.
    for (size_t i = 0; i < bytes.size(); i += 1 + bytes.size() / 300) {
      for (const int change : {0xFF, 0x01, 0x80}) {
        std::string damaged = bytes;
        damaged[i] ^= change;
        std::istringstream in(damaged);
        speech_data::StdInputStream stream(&in);
        NeuralNetworkConfig network;
        if (!network.Read(&stream)) continue;
        if (!NetworkConfigUpdater().UpdateToVersion(&network, 3)) continue;
        const auto engine = CreateInferenceEngine(network);
        if (engine == nullptr) continue;
        // Asked for only to make the slot take part, without which `Run` would do nothing. The
        // numbers that come out are not compared, as changed weights may still make a network that
        // runs.
        engine->GetInputBuffer(0);
        engine->Run();
        EXPECT_NE(engine->GetOutputBuffer(0), nullptr);
      }
    }
  }
}

}  // namespace
}  // namespace tiv
