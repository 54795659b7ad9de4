#ifndef SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_H_
#define SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_H_

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "speech/tiv/engines/net/layer_configs.h"
#include "speech/tiv/engines/net/record.h"

namespace tiv {

// The kinds of layers, as `LayerConfig::config_type` names them, with their records.
enum LayerType : int32_t {
  kLstm = 0,             // LstmLayerConfig
  kDnn = 1,              // DnnLayerConfig
  kRecurrent = 2,        // RecurrentLayerConfig
  kConvolution = 3,      // ConvolutionLayerConfig
  kDnnWithAuxInput = 4,  // DnnWithAuxInputLayerConfig
  kEmbedding = 5,        // EmbeddingLayerConfig
  kSparseOutputDnn = 6,  // SparseOutputDnnLayerConfig
  kSvdf = 7,             // SvdfLayerConfig
  kSvdf3D = 8,           // Svdf3DLayerConfig
};

// Brings a layer's output to the layer with the id `to`, as its input `id`. Ids are signed 16-bit
// numbers in some records: compare them as such.
class Connection : public Record {
 public:
  uint16_t id = 0xFFFF;
  uint16_t to = 0xFFFF;

 private:
  const char* RecordName() const override { return "Connection"; }
  void VisitFields(RecordFields* f) override;
};

class LayerConfig : public Record {
 public:
  enum Mode : uint32_t { kInput = 1, kOutput = 2 };  // bits of `layer_mode`

  // The layer's own record, of the class that belongs to `config_type`.
  template <typename Config>
  Config* As() const {
    return static_cast<Config*>(config.get());
  }
  // `name` without the zero byte at its end.
  std::string_view Name() const;

  std::unique_ptr<Record> config;
  int32_t config_type = kDnn;
  uint32_t layer_mode = 0;
  uint16_t id = 0xFFFF;
  uint16_t n_connections = 0;
  std::vector<Connection> connections;
  std::vector<uint8_t> name;
  uint8_t name_length = 0;

 private:
  const char* RecordName() const override { return "LayerConfig"; }
  void VisitFields(RecordFields* f) override;
  void VisitConfig(RecordFields* f);
};

// A whole network: what a network file holds.
class NeuralNetworkConfig : public Record {
 public:
  static constexpr uint16_t kVersion = 3;

  uint16_t version = kVersion;
  uint16_t n_inputs = 0;
  uint16_t n_outputs = 0;
  uint32_t layers_size = 0;
  std::vector<LayerConfig> layers;

 private:
  const char* RecordName() const override { return "NeuralNetworkConfig"; }
  void VisitFields(RecordFields* f) override;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_H_
