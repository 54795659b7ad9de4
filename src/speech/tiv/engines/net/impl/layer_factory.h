#ifndef SPEECH_TIV_ENGINES_NET_IMPL_LAYER_FACTORY_H_
#define SPEECH_TIV_ENGINES_NET_IMPL_LAYER_FACTORY_H_

#include <memory>
#include <string>

#include "speech/tiv/engines/net/impl/layer.h"
#include "speech/tiv/engines/net/network_config.h"

namespace tiv {

// Makes the layer that a record describes, which must outlive it. Null, with a text that says why,
// when there is no such layer or it could not run: layers trust their records from then on.
std::unique_ptr<Layer> CreateLayer(const LayerConfig& config, const LayerSetup& setup,
                                   std::string* error);

}  // namespace tiv

#endif  // SPEECH_TIV_ENGINES_NET_IMPL_LAYER_FACTORY_H_
