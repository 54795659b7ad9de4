#ifndef NLP_VASK_EMBEDDING_NETWORK_PARAMS_H_
#define NLP_VASK_EMBEDDING_NETWORK_PARAMS_H_

#include <cstdint>
#include <cstring>
#include <optional>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "nlp/vask/embedding-network_generated.h"

namespace nlp_vask::mobile {

using network_file::QuantizationType;

// A matrix inside a model file. `embedding-network.fbs` says how each type stores its elements.
struct MatrixView {
  int32_t rows = 0;
  int32_t cols = 0;
  QuantizationType type = network_file::QuantizationType_NONE;
  const uint8_t* elements = nullptr;
  const uint16_t* scales = nullptr;  // of the rows, for 4 and 8 bits
};

// The upper half of a 32-bit float, read as that float.
inline float FloatFromUpperHalf(uint16_t half) {
  const uint32_t bits = static_cast<uint32_t>(half) << 16;
  float value;
  std::memcpy(&value, &bits, sizeof value);
  return value;
}

struct EmbeddingSpace {
  MatrixView embedding;
  int32_t num_features = 0;
  int32_t offset = 0;  // where its features begin in the network's input
};

struct Layer {
  MatrixView weights;
  absl::Span<const float> bias;
};

// All weights of a network, checked: matrices are whole, each layer takes what the one before it
// gives, and there is at least one layer.
struct EmbeddingNetworkParams {
  std::vector<EmbeddingSpace> spaces;
  std::vector<Layer> layers;  // the last one gives the scores
};

// Reads a network file. The result points into `bytes`, which must begin at a multiple of 4.
// Nothing, with ERROR lines, for a file that is damaged.
std::optional<EmbeddingNetworkParams> ReadEmbeddingNetworkParams(std::string_view bytes);

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_EMBEDDING_NETWORK_PARAMS_H_
