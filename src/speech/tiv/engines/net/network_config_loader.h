#ifndef SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_LOADER_H_
#define SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_LOADER_H_

#include <memory>
#include <string>

#include "speech/micro/data/data_loader.h"
#include "speech/tiv/engines/net/network_config.h"

namespace tiv {

// Reads a network file into a record and, unless told otherwise, brings the record up to date.
class NetworkConfigLoader : public speech_data::DataLoader {
 public:
  enum Result {
    kNotUpdated = 0,  // of a version that can't be converted
    kNotReadable = 1,
    kLoaded = 2,
  };

  // `model` is filled by `Load` and must outlive the loader.
  explicit NetworkConfigLoader(NeuralNetworkConfig* model);

  int Load(const std::string& path) override;
  int Load(speech_data::InputStream* stream) override;

 private:
  NeuralNetworkConfig* const model_;
};

std::unique_ptr<NetworkConfigLoader> CreateNetworkConfigLoader(NeuralNetworkConfig* model);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_LOADER_H_
