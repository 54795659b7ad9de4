#ifndef SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_UPDATER_H_
#define SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_UPDATER_H_

#include "speech/tiv/engines/net/network_config.h"

namespace tiv {

// Brings the records of old network files up to date, one version at a time:
//
//   1 -> 2  a plain chain of layers gets ids and connections; weights move into matrices
//   2 -> 3  8-bit matrices say how they are quantised
class NetworkConfigUpdater {
 public:
  // False, after an ERROR line where something is wrong with the layers, when the version is
  // unknown or the network can't be converted; layers before the failing one are converted then.
  bool UpdateToVersion(NeuralNetworkConfig* config, int target_version) const;
};

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_NETWORK_CONFIG_UPDATER_H_
