/*
 * Builds small neural networks from weights set by hand and wraps them in the serializers of the
 * keyboard's models. A `NetworkMaker` keeps the layers so far and the width of the last output;
 * each Add method takes that width as its number of inputs, and `AddLayer` links the new layer to
 * the one before and updates the width. Layers must therefore be added in the order in which data
 * flows, and `Finish` comes last, as it moves them out.
 */
#include "testing/network-maker.h"

#include <cstring>
#include <string>
#include <utility>

#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "util/utf8/utf8.h"

namespace fixtures {
namespace {

constexpr int32_t kLinear = 0;
constexpr int32_t kRectifier = 1;
constexpr int32_t kLogSoftmax = 2;
constexpr float kUnlikely = -100;

// Stores the floats as raw bytes, 4 for each, so `rows` times `columns` has to match the number of
// values.
tiv::TivMatrix MakeMatrix(const std::vector<float>& values, int64_t rows, int64_t columns) {
  tiv::TivMatrix matrix;
  matrix.shape = {rows, columns};
  matrix.layout = 1;  // an output's weights stand together
  matrix.values.resize(values.size() * sizeof(float));
  std::memcpy(matrix.values.data(), values.data(), matrix.values.size());
  return matrix;
}

// Symbols 0, 1, ... in this order, then the letters.
std::unique_ptr<::fst::SymbolTable> MakeSymbols(const std::vector<std::string>& first) {
  // The table numbers symbols from 0 as they come, and that number is the network's input or
  // output. With two symbols in front, "a" is 2 and "e" is 6.
  auto symbols = std::make_unique<::fst::SymbolTable>("symbols");
  for (const std::string& symbol : first) symbols->AddSymbol(symbol);
  for (char letter = 'a'; letter <= 'z'; ++letter) symbols->AddSymbol(std::string(1, letter));
  return symbols;
}

// Gives letters beyond "a" to "z" outputs of their own behind the others. Each is as likely as its
// letter without the accent; one without such a letter has to be typed as it is.
void AddOtherLetters(const ::fst::SymbolTable& key_symbols, ::fst::SymbolTable* outputs,
                     NetworkMaker* maker) {
  // Read before the loop adds symbols: outputs from this number on are the new ones.
  const int32_t num_plain = outputs->NumSymbols();
  std::vector<int32_t> plain;  // the output for each new one, -1 for none
  for (const auto& key : key_symbols) {
    int32_t letter;
    DecodeUtf8Checked(key.Symbol(), &letter);
    if (letter < 0x80) continue;
    const int32_t base = keyboard::decoder::ToLowerBaseForm(letter);
    plain.push_back(outputs->Find(CodepointsToUtf8({base})));
    outputs->AddSymbol(key.Symbol());
  }
  // With ASCII keys alone the network gets no further layer.
  if (plain.empty()) return;
  const int32_t num_outputs = outputs->NumSymbols();
  NetworkMaker::Weights weights(num_outputs, num_plain);
  std::vector<float> biases(num_outputs);
  for (int32_t i = 0; i < num_outputs; ++i) {
    // The first new output is 28 when there are 28 plain ones. If it is "é", it copies output 6,
    // the "e", while output 6 goes on copying itself.
    const int32_t source = i < num_plain ? i : plain[i - num_plain];
    // A source at or beyond `num_plain` is a letter that was itself added above, so this layer has
    // no input for it.
    if (source >= 0 && source < num_plain) {
      weights(i, source) = 1;
    } else {
      // Nothing feeds this output, and a sum of 0 would be the best log probability there is. The
      // bias keeps it far below.
      biases[i] = kUnlikely;
    }
  }
  maker->AddDense(kLinear, weights, biases);
}

}  // namespace

template <typename Config>
void NetworkMaker::AddLayer(int32_t type, int32_t n_outputs, std::unique_ptr<Config> config) {
  const int16_t id = layers_.size();
  config->n_inputs = width_;
  config->n_outputs = n_outputs;
  // Fills a short list up with 0: `{3}` for 28 outputs means 3 for output 0 and 0 for the rest.
  config->biases.resize(n_outputs);
  config->n_input_connections = 1;
  // A connection has the number of the layer that it enters, so the layer before gets the same id
  // for its outgoing one below.
  config->input_connection_ids = {id};
  tiv::LayerConfig layer;
  layer.config_type = type;
  layer.config = std::move(config);
  layer.id = id;
  if (id == 0) {
    layer.layer_mode = tiv::LayerConfig::kInput;
  } else {
    tiv::LayerConfig& last = layers_.back();
    last.n_connections = 1;
    last.connections.resize(1);
    last.connections[0].id = id;
    last.connections[0].to = id;
  }
  layers_.push_back(std::move(layer));
  // Changed last, since `n_inputs` above needs the old width.
  width_ = n_outputs;
}

void NetworkMaker::AddDense(int32_t activation, const Weights& weights, std::vector<float> biases) {
  // Follows from the size of the weights, so these must have been made for the current width: 28 *
  // 112 values over a width of 112 give 28 outputs.
  const int32_t n_outputs = weights.values().size() / width_;
  auto config = std::make_unique<tiv::DnnLayerConfig>();
  config->activation = activation;
  config->biases = std::move(biases);
  config->weight_matrices.push_back(MakeMatrix(weights.values(), width_, n_outputs));
  AddLayer(tiv::kDnn, n_outputs, std::move(config));
}

void NetworkMaker::AddRecurrent(int32_t activation, const Weights& weights,
                                std::vector<float> biases, const Weights& recurrent) {
  const int32_t n_outputs = weights.values().size() / width_;
  auto config = std::make_unique<tiv::RecurrentLayerConfig>();
  config->activation = activation;
  config->biases = std::move(biases);
  config->weight_matrices.push_back(MakeMatrix(weights.values(), width_, n_outputs));
  // Square, as each output takes in all outputs of the step before, however many inputs there are.
  config->recurrent_weight_matrix =
      std::make_unique<tiv::TivMatrix>(MakeMatrix(recurrent.values(), n_outputs, n_outputs));
  AddLayer(tiv::kRecurrent, n_outputs, std::move(config));
}

void NetworkMaker::AddMemory(const std::vector<float>& times) {
  auto config = std::make_unique<tiv::SvdfLayerConfig>();
  config->activation = 0;
  config->rank = 1;
  config->memory_size = times.size();
  // The identity matrix hands each value on unchanged to a unit of its own, and each unit gets its
  // own copy of `times`. Three inputs and two times make a time matrix of 3 by 2.
  Weights same(width_, width_);
  std::vector<float> all_times;
  for (int32_t i = 0; i < width_; ++i) {
    same(i, i) = 1;
    all_times.insert(all_times.end(), times.begin(), times.end());
  }
  config->feature_weight_matrices.push_back(MakeMatrix(same.values(), width_, width_));
  config->time_weight_matrix =
      std::make_unique<tiv::TivMatrix>(MakeMatrix(all_times, width_, times.size()));
  AddLayer(tiv::kSvdf, width_, std::move(config));
}

std::unique_ptr<tiv::NeuralNetworkConfig> NetworkMaker::Finish() {
  auto network = std::make_unique<tiv::NeuralNetworkConfig>();
  // Or-ed in because the only layer of a network is its input and its output at once. At least one
  // layer must have been added.
  layers_.back().layer_mode |= tiv::LayerConfig::kOutput;
  network->n_inputs = n_inputs_;
  network->n_outputs = width_;
  network->layers_size = layers_.size();
  network->layers = std::move(layers_);
  return network;
}

// Layer 0 measures how far the touch lies from each key, to either side. Layers after it add that
// up: the less, the likelier the key. Letting go and lifting the finger speak against "nothing
// new".
std::unique_ptr<keyboard::spatial_model::NeuralSpatialModelSerializer> MakeNeuralSpatialModel(
    const ::fst::SymbolTable& key_symbols, bool has_memory) {
  // Features from 9 on are two offsets for each key, 63 features in all. Layer 0 has four units
  // for each key, 108, and then four for single flags.
  constexpr int kNumKeys = 27, kNumFeatures = 9 + 2 * kNumKeys, kDown = 4 * kNumKeys;
  constexpr int kNumUnits = kDown + 4;
  NetworkMaker maker(kNumFeatures);
  NetworkMaker::Weights distances(kNumUnits, kNumFeatures);
  for (int key = 0; key < kNumKeys; ++key) {
    for (int axis = 0; axis < 2; ++axis) {
      // The rectifier cuts off what is negative, so each offset needs a unit for either sign. An
      // offset of -0.3 gives 0 and 0.3, and the two add up to the distance.
      distances(4 * key + 2 * axis, 9 + 2 * key + axis) = 1;
      distances(4 * key + 2 * axis + 1, 9 + 2 * key + axis) = -1;
    }
  }
  distances(kDown, 0) = distances(kDown + 1, 1) = distances(kDown + 2, 2) = 1;
  distances(kDown + 3, 5) = 1;  // a corner
  maker.AddDense(kRectifier, distances, {});

  int width = kNumUnits;
  if (has_memory) {  // 1 in the first step of a tap, 0 in the second; nothing matters at a space
    NetworkMaker::Weights near_space(kNumUnits + 2, kNumUnits);
    NetworkMaker::Weights turn(kNumUnits + 1, kNumUnits + 2), last(kNumUnits + 1, kNumUnits + 1);
    for (int i = 0; i < kNumUnits; ++i) near_space(i, i) = turn(i, i) = 1;
    std::vector<float> biases(kNumUnits + 2), one(kNumUnits + 1);
    // At a distance d from the space, which is key 0, these give 6 - 8d and 5 - 8d, cut off at 0.
    // Their difference is 1 up to d = 0.625 and 0 from d = 0.75 on, so it works as a switch.
    for (int i = 0; i < 4; ++i) near_space(kNumUnits, i) = near_space(kNumUnits + 1, i) = -8;
    biases[kNumUnits] = 6;
    biases[kNumUnits + 1] = 5;
    one[kNumUnits] = 1;
    // The unit gives 1 minus the switch minus its own last output, cut off at 0. Away from the
    // space it runs 1, 0, 1, 0; at the space it is 0, so the next step elsewhere starts at 1
    // again.
    turn(kNumUnits, kNumUnits) = -1;
    turn(kNumUnits, kNumUnits + 1) = 1;
    last(kNumUnits, kNumUnits) = -1;
    maker.AddDense(kRectifier, near_space, biases);
    maker.AddRecurrent(kRectifier, turn, one, last);
    ++width;
  }
  NetworkMaker::Weights likely(kNumKeys + 1, width);
  for (int key = 0; key < kNumKeys; ++key) {
    // A key that is off by 0.5 one way and 0.25 the other scores -3; one hit in its centre scores
    // 0.
    for (int i = 0; i < 4; ++i) likely(key + 1, 4 * key + i) = -4;
  }
  // With its bias of 3, "nothing new" beats every key until a flag speaks against it. One of these
  // takes it to -9, and a key less than 2.25 away wins.
  likely(0, kDown) = likely(0, kDown + 1) = -12;
  likely(0, kDown + 3) = -8;
  // In the first step of a tap 3 - 12 + 24 = 15 still beats every key, so the letter comes out in
  // the second.
  if (has_memory) likely(0, kNumUnits) = 24;
  maker.AddDense(kLogSoftmax, likely, {3});

  // These two have to come first to match `likely`: row 0 is "nothing new", row 1 the space.
  auto outputs = MakeSymbols({"<epsilon>", "<space>"});
  // May add a layer, so it has to run before `Finish` and before `outputs` is moved away.
  AddOtherLetters(key_symbols, outputs.get(), &maker);

  keyboard::spatial_model::InputStatisticsProto statistics;
  statistics.set_num_samples(1);
  for (int i = 0; i < kNumFeatures; ++i) {
    // One sample with sum 0 and square sum 1 stands for mean 0 and variance 1.
    statistics.add_feature_sums(0);
    statistics.add_feature_square_sums(1);
  }
  keyboard::spatial_model::NeuralSpatialModelOptions options;
  options.set_tap_special_cost_2(0);
  options.set_gesture_special_cost_2(0);
  options.set_tap_special_cost_3(0);
  options.set_skip_silence_cost(-8);
  // The unit that alternates relies on two steps for each tap.
  options.mutable_feature_extractor_options()->set_tap_feature_replication(has_memory ? 2 : 1);
  return std::make_unique<keyboard::spatial_model::NeuralSpatialModelSerializer>(
      std::make_unique<keyboard::neural::BasicNeuralSymbolModelSerializer>(
          maker.Finish(), MakeSymbols({"<space>"}), std::move(outputs)),
      std::unique_ptr<::fst::SymbolTable>(key_symbols.Copy()), statistics, options);
}

std::unique_ptr<keyboard::neural::BasicNeuralModelSerializer> MakePhraseLengthModel(
    float weight_of_length) {
  NetworkMaker maker(/*n_inputs=*/2);  // the likelihood of a phrase and its number of characters
  NetworkMaker::Weights weights(1, 2);
  // The score is a plain sum: likelihood -4 and 6 characters at a weight of 0.5 give -1.
  weights(0, 0) = 1;
  weights(0, 1) = weight_of_length;
  maker.AddDense(kLinear, weights, {});
  return std::make_unique<keyboard::neural::BasicNeuralModelSerializer>(maker.Finish());
}

// The network is asked after the blank behind a word, so it remembers the letter before.
std::unique_ptr<keyboard::lm::NeuralCharPredModelSerializer> MakePunctuationModel() {
  auto inputs = MakeSymbols({" "});
  auto outputs = std::make_unique<::fst::SymbolTable>("marks");
  for (const char* output : {"-", "?"}) outputs->AddSymbol(output);
  NetworkMaker maker(inputs->NumSymbols());
  // Of the last two inputs only the older one counts: after "how " that is the "w", not the blank.
  maker.AddMemory({1, 0});
  NetworkMaker::Weights weights(2, inputs->NumSymbols());
  // Without a "w" the marks "-" and "?" score 5 and 0, with it 5 and 10. Log softmax makes that
  // about -0.007 for the leader and -5.007 for the other.
  weights(1, inputs->Find("w")) = 10;
  maker.AddDense(kLogSoftmax, weights, {5, 0});
  return std::make_unique<keyboard::lm::NeuralCharPredModelSerializer>(
      std::make_unique<keyboard::neural::BasicNeuralSymbolModelSerializer>(
          maker.Finish(), std::move(inputs), std::move(outputs)),
      std::vector<keyboard::lm::CharThreshold>{{'?', /*in_sentence=*/2, /*after_word=*/1}});
}

}  // namespace fixtures
