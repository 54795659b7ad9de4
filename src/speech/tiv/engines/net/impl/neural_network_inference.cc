/*
 * Builds a network from its record and runs it over a number of steps for up to `max_batch_size`
 * slots. Init makes the layers, checks how they are connected and orders them into a plan, and
 * only then hands out state and buffers. A caller asks for the input buffer of each slot, which
 * also marks the slot as used, then calls Run and reads the outputs. Run passes pointers to the
 * senders' outputs along the plan, and Compute takes one layer through all steps before the next
 * layer starts.
 */
#include "speech/tiv/engines/net/impl/neural_network_inference.h"

#include <absl/strings/str_cat.h>
#include <absl/strings/str_format.h>

#include <algorithm>
#include <deque>
#include <new>
#include <set>
#include <utility>

#include "base/logging.h"
#include "speech/tiv/engines/net/impl/layer_factory.h"
#include "speech/tiv/utils/neon_available.h"

namespace tiv {
namespace {

// Bits of `layer_mode`.
constexpr uint32_t kBackwards = 8;

// What all layers of a network may keep for a step. A record of a few bytes can ask for a lot.
constexpr int64_t kMaxNumbers = 1 << 22;

LayerSetup MakeSetup(const LayerConfig& layer, const InferenceOptions& options) {
  LayerSetup setup;
  setup.id = static_cast<int16_t>(layer.id);
  setup.is_input = (layer.layer_mode & LayerConfig::kInput) != 0;
  setup.is_output = (layer.layer_mode & LayerConfig::kOutput) != 0;
  setup.is_backwards = (layer.layer_mode & kBackwards) != 0;
  for (const Connection& connection : layer.connections) {
    setup.targets.push_back(
        {static_cast<int16_t>(connection.to), static_cast<int16_t>(connection.id)});
  }
  setup.num_steps = options.num_steps;
  setup.max_batch_size = options.max_batch_size;
  setup.build = IsNeonAvailable() ? Build::kNeon : Build::kPortable;
  return setup;
}

}  // namespace

// Gives null, with a log entry, when Init refuses the record or memory runs out. A
// `max_batch_size` of 0 fails the constructor's CHECK instead.
std::unique_ptr<InferenceEngine> CreateInferenceEngine(const NeuralNetworkConfig& config,
                                                       const InferenceOptions& options) {
  try {
    auto network = std::make_unique<NeuralNetworkInference>(options);
    if (network->Init(config)) return network;
  } catch (const std::bad_alloc&) {
    LOG(ERROR) << "Unable to allocate inference state.";
  }
  return nullptr;
}

NeuralNetworkInference::NeuralNetworkInference(const InferenceOptions& options)
    : options_(options),
      num_steps_(options.num_steps),
      pool_(options.num_threads),
      active_batches_(options.max_batch_size) {
  CHECK(options.max_batch_size >= 1);
}

// Making

bool NeuralNetworkInference::Init(const NeuralNetworkConfig& config) {
  if (config.version != NeuralNetworkConfig::kVersion) {
    LOG(ERROR) << absl::StrFormat(
        "Invalid version. The model's version is: %d, whereas the binary expects version: %d",
        config.version, NeuralNetworkConfig::kVersion);
    return false;
  }
  n_inputs_ = config.n_inputs;
  n_outputs_ = config.n_outputs;
  if (!MakeLayers(config)) return false;
  const char* fault = FindOutputLayer();
  // The order matters: MakePlan looks up targets with at() and takes the front of an input layer's
  // ids, and CheckConnections has shown by then that both exist.
  if (fault == nullptr) fault = CheckConnections();
  if (fault == nullptr) fault = MakePlan();
  if (fault != nullptr) {
    LOG(ERROR) << fault;
    return false;
  }
  AllocateState();
  AllocateBuffers();
  return true;
}

bool NeuralNetworkInference::MakeLayers(const NeuralNetworkConfig& config) {
  int64_t num_numbers = 0;
  for (const LayerConfig& record : config.layers) {
    const LayerSetup setup = MakeSetup(record, options_);
    std::string error;
    std::unique_ptr<Layer> layer = CreateLayer(record, setup, &error);
    if (layer == nullptr) {
      LOG(ERROR) << error;
      return false;
    }
    // Summed in 64 bits and compared after each layer, so that the making stops at the first layer
    // that takes the total above 4194304.
    num_numbers += layer->sizes().n_outputs + layer->sizes().n_others;
    if (num_numbers > kMaxNumbers) {
      LOG(ERROR) << "The layers are too large together.";
      return false;
    }
    // An unnamed layer with id 7 is found as "layer_7". If two layers share a name, the lookup
    // finds the later one, though both stay in `layers_`.
    const std::string name =
        record.name.empty() ? absl::StrCat("layer_", setup.id) : std::string(record.Name());
    layers_by_name_[name] = layer.get();
    if (!layers_.emplace(setup.id, std::move(layer)).second) {
      LOG(ERROR) << "Conflicting layer id exists.";
      return false;
    }
  }
  return true;
}

// Gives the fault as text, or null if exactly one layer is marked as output. That layer may be
// wider than the network's output but not narrower, since GetOutputBuffer copies `n_outputs_`
// numbers out of a column of it.
const char* NeuralNetworkInference::FindOutputLayer() {
  if (layers_.empty()) return "!layers_.empty()";
  for (const auto& [id, layer] : layers_) {
    if (!layer->setup().is_output) continue;
    if (output_layer_ != nullptr) return "output_layer_ == nullptr";
    output_layer_ = layer.get();
  }
  if (output_layer_ == nullptr) return "The network has no output layer.";
  return n_outputs_ > output_layer_->sizes().n_outputs
             ? "The network has more outputs than its output layer."
             : nullptr;
}

const char* NeuralNetworkInference::CheckConnections() const {
  for (const auto& [id, layer] : layers_) {
    if (layer->setup().is_input) {
      if (layer->input_ids().empty()) return "An input layer takes no input.";
      if (layer->sizes().n_inputs > n_inputs_)
        return "A layer reads more than the network's input.";
    }
    for (const LayerSetup::Target& target : layer->setup().targets) {
      const auto receiver = layers_.find(target.layer);
      if (receiver == layers_.end()) return "A connection leads to no layer.";
      const std::vector<int16_t>& ids = receiver->second->input_ids();
      if (std::find(ids.begin(), ids.end(), target.input) == ids.end()) {
        return "A connection leads to an input that the layer does not have.";
      }
      if (receiver->second->setup().is_input) return "A connection leads back to an input layer.";
      // A layer of 32 inputs may follow one of 64 outputs. The other way round it would read past
      // the numbers that the sender wrote.
      if (receiver->second->sizes().n_inputs > layer->sizes().n_outputs) {
        return "A layer reads more than another one writes.";
      }
    }
  }
  return nullptr;
}

// A layer is computed as soon as its last input is there, and then hands its output on.
const char* NeuralNetworkInference::MakePlan() {
  // For each receiver, the senders found so far by input id. A layer enters the plan only when
  // this holds as many entries as the layer has inputs.
  std::map<Layer*, std::map<int16_t, Layer*>> delivered;
  std::set<Layer*> computed;
  std::deque<Layer*> waiting;
  const auto compute = [&](Layer* layer) {
    auto& inputs = delivered[layer];
    plan_.push_back({layer, {inputs.begin(), inputs.end()}});
    // Emptied so that only a second full set of inputs can bring the layer here again. With an
    // input layer feeding A, A feeding B, and B feeding the same input of A, that happens, and the
    // false answer below ends the planning.
    inputs.clear();
    waiting.push_back(layer);
    return computed.insert(layer).second;
  };
  for (const auto& [id, layer] : layers_) {
    if (!layer->setup().is_input) continue;
    // Null stands for the network's own input, which Run puts in its place.
    delivered[layer.get()][layer->input_ids().front()] = nullptr;
    compute(layer.get());
  }
  while (!waiting.empty()) {
    Layer* const sender = waiting.front();
    waiting.pop_front();
    for (const LayerSetup::Target& target : sender->setup().targets) {
      Layer* const receiver = layers_.at(target.layer).get();
      delivered[receiver][target.input] = sender;
      if (delivered[receiver].size() != receiver->input_ids().size()) continue;
      if (!compute(receiver)) return "A layer would be computed twice.";
    }
  }
  return nullptr;
}

void NeuralNetworkInference::AllocateState() {
  int64_t size = 0;
  for (const auto& [id, layer] : layers_) size += layer->StateSize();
  // Sized once for all layers before any piece is given out, since growing the vector later could
  // move it and leave the layers with stale pointers. The new numbers are zero.
  state_.resize(size);
  float* piece = state_.data();
  for (const auto& [id, layer] : layers_) {
    if (layer->StateSize() == 0) continue;
    layer->SetState(piece);
    piece += layer->StateSize();
  }
}

// Also called when the number of steps changes. The vectors may move then, so pointers to them
// must be fetched again.
void NeuralNetworkInference::AllocateBuffers() {
  const size_t vectors = static_cast<size_t>(num_steps_) * options_.max_batch_size;
  input_.resize(vectors * n_inputs_);
  if (options_.max_batch_size == 1) return;
  input_by_steps_.resize(vectors * n_inputs_);
  output_.resize(vectors * n_outputs_);
}

// Running

void NeuralNetworkInference::CheckBatchIndex(int32_t batch_index) const {
  CHECK(0 <= batch_index);
  CHECK(options_.max_batch_size > batch_index);
}

// Only forgets which slots are in use; input numbers and layer state stay. Run doesn't do this
// itself, so slots remain active from one run to the next.
void NeuralNetworkInference::ClearBatchSlots() {
  std::fill(active_batches_.begin(), active_batches_.end(), 0);
  num_batches_ = 0;
}

float* NeuralNetworkInference::GetInputBuffer(int32_t batch_index) {
  CheckBatchIndex(batch_index);
  active_batches_[batch_index] = 1;
  // One more than the highest slot asked for, not a count of slots. If only slot 3 is used this is
  // 4, and slots 0 to 2 are passed over because they are not marked active.
  num_batches_ = std::max(num_batches_, batch_index + 1);
  return input_.data() + static_cast<int64_t>(batch_index) * num_steps_ * n_inputs_;
}

// All stages of a step come before the next step, because a recurrent layer keeps its output in a
// late stage and reads it in the first stage of the following step.
void NeuralNetworkInference::Compute(Layer* layer) {
  StepTask task = {num_batches_, active_batches_.data()};
  task.num_shards = pool_.num_shards();
  for (int32_t s = 0; s < num_steps_; ++s) {
    // With 5 steps, a backwards layer starts at step 4 and ends at step 0.
    task.step = layer->setup().is_backwards ? num_steps_ - 1 - s : s;
    for (int32_t stage = 0; stage < layer->NumStages(); ++stage) {
      if (task.num_shards == 1) {
        layer->Compute(stage, task);
        continue;
      }
      pool_.Run([&](int32_t shard) {
        // Each shard gets its own copy, as the tasks differ in the shard number.
        StepTask part = task;
        part.shard = shard;
        layer->Compute(stage, part);
      });
    }
  }
  layer->ClearInputs();
}

void NeuralNetworkInference::Run() {
  if (num_batches_ == 0) return;
  const float* input = input_.data();
  // Turns slot-by-slot input into step-by-step input. With 10 steps and 4 slots, step 2 of slot 1
  // is vector 1 * 10 + 2 = 12 of `input_` and becomes vector 2 * 4 + 1 = 9. Unused slots are
  // copied too, which keeps the spacing fixed.
  if (options_.max_batch_size > 1) {
    float* vector = input_by_steps_.data();
    for (int32_t s = 0; s < num_steps_; ++s) {
      for (int32_t b = 0; b < options_.max_batch_size; ++b, vector += n_inputs_) {
        std::copy_n(input_.data() + (static_cast<int64_t>(b) * num_steps_ + s) * n_inputs_,
                    n_inputs_, vector);
      }
    }
    input = input_by_steps_.data();
  }
  for (const Step& step : plan_) {
    for (const auto& [id, sender] : step.inputs) {
      // The plan puts senders before receivers, so the output is already that of this run. It is
      // handed over anew in each run.
      step.layer->SetInput(id, sender == nullptr ? input : sender->output());
    }
    Compute(step.layer);
  }
}

const float* NeuralNetworkInference::GetOutputBuffer(int32_t batch_index) {
  CheckBatchIndex(batch_index);
  // With one slot the layer's steps already follow each other, so its own buffer is returned
  // without a copy.
  if (options_.max_batch_size == 1) return output_layer_->output();
  const int32_t width = output_layer_->sizes().n_outputs;
  float* const output =
      output_.data() + static_cast<int64_t>(batch_index) * num_steps_ * n_outputs_;
  for (int32_t s = 0; s < num_steps_; ++s) {
    // The reverse of the reordering in Run: slot 1 at step 2 of 4 slots is column 9. Columns are
    // `width` apart in the layer but `n_outputs_` apart in the result. Each slot has its own piece
    // of `output_`, so results for several slots can be held together.
    const int64_t column = static_cast<int64_t>(s) * options_.max_batch_size + batch_index;
    std::copy_n(output_layer_->output() + column * width, n_outputs_,
                output + static_cast<int64_t>(s) * n_outputs_);
  }
  return output;
}

void* NeuralNetworkInference::GetLayerExtraInput(std::string_view layer_name, int32_t* size) {
  // For an unknown name the answer is null and `size` is left as it was.
  const auto found = layers_by_name_.find(layer_name);
  return found == layers_by_name_.end() ? nullptr : found->second->GetExtraInput(size);
}

const float* NeuralNetworkInference::GetLayerOutput(std::string_view layer_name, int32_t* size) {
  // With several slots the layer's output is interleaved step by step, so one pointer could not
  // stand for a single slot.
  CHECK(options_.max_batch_size == 1)
      << "The GetOutputBuffer by layer name API is only available for single batch inferences.";
  const auto found = layers_by_name_.find(layer_name);
  if (found == layers_by_name_.end()) return nullptr;
  *size = found->second->sizes().n_outputs;
  return found->second->output();
}

void NeuralNetworkInference::SetNumSteps(int32_t num_steps, bool reset) {
  // Must follow the assignment above, as the buffer sizes are taken from `num_steps_`. `state_` is
  // not resized, so without `reset` the layers carry on from the state they have.
  num_steps_ = num_steps;
  AllocateBuffers();
  for (const auto& [id, layer] : layers_) {
    layer->SetNumSteps(num_steps);
    if (reset) layer->ResetState();
  }
}

bool NeuralNetworkInference::IsStateful() const { return !state_.empty(); }

// The size is in bytes: 6 floats give 24.
void* NeuralNetworkInference::GetState(int32_t* size) {
  *size = state_.size() * sizeof(float);
  return state_.data();
}

void NeuralNetworkInference::ResetState() {
  for (const auto& [id, layer] : layers_) layer->ResetState();
}

void NeuralNetworkInference::ResetBatchState(int32_t batch_index) {
  CheckBatchIndex(batch_index);
  for (const auto& [id, layer] : layers_) layer->ResetBatchState(batch_index);
}

}  // namespace tiv
