/*
 * Turns the bytes of a network file into views that the arithmetic can use without further bounds
 * checks on the matrices. The flatbuffer verifier comes first, then the embedding spaces, which
 * add up to the width of the input, then the layers, each checked against the width that the
 * previous step left. Nothing is copied: matrices and biases point into the file's bytes. Each
 * reader logs its reason and returns false, and the first failure discards the whole result.
 */
#include "nlp/vask/embedding-network-params.h"

#include <limits>

#include "base/logging.h"

namespace nlp_vask::mobile {
namespace {

using network_file::Matrix;
using network_file::NetworkLayer;

// These types store small integers that mean nothing without a scale for their row; the other
// types hold floats.
bool HasScales(QuantizationType type) {
  return type == network_file::QuantizationType_UINT8 ||
         type == network_file::QuantizationType_UINT4;
}

// Finds the elements, and answers how many there are.
bool FindElements(const Matrix& matrix, MatrixView* view, int64_t* count) {
  // The type must already be in the view, as it decides which of the file's two vectors is used.
  if (view->type == network_file::QuantizationType_NONE) {
    if (matrix.values() == nullptr) {
      LOG(ERROR) << "nullptr values";
      return false;
    }
    view->elements = matrix.values()->Data();
    *count = matrix.values()->size();
    return true;
  }
  if (matrix.quantized_values() == nullptr) {
    LOG(ERROR) << "nullptr quantized_values";
    return false;
  }
  view->elements = matrix.quantized_values()->Data();
  *count = matrix.quantized_values()->size();
  // The vector is counted in bytes, but a byte holds two 4-bit elements, and a 16-bit element
  // takes two bytes. Six bytes are 12 elements of UINT4, 6 of UINT8 or 3 of FLOAT16.
  if (view->type == network_file::QuantizationType_UINT4) *count *= 2;
  if (view->type == network_file::QuantizationType_FLOAT16) *count /= 2;
  return true;
}

bool FindScales(const Matrix& matrix, MatrixView* view) {
  if (matrix.scales() == nullptr) {
    LOG(ERROR) << "Quantization type " << static_cast<int>(view->type)
               << "; but no quantization scales";
    return false;
  }
  // The cast is sound only because ReadMatrix has refused negative rows before it calls this.
  if (matrix.scales()->size() < static_cast<uint32_t>(view->rows)) {
    LOG(ERROR) << "quantization scales not fully inside bytes";
    return false;
  }
  view->scales = reinterpret_cast<const uint16_t*>(matrix.scales()->Data());
  return true;
}

bool ReadMatrix(const Matrix& matrix, MatrixView* view) {
  view->rows = matrix.rows();
  view->cols = matrix.cols();
  view->type = matrix.quant_type();
  if (view->rows < 0 || view->cols < 0) {
    LOG(ERROR) << "Wrong matrix geometry: " << view->rows << " x " << view->cols;
    return false;
  }
  // The flatbuffer verifier does not check enum values, so a file can name a type that does not
  // exist.
  if (view->type < network_file::QuantizationType_MIN ||
      view->type > network_file::QuantizationType_MAX) {
    LOG(ERROR) << "Unsupported quantization type " << static_cast<int>(view->type);
    return false;
  }
  // AddRow takes UINT4 columns in pairs and starts each row at a whole byte. An odd width would
  // make it write one float past the end of its sums.
  if (view->type == network_file::QuantizationType_UINT4 && view->cols % 2 != 0) {
    LOG(ERROR) << "UINT4 doesn't work with odd #cols" << view->cols;
    return false;
  }
  if (HasScales(view->type) && !FindScales(matrix, view)) return false;
  int64_t count;
  if (!FindElements(matrix, view, &count)) return false;
  // Multiplied in 64 bits: 65536 x 65536 would come out as 0 in 32 bits and pass. A vector longer
  // than needed is accepted.
  if (int64_t{view->rows} * view->cols > count) {
    LOG(ERROR) << "elements not fully inside bytes";
    return false;
  }
  return true;
}

// Layers have no scales, so their weights are stored as floats of either length.
bool ReadWeights(const Matrix& matrix, MatrixView* view) {
  // Refused even if the file does have scales for these weights.
  if (HasScales(matrix.quant_type())) {
    LOG(ERROR) << "Quantization type " << static_cast<int>(matrix.quant_type())
               << "; but no quantization scales";
    return false;
  }
  return ReadMatrix(matrix, view);
}

// Always plain floats in a column, whatever type the file names.
bool ReadBias(const Matrix& matrix, absl::Span<const float>* bias) {
  // Must come before the size check below, where a negative number of rows would turn into a large
  // unsigned one.
  if (matrix.rows() < 0 || matrix.cols() != 1) {
    LOG(ERROR) << "bad bias vector geometry: " << matrix.rows() << " x " << matrix.cols();
    return false;
  }
  if (matrix.values() == nullptr) {
    LOG(ERROR) << "nullptr values";
    return false;
  }
  if (matrix.values()->size() < static_cast<uint32_t>(matrix.rows())) {
    LOG(ERROR) << "elements not fully inside bytes";
    return false;
  }
  const auto* first = reinterpret_cast<const float*>(matrix.values()->Data());
  *bias = absl::MakeConstSpan(first, matrix.rows());
  return true;
}

// A layer has a row for each input and a column for each of its units, and each unit needs one
// bias. With 48 inputs and 20 units, the weights must be 48 x 20 and the bias 20 long.
// ComputeFinalScores indexes by these sizes without checking them again.
bool HasGeometry(const Layer& layer, int64_t input_size) {
  const int32_t rows = layer.weights.rows;
  const int32_t cols = layer.weights.cols;
  if (rows != input_size) {
    LOG(ERROR) << "#rows " << rows << " != " << input_size;
  } else if (static_cast<size_t>(cols) != layer.bias.size()) {
    LOG(ERROR) << "#cols " << cols << " != " << layer.bias.size();
  } else if (cols == 0) {  // then its rows could be any number, without a byte behind them
    LOG(ERROR) << "Wrong matrix geometry: " << rows << " x " << cols;
  } else {
    return true;
  }
  return false;
}

bool ReadLayer(const NetworkLayer& file, size_t i, bool is_last, int64_t input_size, Layer* layer) {
  const std::string name = is_last ? "softmax" : "hidden layer #" + std::to_string(i);
  // A missing matrix gets two lines in the log: this one with the cause, and the general one
  // below.
  if (file.weights() == nullptr) LOG(ERROR) << "nullptr weights for layer #" << i;
  if (file.weights() == nullptr || !ReadWeights(*file.weights(), &layer->weights)) {
    LOG(ERROR) << "Bad weights matrix for " << name;
    return false;
  }
  if (file.bias() == nullptr) LOG(ERROR) << "nullptr bias for layer #" << i;
  if (file.bias() == nullptr || !ReadBias(*file.bias(), &layer->bias)) {
    LOG(ERROR) << "Bad bias vector for " << name;
    return false;
  }
  // Compares sizes that the two readers above have filled in, so it has to come last.
  if (!HasGeometry(*layer, input_size)) {
    LOG(ERROR) << "Bad geometry for " << name << (is_last ? " layer" : "");
    return false;
  }
  return true;
}

bool ReadSpaces(const network_file::EmbeddingNetwork& file, std::vector<EmbeddingSpace>* spaces,
                int64_t* input_size) {
  if (file.input_chunks() == nullptr) {
    LOG(ERROR) << "nullptr input_chunks";
    // The input size stays 0, so ReadLayer then accepts only a first layer without rows.
    return true;  // a network without input
  }
  for (const network_file::InputChunk* chunk : *file.input_chunks()) {
    const size_t i = spaces->size();
    EmbeddingSpace& space = spaces->emplace_back();
    if (chunk->embedding() == nullptr) LOG(ERROR) << "nullptr embeding matrix #" << i;
    if (chunk->embedding() == nullptr || !ReadMatrix(*chunk->embedding(), &space.embedding)) {
      LOG(ERROR) << "Bad embedding matrix #" << i;
      return false;
    }
    space.num_features = chunk->num_features();
    // Spaces lie one after another in the input: 3 features of 16 columns take places 0 to 47, and
    // the next space begins at 48. The cast fits, because the check below has bounded the sum in
    // the round before.
    space.offset = static_cast<int32_t>(*input_size);
    *input_size += int64_t{space.num_features} * space.embedding.cols;
    // Checking after the addition is early enough: the product of two 32-bit numbers plus a sum
    // within 32 bits cannot overflow 64 bits.
    if (space.num_features < 0 || *input_size > std::numeric_limits<int32_t>::max()) {
      LOG(ERROR) << "Wrong number of features #" << i << ": " << space.num_features;
      return false;
    }
  }
  return true;
}

}  // namespace

std::optional<EmbeddingNetworkParams> ReadEmbeddingNetworkParams(std::string_view bytes) {
  flatbuffers::Verifier verifier(reinterpret_cast<const uint8_t*>(bytes.data()), bytes.size());
  // The accessors below follow offsets stored in the file, so nothing may be read through them
  // until this has passed.
  if (!network_file::VerifyEmbeddingNetworkBuffer(verifier)) {
    LOG(ERROR) << "Not a valid EmbeddingNetwork flatbuffer";
    return std::nullopt;
  }
  const network_file::EmbeddingNetwork& file = *network_file::GetEmbeddingNetwork(bytes.data());
  EmbeddingNetworkParams params;
  int64_t size = 0;
  if (!ReadSpaces(file, &params.spaces, &size)) return std::nullopt;
  // ConcatenateEmbeddings takes the input size from the first layer, so there has to be one.
  if (file.layers() == nullptr || file.layers()->size() == 0) {
    LOG(ERROR) << "No softmax layer";
    return std::nullopt;
  }
  const size_t count = file.layers()->size();
  for (size_t i = 0; i < count; ++i) {
    Layer& layer = params.layers.emplace_back();
    if (!ReadLayer(*file.layers()->Get(i), i, i + 1 == count, size, &layer)) return std::nullopt;
    // The units of this layer are the inputs of the next one.
    size = layer.weights.cols;
  }
  return params;
}

}  // namespace nlp_vask::mobile
