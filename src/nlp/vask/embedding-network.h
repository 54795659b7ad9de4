#ifndef NLP_VASK_EMBEDDING_NETWORK_H_
#define NLP_VASK_EMBEDDING_NETWORK_H_

#include <optional>
#include <vector>

#include "nlp/vask/embedding-network-params.h"
#include "nlp/vask/feature-extractor.h"

namespace nlp_vask::mobile {

// A small feed-forward network. Each feature has a row in its space's embeddings; the weighted sums
// of these rows, one sum for each feature function, are the input of layers with rectified units.
//
// Immutable: any thread may ask.
class EmbeddingNetwork {
 public:
  // `params` must outlive the network.
  explicit EmbeddingNetwork(const EmbeddingNetworkParams* params) : params_(*params) {}

  // One score for each output. Nothing when a feature has no row or a score is no finite number:
  // the model is broken. `features` holds a vector for each space, and no more feature functions
  // than the space has places for.
  std::optional<std::vector<float>> ComputeFinalScores(
      const std::vector<FeatureVector>& features) const;

 private:
  std::optional<std::vector<float>> ConcatenateEmbeddings(
      const std::vector<FeatureVector>& features) const;

  const EmbeddingNetworkParams& params_;
};

// Turns finite scores into probabilities.
std::vector<float> ComputeSoftmax(const std::vector<float>& scores);

}  // namespace nlp_vask::mobile

#endif  // NLP_VASK_EMBEDDING_NETWORK_H_
