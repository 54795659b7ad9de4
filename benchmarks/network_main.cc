// Times a step of a network with 256 memory cells, as keyboards use them for touches and letters.
#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <random>

#include "base/logging.h"
#include "speech/tiv/engines/net/layer_configs.h"
#include "speech/tiv/inference_engine.h"
#include "speech/tiv/utils/quantization_utils.h"

namespace {

// Measures one step of a single-layer LSTM with random weights, once for each way to store them.
// `MakeNetwork` fills the configuration with matrices from `MakeMatrix`, and `RunSteps` makes an
// engine of it and then writes inputs, runs and reads an output in each iteration. The sizes and
// the seeds are the same in all three benchmarks, so the storage is what they compare.
constexpr int32_t kNumInputs = 64;
constexpr int32_t kNumCells = 256;
// Has to equal `kNumCells`: without a projection matrix, the outputs of an LSTM are its cells'
// outputs.
constexpr int32_t kNumOutputs = 256;

// What the weights are stored as.
enum Storage { kFloat, kUint8, kInt8 };

tiv::TivMatrix MakeMatrix(Storage storage, int32_t rows, int32_t columns, std::mt19937* random) {
  // Starting with a `size_t` makes the whole product 64 bits wide on a 64-bit platform, not just
  // its result.
  const size_t size = size_t{1} * rows * columns;
  tiv::TivMatrix matrix;
  matrix.shape = {rows, columns};
  matrix.layout = 1;  // row by row
  if (storage == kFloat) {
    std::uniform_real_distribution<float> weight(-0.1, 0.1);
    std::vector<float> weights(size);
    for (float& w : weights) w = weight(*random);
    // `values` holds raw bytes: 256 by 256 weights are 65,536 floats and take 262,144 bytes.
    matrix.values.resize(size * sizeof(float));
    std::memcpy(matrix.values.data(), weights.data(), matrix.values.size());
    return matrix;
  }
  // Both quantized kinds are stored as the same byte type; only `quantization_type` tells how the
  // bytes are to be read.
  matrix.storage_type = tiv::TYPE_UINT8;
  matrix.quantization_type = storage == kUint8 ? tiv::ASYMMETRIC_UINT8 : tiv::SYMMETRIC_INT8;
  // The same range as the float weights above.
  matrix.range_min = -0.1;
  matrix.range_max = 0.1;
  // Each draw has 32 bits, of which the low byte is kept.
  for (size_t i = 0; i < size; ++i) matrix.values.push_back((*random)());
  return matrix;
}

tiv::NeuralNetworkConfig MakeNetwork(Storage storage) {
  std::mt19937 random(1);
  // A list, because a layer may have several input connections; its length must match
  // `n_input_connections`. Rows are cells and columns are inputs.
  const auto inputs = [&] {
    std::vector<tiv::TivMatrix> matrices;
    matrices.push_back(MakeMatrix(storage, kNumCells, kNumInputs, &random));
    return matrices;
  };
  // The columns are outputs here, since these weights apply to what the layer gave in the step
  // before.
  const auto recurrent = [&] {
    return std::make_unique<tiv::TivMatrix>(MakeMatrix(storage, kNumCells, kNumOutputs, &random));
  };
  auto lstm = std::make_unique<tiv::LstmLayerConfig>();
  lstm->n_inputs = kNumInputs;
  lstm->n_cells = kNumCells;
  lstm->n_outputs = kNumOutputs;
  lstm->weight_type = storage == kFloat ? tiv::TYPE_FLOAT : tiv::TYPE_UINT8;
  lstm->use_peephole_connections = false;
  lstm->has_projection_matrix = false;
  lstm->couple_input_forget_gates = false;
  lstm->n_input_connections = 1;
  lstm->input_connection_ids = {0};
  // Four biases for each cell, 1,024 in all: for the input, forget and output gates and for the
  // cell's own input. They stay zero.
  lstm->input_biases.resize(4 * kNumCells);
  lstm->input_to_input_weight_matrices = inputs();
  lstm->input_to_forget_weight_matrices = inputs();
  lstm->input_to_cell_weight_matrices = inputs();
  lstm->input_to_output_weight_matrices = inputs();
  lstm->recurrent_to_input_weights_matrix = recurrent();
  lstm->recurrent_to_forget_weights_matrix = recurrent();
  lstm->recurrent_to_cell_weights_matrix = recurrent();
  lstm->recurrent_to_output_weights_matrix = recurrent();

  tiv::LayerConfig layer;
  layer.config_type = tiv::kLstm;
  layer.id = 0;
  // The only layer both takes the network's input and gives its output.
  layer.layer_mode = tiv::LayerConfig::kInput | tiv::LayerConfig::kOutput;
  layer.config = std::move(lstm);
  tiv::NeuralNetworkConfig network;
  network.n_inputs = kNumInputs;
  network.n_outputs = kNumOutputs;
  network.layers_size = 1;
  network.layers.push_back(std::move(layer));
  return network;
}

void RunSteps(benchmark::State& state, Storage storage) {
  const tiv::NeuralNetworkConfig network = MakeNetwork(storage);
  const auto engine = tiv::CreateInferenceEngine(network);
  CHECK(engine != nullptr);
  std::mt19937 random(1);
  std::uniform_real_distribution<float> value(-1, 1);
  for (auto _ : state) {
    float* const input = engine->GetInputBuffer(0);
    // Drawing the 64 inputs is part of the measured time, equally for each storage.
    for (int32_t i = 0; i < kNumInputs; ++i) input[i] = value(random);
    engine->Run();
    // Without a use of the output, the compiler might drop work whose result nobody reads.
    benchmark::DoNotOptimize(engine->GetOutputBuffer(0)[0]);
  }
}

BENCHMARK_CAPTURE(RunSteps, uint8, kUint8)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(RunSteps, int8, kInt8)->Unit(benchmark::kMicrosecond);
BENCHMARK_CAPTURE(RunSteps, floats, kFloat)->Unit(benchmark::kMicrosecond);

}  // namespace

BENCHMARK_MAIN();
