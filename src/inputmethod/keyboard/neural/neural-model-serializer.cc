/*
 * Loads and stores a network, alone or followed by its input and output symbol tables. Read takes
 * the pieces off the stream in the order in which Write puts them there, and gives null at the
 * first that fails.
 */
#include "inputmethod/keyboard/neural/neural-model-serializer.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/neural/model-stream.h"
#include "speech/portable/fst/symbol_files.h"

namespace keyboard {
namespace neural {

std::unique_ptr<BasicNeuralModelSerializer> BasicNeuralModelSerializer::Read(std::istream& stream) {
  auto network = ReadNetwork(stream);
  if (network == nullptr) return nullptr;
  return std::make_unique<BasicNeuralModelSerializer>(std::move(network));
}

BasicNeuralModelSerializer::BasicNeuralModelSerializer(
    std::unique_ptr<tiv::NeuralNetworkConfig> nn_config)
    : nn_config_(std::move(nn_config)) {
  // Ends the program on null, so that Write can rely on the network. Read has returned before for
  // one that it could not get.
  CHECK(nn_config_ != nullptr);
}

bool BasicNeuralModelSerializer::Write(std::ostream& stream) const {
  // The state of the stream is asked as well, to catch a failure that WriteNetwork did not report.
  return WriteNetwork(nn_config_.get(), stream) && stream.good();
}

std::unique_ptr<BasicNeuralSymbolModelSerializer> BasicNeuralSymbolModelSerializer::Read(
    std::istream& stream, const std::string& source) {
  auto network = ReadNetwork(stream);
  if (network == nullptr) return nullptr;
  // The tables have no names in the stream, only their order: input first, then output. Each read
  // starts where the last one stopped.
  auto input_syms = speech::ReadBinarySymbols(stream, source);
  if (input_syms == nullptr) {
    LOG(ERROR) << "Failed to load input symbol table from stream";
    return nullptr;
  }
  auto output_syms = speech::ReadBinarySymbols(stream, source);
  if (output_syms == nullptr) {
    LOG(ERROR) << "Failed to load output symbol table from stream";
    return nullptr;
  }
  return std::make_unique<BasicNeuralSymbolModelSerializer>(
      std::move(network), std::move(input_syms), std::move(output_syms));
}

BasicNeuralSymbolModelSerializer::BasicNeuralSymbolModelSerializer(
    std::unique_ptr<tiv::NeuralNetworkConfig> nn_config,
    std::unique_ptr<::fst::SymbolTable> input_syms, std::unique_ptr<::fst::SymbolTable> output_syms)
    : nn_config_(std::move(nn_config)),
      input_syms_(std::move(input_syms)),
      output_syms_(std::move(output_syms)) {
  CHECK(nn_config_ != nullptr);
  CHECK(input_syms_ != nullptr);
  CHECK(output_syms_ != nullptr);
}

bool BasicNeuralSymbolModelSerializer::Write(std::ostream& stream) const {
  // Stops at the first piece that fails, which can leave the stream with only part of the model.
  return WriteNetwork(nn_config_.get(), stream) && input_syms_->Write(stream) &&
         output_syms_->Write(stream) && stream.good();
}

}  // namespace neural
}  // namespace keyboard
