#ifndef NLP_VASK_MODEL_PROVIDER_H_
#define NLP_VASK_MODEL_PROVIDER_H_

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "nlp/vask/embedding-network-params.h"
#include "nlp/vask/model_generated.h"
#include "nlp/vask/parameter-context.h"

namespace nlp_vask::mobile::lang_id {

// The checksum of a model's names, values and data.
uint32_t ContentCrc32(const model_file::Model& model);

// A language identification model in memory: its settings, its languages, its network.
class ModelProvider {
 public:
  // Null, with ERROR lines, when the file cannot be read or is damaged.
  static std::unique_ptr<const ModelProvider> FromFile(const std::string& path);
  static std::unique_ptr<const ModelProvider> FromBytes(std::string bytes);

  ModelProvider(const ModelProvider&) = delete;
  ModelProvider& operator=(const ModelProvider&) = delete;

  const ParameterContext& parameters() const { return parameters_; }
  // A code for each output of the network, in their order.
  const std::vector<std::string>& languages() const { return languages_; }
  const EmbeddingNetworkParams& network() const { return network_; }

 private:
  explicit ModelProvider(std::string bytes) : bytes_(std::move(bytes)) {}

  bool Read();
  bool ReadParameters(const model_file::Model& model);
  bool ReadNetwork(const model_file::Model& model);

  const std::string bytes_;
  ParameterContext parameters_;
  std::vector<std::string> languages_;
  EmbeddingNetworkParams network_;  // points into `bytes_`
};

}  // namespace nlp_vask::mobile::lang_id

#endif  // NLP_VASK_MODEL_PROVIDER_H_
