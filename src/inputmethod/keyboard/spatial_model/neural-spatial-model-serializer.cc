/*
 * Reads and writes the parts of a spatial model in one fixed order: the network with its symbols,
 * the key symbols, the input statistics, the options. `Read` and `Write` must keep to the same
 * order, since each part starts where the one before it ended.
 */
#include "inputmethod/keyboard/spatial_model/neural-spatial-model-serializer.h"

#include <utility>

#include "inputmethod/keyboard/neural/model-stream.h"
#include "speech/portable/fst/symbol_files.h"

namespace keyboard {
namespace spatial_model {

std::unique_ptr<NeuralSpatialModelSerializer> NeuralSpatialModelSerializer::Read(
    std::istream& stream, const std::string& source) {
  auto model = neural::BasicNeuralSymbolModelSerializer::Read(stream, source);
  if (model == nullptr) return nullptr;
  auto key_syms = speech::ReadBinarySymbols(stream, source);
  if (key_syms == nullptr) return nullptr;
  InputStatisticsProto input_statistics;
  NeuralSpatialModelOptions options;
  // The options are read only once the statistics are there; after a failure the stream stays
  // where reading stopped.
  if (!neural::ReadMessage(stream, &input_statistics) || !neural::ReadMessage(stream, &options)) {
    return nullptr;
  }
  return std::make_unique<NeuralSpatialModelSerializer>(std::move(model), std::move(key_syms),
                                                        input_statistics, options);
}

NeuralSpatialModelSerializer::NeuralSpatialModelSerializer(
    std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model,
    std::unique_ptr<::fst::SymbolTable> key_syms, const InputStatisticsProto& input_statistics,
    const NeuralSpatialModelOptions& options)
    : model_(std::move(model)),
      key_syms_(std::move(key_syms)),
      input_statistics_(input_statistics),
      options_(options) {}

// A failure stops the writing, but what went out before it remains in the stream. For the two
// messages only the state of the stream tells of a failure.
bool NeuralSpatialModelSerializer::Write(std::ostream& stream) const {
  if (!model_->Write(stream) || !key_syms_->Write(stream)) return false;
  neural::WriteMessage(input_statistics_, stream);
  neural::WriteMessage(options_, stream);
  return stream.good();
}

}  // namespace spatial_model
}  // namespace keyboard
