#ifndef TESTING_NETWORK_MAKER_H_
#define TESTING_NETWORK_MAKER_H_

#include <cstdint>
#include <memory>
#include <vector>

#include "inputmethod/keyboard/lm/neural/neural-char-pred-model.h"
#include "inputmethod/keyboard/neural/neural-model-serializer.h"
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"
#include "speech/tiv/engines/net/network_config.h"

namespace fixtures {

// Puts small networks together: a chain of layers, each of which takes the output of the last one.
class NetworkMaker {
 public:
  // Weights by output and input, all 0 at first.
  class Weights {
   public:
    Weights(int32_t n_outputs, int32_t n_inputs)
        : n_inputs_(n_inputs), values_(static_cast<size_t>(n_outputs) * n_inputs) {}
    float& operator()(int32_t output, int32_t input) { return values_[output * n_inputs_ + input]; }
    const std::vector<float>& values() const { return values_; }

   private:
    const int32_t n_inputs_;
    std::vector<float> values_;
  };

  explicit NetworkMaker(int32_t n_inputs) : n_inputs_(n_inputs), width_(n_inputs) {}

  // `activation` as in `ActivationFunctionType`; biases are 0 where there are none.
  void AddDense(int32_t activation, const Weights& weights, std::vector<float> biases);
  // Adds its own last output, weighed.
  void AddRecurrent(int32_t activation, const Weights& weights, std::vector<float> biases,
                    const Weights& recurrent);
  // Remembers the last `times.size()` inputs and puts out their weighed sum, value by value.
  void AddMemory(const std::vector<float>& times);

  // Call once.
  std::unique_ptr<tiv::NeuralNetworkConfig> Finish();

 private:
  template <typename Config>
  void AddLayer(int32_t type, int32_t n_outputs, std::unique_ptr<Config> config);

  const int32_t n_inputs_;
  int32_t width_;
  std::vector<tiv::LayerConfig> layers_;
};

// A network that finds the key whose centre is nearest to a touch, on a keyboard with the letters
// "a" to "z" and the space. With `has_memory` it takes two steps for each tap and tells them apart,
// which text that is kept as typed needs.
std::unique_ptr<keyboard::spatial_model::NeuralSpatialModelSerializer> MakeNeuralSpatialModel(
    const ::fst::SymbolTable& key_symbols, bool has_memory);

// A network that decides how long a phrase gets: by how likely it is, and by its length as much as
// `weight_of_length` says.
std::unique_ptr<keyboard::neural::BasicNeuralModelSerializer> MakePhraseLengthModel(
    float weight_of_length);

// A network that wants a question mark after words that end with "w", such as "how".
std::unique_ptr<keyboard::lm::NeuralCharPredModelSerializer> MakePunctuationModel();

}  // namespace fixtures

#endif  // TESTING_NETWORK_MAKER_H_
