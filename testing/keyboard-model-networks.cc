/*
 * Turns a KeyboardModel into an FstModel in memory, without going through files, and adds made
 * networks for touches, punctuation and phrase length. Whether the spatial network has a memory
 * depends on the model having literals, so the two must be decided together.
 */
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "testing/keyboard-model.h"
#include "testing/network-maker.h"

namespace fixtures {

using keyboard::decoder::fst::FstModel;
using keyboard::decoder::fst::FstModelParams;

std::unique_ptr<FstModel> AddNetworks(const KeyboardModel& model, const FstModelParams& params) {
  // The result takes ownership through unique pointers while the KeyboardModel keeps its own,
  // hence copies. `lexicon` and `lm` must not be null.
  const auto copy = [](const fst::StdFst& fst) {
    return std::unique_ptr<const fst::StdFst>(fst.Copy());
  };
  const auto copy_symbols = [](const fst::SymbolTable& symbols) {
    return std::unique_ptr<const fst::SymbolTable>(symbols.Copy());
  };
  auto result = std::make_unique<FstModel>();
  result->set_params(params);
  result->set_lexicon_fst(copy(*model.lexicon));
  result->set_lm_fst(copy(*model.lm));
  if (model.literals != nullptr) result->set_literals_fst(copy(*model.literals));
  result->set_key_symbols(copy_symbols(model.key_symbols));
  result->set_lm_symbols(copy_symbols(model.word_symbols));
  result->set_neural_spatial_model(
      MakeNeuralSpatialModel(model.key_symbols, /*has_memory=*/model.literals != nullptr));
  result->set_neural_char_prediction_model(MakePunctuationModel());
  result->set_neural_char_lm(MakePhraseLengthModel(/*weight_of_length=*/0.1));
  return result;
}

}  // namespace fixtures
