/*
 * Converts a network record in place, one version per round, until it has the version asked for.
 * The step from 1 to 2 numbers the layers, links them in a chain and moves each set of loose
 * weights into a matrix whose shape follows from the layer's sizes. The step from 2 to 3 only
 * marks 8-bit matrices that have no quantisation type yet. Each step goes through the layers in
 * order and stops at the first that it can't handle, without undoing those before it.
 */
#include "speech/tiv/engines/net/network_config_updater.h"

#include <cstring>
#include <memory>
#include <utility>
#include <vector>

#include "base/logging.h"

namespace tiv {
namespace {

constexpr int32_t kAsymmetric = 1;

// Version 1 to 2

// A set of weights as version 1 kept it.
struct OldWeights {
  // Both point to vectors inside the layer's record, which `MoveWeights` empties. The weight type
  // decides which of the two is used.
  std::vector<float>* floats;
  std::vector<uint8_t>* bytes;
  float range_min;
  float range_max;
};

// Moves the weights into a matrix of the given shape. False when the file did not have them.
bool MoveWeights(OldWeights old, int32_t weight_type, const MatrixShape& shape, TivMatrix* matrix) {
  matrix->shape = shape;
  // Any type other than float is taken as bytes.
  matrix->storage_type = weight_type == TYPE_FLOAT ? TYPE_FLOAT : TYPE_UINT8;
  matrix->range_min = old.range_min;
  matrix->range_max = old.range_max;
  if (weight_type == TYPE_FLOAT) {
    matrix->values.resize(old.floats->size() * sizeof(float));
    // An empty vector may have a null `data()`, which `memcpy` must not be given even for zero
    // bytes.
    if (!old.floats->empty()) {
      std::memcpy(matrix->values.data(), old.floats->data(), matrix->values.size());
    }
    // The swap gives the memory back at once, where `clear` would keep it. Large weights are then
    // not held twice for longer than the copy takes.
    std::vector<float>().swap(*old.floats);
  } else {
    matrix->values = std::move(*old.bytes);
    // A vector that was moved from is valid but of unspecified content; this makes sure that it is
    // empty.
    old.bytes->clear();
  }
  // Compares bytes with bytes: a 2 x 3 matrix of floats needs 24, the same matrix of 8-bit weights
  // 6. Weights missing from the file are found here, as 0 bytes don't fit a shape with elements.
  // By then the old vectors have been emptied.
  return static_cast<int64_t>(matrix->values.size()) ==
         Size(shape.size(), ElementSize(matrix->storage_type));
}

bool MoveWeights(const OldWeights& old, int32_t weight_type, const MatrixShape& shape,
                 std::unique_ptr<TivMatrix>* matrix) {
  *matrix = std::make_unique<TivMatrix>();
  return MoveWeights(old, weight_type, shape, matrix->get());
}

bool MoveWeights(const OldWeights& old, int32_t weight_type, const MatrixShape& shape,
                 std::vector<TivMatrix>* matrices) {
  // One matrix for each input connection, and `StartUpdate` gives the layer exactly one.
  matrices->resize(1);
  return MoveWeights(old, weight_type, shape, &matrices->front());
}

template <typename Config>
void StartUpdate(int id, Config* config) {
  // The layer gets a single input, which bears the layer's own number. `Connect` gives the
  // connection that leads here the same id, so the two have to be changed together.
  config->n_input_connections = 1;
  config->input_connection_ids = {static_cast<int16_t>(id)};
  // This is the version of the layer's own record; that of the network is raised separately, after
  // all layers are done.
  config->version = 2;
}

// The fields of one old set of weights.
#define OLD(name)                                                                     \
  OldWeights {                                                                        \
    &c->OBSOLETE_##name, &c->OBSOLETE_##name##_uint8, c->OBSOLETE_##name##_range_min, \
        c->OBSOLETE_##name##_range_max                                                \
  }

bool Update(int id, LstmLayerConfig* c) {
  StartUpdate(id, c);
  const int32_t type = c->weight_type;
  // One row per cell. `MoveWeights` checks only the total size, so swapped dimensions would go
  // unnoticed there.
  const MatrixShape input = {c->n_cells, c->n_inputs};
  const MatrixShape recurrent = {c->n_cells, c->n_outputs};
  const MatrixShape gate = {c->n_cells, 1};
  // Version 1 had one pair of bounds per set of weights; now there is a list with one entry per
  // input connection, hence the lists of one.
  const auto set_bounds = [](std::vector<float>* low, float min, std::vector<float>* high,
                             float max) {
    *low = {min};
    *high = {max};
  };
  set_bounds(&c->input_to_input_dot_input_min, c->OBSOLETE_input_to_input_dot_input_min,
             &c->input_to_input_dot_input_max, c->OBSOLETE_input_to_input_dot_input_max);
  set_bounds(&c->input_to_cell_dot_input_min, c->OBSOLETE_input_to_cell_dot_input_min,
             &c->input_to_cell_dot_input_max, c->OBSOLETE_input_to_cell_dot_input_max);
  set_bounds(&c->input_to_output_dot_input_min, c->OBSOLETE_input_to_output_dot_input_min,
             &c->input_to_output_dot_input_max, c->OBSOLETE_input_to_output_dot_input_max);
  // The chain ends at the first set that doesn't fit. Sets before it have already moved, so a
  // layer that failed can't be converted again.
  bool ok =
      MoveWeights(OLD(input_to_input_weights), type, input, &c->input_to_input_weight_matrices) &&
      MoveWeights(OLD(input_to_cell_weights), type, input, &c->input_to_cell_weight_matrices) &&
      MoveWeights(OLD(input_to_output_weights), type, input, &c->input_to_output_weight_matrices) &&
      MoveWeights(OLD(recurrent_to_input_weights), type, recurrent,
                  &c->recurrent_to_input_weights_matrix) &&
      MoveWeights(OLD(recurrent_to_cell_weights), type, recurrent,
                  &c->recurrent_to_cell_weights_matrix) &&
      MoveWeights(OLD(recurrent_to_output_weights), type, recurrent,
                  &c->recurrent_to_output_weights_matrix) &&
      MoveWeights(OLD(input_gate_weights), type, gate, &c->input_gate_weights_matrix) &&
      MoveWeights(OLD(output_gate_weights), type, gate, &c->output_gate_weights_matrix);
  if (!c->couple_input_forget_gates) {  // else the forget gate has no weights
    set_bounds(&c->input_to_forget_dot_input_min, c->OBSOLETE_input_to_forget_dot_input_min,
               &c->input_to_forget_dot_input_max, c->OBSOLETE_input_to_forget_dot_input_max);
    // `ok` comes first so that nothing more is moved after a failure.
    ok = ok &&
         MoveWeights(OLD(input_to_forget_weights), type, input,
                     &c->input_to_forget_weight_matrices) &&
         MoveWeights(OLD(recurrent_to_forget_weights), type, recurrent,
                     &c->recurrent_to_forget_weights_matrix) &&
         MoveWeights(OLD(forget_gate_weights), type, gate, &c->forget_gate_weights_matrix);
  }
  // Without a projection there are no output weights to move, and asking for them would fail the
  // size check.
  if (c->has_projection_matrix) {
    ok = ok && MoveWeights(OLD(output_weights), type, {c->n_outputs, c->n_cells},
                           &c->output_weights_matrix);
  }
  return ok;
}

bool Update(int id, DnnLayerConfig* c) {
  StartUpdate(id, c);
  c->weight_dot_input_min = {c->OBSOLETE_weight_dot_input_min};
  c->weight_dot_input_max = {c->OBSOLETE_weight_dot_input_max};
  // Inputs come first here, while the LSTM's matrices have a row for each cell. The size check
  // can't tell the two orders apart.
  return MoveWeights(OLD(weights), c->weight_type, {c->n_inputs, c->n_outputs},
                     &c->weight_matrices);
}

bool Update(int id, RecurrentLayerConfig* c) {
  StartUpdate(id, c);
  c->weight_dot_input_min = {c->OBSOLETE_weight_dot_input_min};
  c->weight_dot_input_max = {c->OBSOLETE_weight_dot_input_max};
  // The recurrent matrix takes the layer's outputs back in, so it is square.
  return MoveWeights(OLD(weights), c->weight_type, {c->n_inputs, c->n_outputs},
                     &c->weight_matrices) &&
         MoveWeights(OLD(recurrent_weights), c->weight_type, {c->n_outputs, c->n_outputs},
                     &c->recurrent_weight_matrix);
}

bool Update(int id, ConvolutionLayerConfig* c) {
  StartUpdate(id, c);
  // There are no bounds of dot inputs to carry over for this kind.
  return MoveWeights(OLD(filters), c->weight_type, {c->n_filters, c->filter_dimension},
                     &c->filter_matrix);
}

#undef OLD

// Layers of version 1 take their input from the one before, the first from outside.
bool Connect(int index, int num_layers, LayerConfig* layer) {
  // Compares with a fresh `LayerConfig` to see whether the id was ever set. Ids or connections
  // from the file would contradict the chain built below, so the layer is refused.
  if (layer->id != LayerConfig().id || layer->n_connections != 0 || !layer->connections.empty()) {
    LOG(ERROR) << "A layer of version 1 has an id or connections";
    return false;
  }
  // In a network of four, layer 0 gets mode 1, layers 1 and 2 get mode 0 and layer 3 gets mode 2.
  const bool is_last = index == num_layers - 1;
  layer->id = index;
  layer->layer_mode = 0;
  if (index == 0) layer->layer_mode |= LayerConfig::kInput;
  if (is_last) layer->layer_mode |= LayerConfig::kOutput;
  if (!is_last) {
    layer->n_connections = 1;
    layer->connections.resize(1);
    // Layer 0 of four gets the connection {id 1, to 1}: input 1 of layer 1, which is the number
    // that layer has in `input_connection_ids`.
    layer->connections[0].id = index + 1;
    layer->connections[0].to = index + 1;
  }
  return true;
}

bool UpdateLayerToVersion2(int id, LayerConfig* layer) {
  // `As` casts without a check, so `config` must be of the class that belongs to the type. Reading
  // a layer sees to that; code that fills one by hand has to do so itself.
  switch (layer->config_type) {
    case kLstm:
      return Update(id, layer->As<LstmLayerConfig>());
    case kDnn:
      return Update(id, layer->As<DnnLayerConfig>());
    case kRecurrent:
      return Update(id, layer->As<RecurrentLayerConfig>());
    case kConvolution:
      return Update(id, layer->As<ConvolutionLayerConfig>());
    // Version 1 is converted for the four kinds above only; a network with any other kind is
    // refused.
    default:
      LOG(ERROR) << "Unknown layer type: " << layer->config_type;
      return false;
  }
}

bool UpdateToVersion2(NeuralNetworkConfig* config) {
  const int num_layers = config->layers.size();
  for (int i = 0; i < num_layers; ++i) {
    LayerConfig* const layer = &config->layers[i];
    // Goes first so that a layer with ids of its own is refused before its weights are moved.
    if (!Connect(i, num_layers, layer)) return false;
    if (!UpdateLayerToVersion2(i, layer)) {
      LOG(ERROR) << "Layer " << i << " of version 1 can't be converted";
      return false;
    }
  }
  return true;
}

// Version 2 to 3

void Mark(TivMatrix* matrix) {
  // A matrix that already names its quantisation keeps it, and one that is absent is passed over.
  if (matrix != nullptr && matrix->quantization_type == 0) matrix->quantization_type = kAsymmetric;
}

void Mark(std::vector<TivMatrix>* matrices) {
  for (TivMatrix& matrix : *matrices) Mark(&matrix);
}

void MarkDnn(DnnLayerConfig* c) {
  if (c->weight_type == TYPE_UINT8) Mark(&c->weight_matrices);
}

void MarkLstm(LstmLayerConfig* c) {
  // Float matrices have no quantisation to name and stay as they are.
  if (c->weight_type != TYPE_UINT8) return;
  Mark(&c->input_to_input_weight_matrices);
  Mark(&c->input_to_cell_weight_matrices);
  Mark(&c->input_to_output_weight_matrices);
  // A list of addresses, since a `unique_ptr` can't be copied into one. The `const` applies to the
  // pointers, not to the matrices, so `Mark` can still change them.
  for (const auto* matrix :
       {&c->recurrent_to_output_weights_matrix, &c->recurrent_to_cell_weights_matrix,
        &c->recurrent_to_input_weights_matrix, &c->input_gate_weights_matrix,
        &c->output_gate_weights_matrix}) {
    Mark(matrix->get());
  }
  if (c->has_projection_matrix) Mark(c->output_weights_matrix.get());
  // With coupled gates the forget gate has no weights of its own, as in the step to version 2.
  if (c->couple_input_forget_gates) return;
  Mark(&c->input_to_forget_weight_matrices);
  Mark(c->recurrent_to_forget_weights_matrix.get());
  Mark(c->forget_gate_weights_matrix.get());
}

bool UpdateLayerToVersion3(LayerConfig* layer) {
  // Covers more kinds than the step before, as files of version 2 may hold them. `kSvdf3D` is not
  // among them and ends in the error below.
  switch (layer->config_type) {
    case kLstm:
      MarkLstm(layer->As<LstmLayerConfig>());
      return true;
    case kDnn:
      MarkDnn(layer->As<DnnLayerConfig>());
      return true;
    case kRecurrent: {
      auto* const c = layer->As<RecurrentLayerConfig>();
      if (c->weight_type != TYPE_UINT8) return true;
      Mark(&c->weight_matrices);
      Mark(c->recurrent_weight_matrix.get());
      return true;
    }
    case kConvolution: {
      auto* const c = layer->As<ConvolutionLayerConfig>();
      if (c->weight_type == TYPE_UINT8) Mark(c->filter_matrix.get());
      return true;
    }
    case kDnnWithAuxInput: {
      auto* const c = layer->As<DnnWithAuxInputLayerConfig>();
      MarkDnn(&c->base_dnn);
      // The extra matrix is marked only when the weights of the inner layer are 8-bit too.
      if (c->base_dnn.weight_type == TYPE_UINT8 && c->weight_type == TYPE_UINT8) {
        Mark(c->auxiliary_weight_matrix.get());
      }
      return true;
    }
    case kEmbedding:
      // The weights belong to the dense layer nested in this one, so that record is marked
      // instead.
      MarkDnn(&layer->As<EmbeddingLayerConfig>()->base_config);
      return true;
    case kSparseOutputDnn:
      MarkDnn(&layer->As<SparseOutputDnnLayerConfig>()->base_config);
      return true;
    case kSvdf: {
      auto* const c = layer->As<SvdfLayerConfig>();
      if (c->weight_type != TYPE_UINT8) return true;
      Mark(&c->feature_weight_matrices);
      Mark(c->time_weight_matrix.get());
      return true;
    }
    default:
      LOG(ERROR) << "Invalid layer type: " << layer->config_type;
      return false;
  }
}

bool UpdateToVersion3(NeuralNetworkConfig* config) {
  for (LayerConfig& layer : config->layers) {
    if (!UpdateLayerToVersion3(&layer)) return false;
  }
  return true;
}

}  // namespace

bool NetworkConfigUpdater::UpdateToVersion(NeuralNetworkConfig* config, int target_version) const {
  while (config->version != target_version) {
    // No step leads on from version 3 or later, so a newer file is refused here without a log
    // line.
    if (config->version > 2) return false;
    // After this step the version is still 1, so the next line doesn't run in the same round. A
    // network goes from 1 to 3 in two rounds.
    if (config->version == 1 && !UpdateToVersion2(config)) return false;
    if (config->version == 2 && !UpdateToVersion3(config)) return false;
    // Raised only after the step has succeeded; after a failure the number still names the version
    // from which the conversion started.
    ++config->version;
  }
  return true;
}

}  // namespace tiv
