/*
 * Keeps the parts of a spatial model together as constant data and hands them out by reference.
 * The network and its two symbol tables sit in a nested serializer, to which three of the
 * accessors pass on.
 */
#ifndef INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_SERIALIZER_H_
#define INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_SERIALIZER_H_

#include <fst/symbol-table.h>

#include <istream>
#include <memory>
#include <ostream>
#include <string>

#include "inputmethod/keyboard/neural/neural-model-serializer.h"
#include "inputmethod/keyboard/spatial_model/input_statistics.pb.h"
#include "inputmethod/keyboard/spatial_model/neural_spatial_model.pb.h"

namespace keyboard {
namespace spatial_model {

// What a `NeuralSpatialModel` needs: a network from touches to characters, the keys of the lexicon,
// and how to prepare the one's input and read its output.
class NeuralSpatialModelSerializer {
 public:
  // Checks that each part can be read, not that the parts fit together;
  // `NeuralSpatialModel::Create` does that.
  static std::unique_ptr<NeuralSpatialModelSerializer> Read(std::istream& stream,
                                                            const std::string& source);

  // Takes ownership of both pointers. Neither may be null, as the accessors and `Write`
  // dereference them.
  NeuralSpatialModelSerializer(std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model,
                               std::unique_ptr<::fst::SymbolTable> key_syms,
                               const InputStatisticsProto& input_statistics,
                               const NeuralSpatialModelOptions& options);

  bool Write(std::ostream& stream) const;

  // References from here on are valid as long as this object, and a `NeuralSpatialModel` holds one
  // to the whole of it.
  const tiv::NeuralNetworkConfig& nn_config() const { return model_->nn_config(); }
  const ::fst::SymbolTable& input_syms() const { return model_->input_syms(); }
  const ::fst::SymbolTable& output_syms() const { return model_->output_syms(); }
  // Labels of this table are keys of the lexicon, a numbering apart from that of the network's
  // outputs.
  const ::fst::SymbolTable& key_syms() const { return *key_syms_; }
  const InputStatisticsProto& input_statistics() const { return input_statistics_; }
  const NeuralSpatialModelOptions& options() const { return options_; }

 private:
  const std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model_;
  const std::unique_ptr<::fst::SymbolTable> key_syms_;
  const InputStatisticsProto input_statistics_;
  const NeuralSpatialModelOptions options_;
};

}  // namespace spatial_model
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_SPATIAL_MODEL_NEURAL_SPATIAL_MODEL_SERIALIZER_H_
