/*
 * Turns a record into a layer, or into null and a message. `CreateLayer` picks the types of the
 * layer and its record, `Make` tests the weight type, and the `Check` for that record then tests
 * sizes, modes and matrices before the constructor runs. Layers rely on these tests, so a new
 * field that bounds a buffer needs one here. The first fault in the order of the tests ends up in
 * the message.
 */
#include "speech/tiv/engines/net/impl/layer_factory.h"

#include <absl/strings/str_cat.h>

#include <initializer_list>

#include "speech/tiv/engines/net/impl/activation.h"
#include "speech/tiv/engines/net/impl/convolution_layer.h"
#include "speech/tiv/engines/net/impl/dense_layers.h"
#include "speech/tiv/engines/net/impl/lstm_layer.h"
#include "speech/tiv/engines/net/impl/recurrent_layer.h"
#include "speech/tiv/engines/net/impl/svdf_layer.h"

namespace tiv {
namespace {

// What is wrong with a record; null for nothing.
using Fault = const char*;

// No layer needs a buffer of more numbers for a step; a damaged record might.
constexpr int64_t kMaxWidth = 1 << 21;

// A negative size would become a huge one when a layer casts it to `size_t` for its buffers. Zero
// passes; records that need at least one ask for it with `Refuse`.
Fault CheckSizes(std::initializer_list<int64_t> sizes) {
  for (const int64_t size : sizes) {
    if (size < 0 || size > kMaxWidth) return "a size that no layer has";
  }
  return nullptr;
}

// The test for null comes first because the others read the matrix. How it is quantised matters
// only for bytes.
Fault CheckWeights(const TivMatrix* matrix, int32_t weight_type) {
  if (matrix == nullptr) return "a weight matrix is missing";
  if (matrix->storage_type != weight_type) return "weights of another type than the layer's";
  const int32_t quantization = matrix->quantization_type;
  if (weight_type == TYPE_UINT8 && quantization != ASYMMETRIC_UINT8 &&
      quantization != SYMMETRIC_INT8) {
    return "weights quantised in an unknown way";
  }
  return nullptr;
}

// An empty list passes.
Fault CheckWeights(const std::vector<TivMatrix>& matrices, int32_t weight_type) {
  for (const TivMatrix& matrix : matrices) {
    if (const Fault fault = CheckWeights(&matrix, weight_type)) return fault;
  }
  return nullptr;
}

// The arguments are all computed before the call, so an early fault doesn't keep later checks from
// running. Each check must therefore cope with a record that another one refuses; the order only
// decides which text is reported.
template <typename... Faults>
Fault FirstOf(Faults... faults) {
  for (const Fault fault : {faults...}) {
    if (fault != nullptr) return fault;
  }
  return nullptr;
}

Fault Refuse(bool condition, const char* text) { return condition ? text : nullptr; }

Fault Check(const DnnLayerConfig& c) {
  return FirstOf(Refuse(c.version <= 1, "config_.version > 1"),
                 CheckSizes({c.n_inputs, c.n_outputs}),
                 Refuse(c.n_outputs < 1, "a layer without outputs"),
                 CheckWeights(c.weight_matrices, c.weight_type));
}

// `Make` sees only the outer weight type, so the base layer's must equal it to be known as float
// or byte. The outputs must agree because both products go into the same sums.
Fault Check(const DnnWithAuxInputLayerConfig& c) {
  return FirstOf(Check(c.base_dnn), Refuse(c.version <= 1, "config_.version > 1"),
                 Refuse(c.weight_type != c.base_dnn.weight_type,
                        "config.weight_type == config.base_dnn.weight_type"),
                 Refuse(c.n_outputs != c.base_dnn.n_outputs, "two numbers of outputs"),
                 CheckSizes({c.n_auxiliary}),
                 CheckWeights(c.auxiliary_weight_matrix.get(), c.weight_type));
}

// With `west_input` the output grows with both counts, so they are bounded together too, and no
// sparse inputs would mean no outputs. Otherwise the columns share one vector, and zero of them
// passes.
Fault Check(const EmbeddingLayerConfig& c) {
  return FirstOf(Check(c.base_config),
                 CheckSizes({c.n_sparse_inputs,
                             c.west_input ? Size(c.n_sparse_inputs, c.base_config.n_outputs) : 0}),
                 Refuse(c.west_input && c.n_sparse_inputs < 1, "a layer without outputs"));
}

// Softmax needs a sum over every output, while this layer computes just the chosen ones.
Fault Check(const SparseOutputDnnLayerConfig& c) {
  constexpr auto kLogSoftmax = static_cast<int32_t>(ActivationFunctionType::LOG_SOFTMAX);
  return FirstOf(Check(c.base_config), CheckSizes({c.n_sparse_outputs}),
                 Refuse(c.base_config.n_inputs < 1, "a layer without inputs"),
                 Refuse(c.n_sparse_outputs < 1, "a layer without outputs"),
                 Refuse(c.base_config.activation == kLogSoftmax,
                        "SparseOutputDnnLayer cannot have softmax activation."));
}

// `LstmUsesLayerNorm` only counts the scales. With coupled gates, three of them could include the
// forget gate's and lack another, so each one in use is looked up here.
Fault CheckNormalization(const LstmLayerConfig& c) {
  if (!LstmUsesLayerNorm(c)) return nullptr;
  const auto check = [](const std::unique_ptr<TivMatrix>& scale) {
    return CheckWeights(scale.get(), TYPE_FLOAT);
  };
  return FirstOf(
      check(c.input_gate_ln_scale_weights_matrix), check(c.cell_ln_scale_weights_matrix),
      check(c.output_gate_ln_scale_weights_matrix),
      c.couple_input_forget_gates ? nullptr : check(c.forget_gate_ln_scale_weights_matrix));
}

// Matrices that a mode doesn't use, such as peepholes or the projection, may be missing. Without a
// projection the cell outputs are copied straight to the outputs, so there must be as many of one
// as of the other.
Fault Check(const LstmLayerConfig& c) {
  const bool has_forget_gate = !c.couple_input_forget_gates;
  const auto check = [&c](const std::unique_ptr<TivMatrix>& matrix, bool is_used = true) {
    return is_used ? CheckWeights(matrix.get(), c.weight_type) : nullptr;
  };
  const bool peepholes = c.use_peephole_connections;
  return FirstOf(
      Refuse(c.version <= 1, "config_.version > 1"),
      CheckSizes({c.n_inputs, c.n_outputs, c.n_cells}),
      Refuse(c.n_outputs < 1 || c.n_cells < 1, "a layer without outputs"),
      CheckWeights(c.input_to_input_weight_matrices, c.weight_type),
      CheckWeights(c.input_to_forget_weight_matrices, c.weight_type),
      CheckWeights(c.input_to_cell_weight_matrices, c.weight_type),
      CheckWeights(c.input_to_output_weight_matrices, c.weight_type),
      check(c.recurrent_to_input_weights_matrix), check(c.recurrent_to_cell_weights_matrix),
      check(c.recurrent_to_output_weights_matrix),
      check(c.recurrent_to_forget_weights_matrix, has_forget_gate),
      check(c.input_gate_weights_matrix, peepholes), check(c.output_gate_weights_matrix, peepholes),
      check(c.forget_gate_weights_matrix, peepholes && has_forget_gate), CheckNormalization(c),
      check(c.output_weights_matrix, c.has_projection_matrix),
      Refuse(!c.has_projection_matrix && c.n_outputs != c.n_cells, "cells without a way out"));
}

Fault Check(const RecurrentLayerConfig& c) {
  return FirstOf(Refuse(c.version <= 1, "config_.version > 1"),
                 CheckSizes({c.n_inputs, c.n_outputs}),
                 Refuse(c.n_outputs < 1, "a layer without outputs"),
                 Refuse(c.activation != 0 && c.activation != 1, "an activation it can't have"),
                 CheckWeights(c.weight_matrices, c.weight_type),
                 CheckWeights(c.recurrent_weight_matrix.get(), c.weight_type));
}

// The three counts are also bounded together: each could be within the limit while the memory they
// span is not.
Fault Check(const SvdfLayerConfig& c) {
  return FirstOf(Refuse(c.version <= 1, "config_.version > 1"),
                 Refuse(c.activation < 0 || c.activation > 5, "an activation it can't have"),
                 Refuse(c.n_outputs < 1 || c.rank < 1 || c.memory_size < 1, "no memory"),
                 CheckSizes({c.n_inputs, Size(Size(c.n_outputs, c.rank), c.memory_size)}),
                 CheckWeights(c.feature_weight_matrices, c.weight_type),
                 CheckWeights(c.time_weight_matrix.get(), c.weight_type));
}

Fault Check(const ConvolutionLayerConfig& c) {
  const int64_t pool = c.pooling_dimension;
  // `pool < 1` must stay first in its condition, as it keeps the remainder and the division from
  // meeting a zero. For example, 40 inputs and filters of 8 allow 33 convolutions (33 - 1 + 8 =
  // 40); pooling by 3 leaves 11 of them, so 32 filters need 352 outputs.
  return FirstOf(
      CheckSizes({c.n_inputs, c.n_outputs, c.filter_dimension, c.n_filters, c.n_convolutions, pool,
                  Size(c.n_convolutions, c.filter_dimension), Size(c.n_convolutions, c.n_filters)}),
      Refuse(pool < 1 || c.n_outputs < 1 || c.n_convolutions % pool != 0 ||
                 c.n_inputs < int64_t{c.n_convolutions} - 1 + c.filter_dimension ||
                 c.n_outputs != int64_t{c.n_filters} * (c.n_convolutions / pool),
             "filters that don't fit the input or the output"),
      CheckWeights(c.filter_matrix.get(), c.weight_type));
}

// The type of the weights that decides which layer is made.
template <typename Config>
int32_t WeightType(const Config& config) {
  return config.weight_type;
}
// These two overloads win over the template for records that keep the type in `base_config`.
int32_t WeightType(const EmbeddingLayerConfig& config) { return config.base_config.weight_type; }
int32_t WeightType(const SparseOutputDnnLayerConfig& config) {
  return config.base_config.weight_type;
}

template <typename LayerType, typename Config>
std::unique_ptr<Layer> Make(const LayerConfig& layer, const LayerSetup& setup, std::string* error) {
  const Config& config = *layer.As<Config>();
  const int32_t weight_type = WeightType(config);
  // Must come before `Check`, which compares the matrices with the layer's type but doesn't judge
  // that type: a record and its matrices could agree on one that is neither float nor byte.
  if (weight_type != TYPE_FLOAT && weight_type != TYPE_UINT8) {
    *error = absl::StrCat("Unable to find compatible factory for layer with id: ", setup.id);
    return nullptr;
  }
  if (const Fault fault = Check(config)) {
    *error = absl::StrCat("Invalid layer with id: ", setup.id, ": ", fault);
    return nullptr;
  }
  return std::make_unique<LayerType>(config, setup);
}

}  // namespace

std::unique_ptr<Layer> CreateLayer(const LayerConfig& config, const LayerSetup& setup,
                                   std::string* error) {
  // `Make` reads the record as the type named here, so each case must keep its own pair of layer
  // and record.
  switch (config.config_type) {
    case kLstm:
      return Make<LstmLayer, LstmLayerConfig>(config, setup, error);
    case kDnn:
      return Make<DnnLayer, DnnLayerConfig>(config, setup, error);
    case kRecurrent:
      return Make<RecurrentLayer, RecurrentLayerConfig>(config, setup, error);
    case kConvolution:
      return Make<ConvolutionLayer, ConvolutionLayerConfig>(config, setup, error);
    case kDnnWithAuxInput:
      return Make<DnnWithAuxInputLayer, DnnWithAuxInputLayerConfig>(config, setup, error);
    case kEmbedding:
      return Make<EmbeddingLayer, EmbeddingLayerConfig>(config, setup, error);
    case kSparseOutputDnn:
      return Make<SparseOutputDnnLayer, SparseOutputDnnLayerConfig>(config, setup, error);
    case kSvdf:
      return Make<SvdfLayer, SvdfLayerConfig>(config, setup, error);
    default:
      *error = absl::StrCat("Invalid layer configuration type: ", config.config_type);
      return nullptr;
  }
}

}  // namespace tiv
