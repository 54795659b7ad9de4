#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_H_

#include <fst/accumulator.h>
#include <fst/fst.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <string>
#include <utility>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/precomputed-predictions.pb.h"

namespace keyboard {

namespace lm {
class NeuralCharPredModelSerializer;
}  // namespace lm
namespace neural {
class BasicNeuralModelSerializer;
}  // namespace neural
namespace spatial_model {
class NeuralSpatialModelSerializer;
}  // namespace spatial_model

namespace lm {
namespace emoji {
class PrefixSearchTable;
}  // namespace emoji
}  // namespace lm

namespace decoder {

class SyllableTable;
class WeightDiscounter;
class WordFilter;

namespace fst {

class BiseSymbols;
class LiteralSymbols;

// One loaded keyboard language model: the lexicon, the language model and their companions.
//
// Built from a directory with a file for each component, or from a single file. Afterwards it is
// only read, from any thread; the setters are for whoever builds one. A component that the model
// lacks is null.
class FstModel {
 public:
  using StdFst = ::fst::Fst<::fst::StdArc>;
  using Accumulator = ::fst::FastLogAccumulatorData;
  using PhraseSet = absl::flat_hash_set<std::vector<int32_t>>;
  using PrefixSearchTable = ::keyboard::lm::emoji::PrefixSearchTable;

  FstModel();
  ~FstModel();
  FstModel(const FstModel&) = delete;
  FstModel& operator=(const FstModel&) = delete;

  // Null after an ERROR line when anything that is there does not load, or the parts don't fit each
  // other.
  static std::unique_ptr<FstModel> LoadFromDirectory(const std::string& directory);
  // `cache_dir` is where the accumulator of this model is kept between loads.
  static std::unique_ptr<FstModel> LoadFromFile(const std::string& path,
                                                const std::string& cache_dir);

  // Loads what is at the path, a directory or a file. A packed file (".dict") is unpacked in place.
  // Null, after an ERROR line, also for a model that nobody can decode with.
  static std::unique_ptr<FstModel> Load(const std::string& path, const std::string& cache_dir);

  // Writes the form that LoadFromFile reads.
  bool Write(const std::string& path) const;

  // Whether a decoder and its companions can be built on the model; logs an ERROR line if not. To
  // be asked again after a change of the parameters. Says nothing about a model without language
  // model or word symbols: nobody can use that.
  bool IsFit() const;

  const StdFst* lexicon_fst() const { return lexicon_fst_.get(); }
  const StdFst* lm_fst() const { return lm_fst_.get(); }
  const StdFst* supplemental_lm_fst() const { return supplemental_lm_fst_.get(); }
  const StdFst* literals_fst() const { return literals_fst_.get(); }
  const StdFst* result_transform_fst() const { return result_transform_fst_.get(); }
  const ::fst::SymbolTable* key_symbols() const { return key_symbols_.get(); }
  const ::fst::SymbolTable* lm_symbols() const { return lm_symbols_.get(); }
  const PhraseSet& phrases() const { return phrases_; }
  const WordFilter* word_filter() const { return word_filter_.get(); }
  std::shared_ptr<Accumulator> lm_accumulator() const { return lm_accumulator_; }
  const WeightDiscounter* weight_discounter() const { return weight_discounter_.get(); }
  const SyllableTable* syllable_table() const { return syllable_table_.get(); }
  const BiseSymbols* bise_symbols() const { return bise_symbols_.get(); }
  const LiteralSymbols* literal_symbols() const { return literal_symbols_.get(); }
  const FstModelParams& params() const { return params_; }
  const PrecomputedPredictionsData& precomputed_predictions() const {
    return precomputed_predictions_;
  }
  const PrefixSearchTable* emoji_prefix_search_table() const {
    return emoji_prefix_search_table_.get();
  }
  // What neural models are made of; only models in a single file bring them.
  const spatial_model::NeuralSpatialModelSerializer* neural_spatial_model() const {
    return neural_spatial_model_.get();
  }
  const ::keyboard::lm::NeuralCharPredModelSerializer* neural_char_prediction_model() const {
    return neural_char_prediction_model_.get();
  }
  const neural::BasicNeuralModelSerializer* neural_char_lm() const { return neural_char_lm_.get(); }

  void set_lexicon_fst(std::unique_ptr<const StdFst> fst) { lexicon_fst_ = std::move(fst); }
  void set_lm_fst(std::unique_ptr<const StdFst> fst) { lm_fst_ = std::move(fst); }
  void set_supplemental_lm_fst(std::unique_ptr<const StdFst> fst) {
    supplemental_lm_fst_ = std::move(fst);
  }
  void set_literals_fst(std::unique_ptr<const StdFst> fst) { literals_fst_ = std::move(fst); }
  void set_result_transform_fst(std::unique_ptr<const StdFst> fst) {
    result_transform_fst_ = std::move(fst);
  }
  void set_key_symbols(std::unique_ptr<const ::fst::SymbolTable> symbols) {
    key_symbols_ = std::move(symbols);
  }
  void set_lm_symbols(std::unique_ptr<const ::fst::SymbolTable> symbols) {
    lm_symbols_ = std::move(symbols);
  }
  void set_lm_accumulator(std::shared_ptr<Accumulator> accumulator) {
    lm_accumulator_ = std::move(accumulator);
  }
  void set_word_filter(std::unique_ptr<const WordFilter> filter);
  void set_weight_discounter(std::unique_ptr<const WeightDiscounter> discounter);
  void set_syllable_table(std::unique_ptr<const SyllableTable> table);
  void set_bise_symbols(std::unique_ptr<const BiseSymbols> symbols);
  void set_emoji_prefix_search_table(std::unique_ptr<const PrefixSearchTable> table);
  void set_precomputed_predictions(const PrecomputedPredictionsData& predictions) {
    precomputed_predictions_ = predictions;
  }
  void set_neural_spatial_model(
      std::unique_ptr<const spatial_model::NeuralSpatialModelSerializer> model);
  void set_neural_char_prediction_model(
      std::unique_ptr<const ::keyboard::lm::NeuralCharPredModelSerializer> model);
  void set_neural_char_lm(std::unique_ptr<const neural::BasicNeuralModelSerializer> model);
  void set_params(const FstModelParams& params);

 private:
  bool ReadFiles(const std::string& prefix);
  bool ReadSections(uint64_t flags, std::istream& stream, const std::string& path);
  template <typename Model, typename Visitor>
  static bool VisitSections(Model* model, const Visitor& visit);
  // What the model derives from its parameters and symbols.
  void ParamsLoaded();
  void FillPhrases();
  void SymbolsLoaded();

  std::unique_ptr<const StdFst> lexicon_fst_;
  std::unique_ptr<const StdFst> lm_fst_;
  std::unique_ptr<const StdFst> supplemental_lm_fst_;
  std::unique_ptr<const StdFst> literals_fst_;
  std::unique_ptr<const StdFst> result_transform_fst_;
  std::unique_ptr<const ::fst::SymbolTable> key_symbols_;
  std::unique_ptr<const ::fst::SymbolTable> lm_symbols_;
  PhraseSet phrases_;
  std::unique_ptr<const WordFilter> word_filter_;
  std::shared_ptr<Accumulator> lm_accumulator_;
  FstModelParams params_;
  PrecomputedPredictionsData precomputed_predictions_;
  std::unique_ptr<const PrefixSearchTable> emoji_prefix_search_table_;
  std::unique_ptr<const WeightDiscounter> weight_discounter_;
  std::unique_ptr<const SyllableTable> syllable_table_;
  std::unique_ptr<const BiseSymbols> bise_symbols_;
  std::unique_ptr<const LiteralSymbols> literal_symbols_;
  std::unique_ptr<const spatial_model::NeuralSpatialModelSerializer> neural_spatial_model_;
  std::unique_ptr<const ::keyboard::lm::NeuralCharPredModelSerializer>
      neural_char_prediction_model_;
  std::unique_ptr<const neural::BasicNeuralModelSerializer> neural_char_lm_;
};

// The parameters of a single model file, without loading the model.
bool ReadModelParams(const std::string& path, FstModelParams* params);

// The content version of the model at the path, a single file or a directory; -1 when unreadable.
int64_t GetLmContentVersion(const std::string& path);

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_MODEL_FST_MODEL_H_
