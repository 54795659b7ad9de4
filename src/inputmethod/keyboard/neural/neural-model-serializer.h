#ifndef INPUTMETHOD_KEYBOARD_NEURAL_NEURAL_MODEL_SERIALIZER_H_
#define INPUTMETHOD_KEYBOARD_NEURAL_NEURAL_MODEL_SERIALIZER_H_

#include <fst/symbol-table.h>

#include <istream>
#include <memory>
#include <ostream>
#include <string>

#include "speech/tiv/engines/net/network_config.h"

namespace keyboard {
namespace neural {

// A serializer holds what a neural model needs, as a keyboard model brings it, and writes it back.
// It never changes, and outlives the models that are built on it.
//
// `Read` takes a serializer from the current position of a stream; null after an ERROR line when it
// is not there whole. `source` names the stream in such lines.

// A network alone.
class BasicNeuralModelSerializer {
 public:
  static std::unique_ptr<BasicNeuralModelSerializer> Read(std::istream& stream);

  explicit BasicNeuralModelSerializer(std::unique_ptr<tiv::NeuralNetworkConfig> nn_config);

  bool Write(std::ostream& stream) const;

  const tiv::NeuralNetworkConfig& nn_config() const { return *nn_config_; }

 private:
  const std::unique_ptr<tiv::NeuralNetworkConfig> nn_config_;
};

// A network whose inputs and outputs have names.
class BasicNeuralSymbolModelSerializer {
 public:
  static std::unique_ptr<BasicNeuralSymbolModelSerializer> Read(std::istream& stream,
                                                                const std::string& source);

  BasicNeuralSymbolModelSerializer(std::unique_ptr<tiv::NeuralNetworkConfig> nn_config,
                                   std::unique_ptr<::fst::SymbolTable> input_syms,
                                   std::unique_ptr<::fst::SymbolTable> output_syms);

  bool Write(std::ostream& stream) const;

  const tiv::NeuralNetworkConfig& nn_config() const { return *nn_config_; }
  const ::fst::SymbolTable& input_syms() const { return *input_syms_; }
  const ::fst::SymbolTable& output_syms() const { return *output_syms_; }

 private:
  const std::unique_ptr<tiv::NeuralNetworkConfig> nn_config_;
  const std::unique_ptr<::fst::SymbolTable> input_syms_;
  const std::unique_ptr<::fst::SymbolTable> output_syms_;
};

}  // namespace neural
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_NEURAL_NEURAL_MODEL_SERIALIZER_H_
