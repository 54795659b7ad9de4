/*
 * Fills the caller's network record from a path or a stream and then converts it to the current
 * version. The path variant only checks that there is a plain file before it hands over to the
 * base class.
 */
#include "speech/tiv/engines/net/network_config_loader.h"

#include "base/files.h"
#include "base/logging.h"
#include "speech/tiv/engines/net/network_config_updater.h"

namespace tiv {

NetworkConfigLoader::NetworkConfigLoader(NeuralNetworkConfig* model) : model_(model) {
  CHECK(model != nullptr);
}

int NetworkConfigLoader::Load(const std::string& path) {
  if (FileExists(path) && !IsDirectory(path)) return DataLoader::Load(path);
  LOG(ERROR) << "Unable to read model from stream.";  // a stream would end the process
  return kNotReadable;
}

int NetworkConfigLoader::Load(speech_data::InputStream* stream) {
  CHECK(stream != nullptr) << "model_stream != nullptr";
  if (!model_->Read(stream)) {
    LOG(ERROR) << "Unable to read model from stream.";
    return kNotReadable;
  }
  // With updates off, the record keeps the version and the layout of its file, and that counts as
  // loaded.
  if (!update_) return kLoaded;
  // When this fails the record is not restored: it holds what was read, with some layers perhaps
  // converted.
  return NetworkConfigUpdater().UpdateToVersion(model_, NeuralNetworkConfig::kVersion)
             ? kLoaded
             : kNotUpdated;
}

std::unique_ptr<NetworkConfigLoader> CreateNetworkConfigLoader(NeuralNetworkConfig* model) {
  return std::make_unique<NetworkConfigLoader>(model);
}

}  // namespace tiv
