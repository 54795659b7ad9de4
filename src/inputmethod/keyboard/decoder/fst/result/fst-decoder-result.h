#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_H_

#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <memory>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result-interface.h"
#include "inputmethod/keyboard/decoder/fst/result/result-transform.h"
#include "inputmethod/keyboard/decoder/fst/result/result-word-generator.h"
#include "speech/portable/fst/lattice_arc.h"

namespace keyboard {
namespace decoder {
namespace fst {

// What a decode found: a lattice, from which the best paths are turned into words on request, and
// the completions of the same input.
class FstDecoderResult : public FstDecoderResultInterface {
 public:
  using Lattice = ::fst::VectorFst<::fst::StdLatticeArc>;

  // Copies the symbols; the rest belongs to the decoder and must outlive the result. The transform
  // and the partial selections may be null. `swap_word_texts` exchanges what a word says and what
  // was typed for it.
  FstDecoderResult(const ::fst::SymbolTable& word_symbols, ResultWordGenerator* word_generator,
                   const ResultTransformInterface* result_transform,
                   PartialSelectionGeneratorInterface* partial_selection_generator,
                   bool swap_word_texts);

  void SetLattice(const Lattice& lattice);

  void SetDecoderIndex(int32_t index) override { decoder_index_ = index; }
  void GetResults(const ResultOptions& options, const TouchPointRange& range,
                  FstDecoderHypothesisList* result_set) override;
  void GetPartialSelections(int32_t count, const Reading& reading, const TouchPointRange& range,
                            const FstDecoderHypothesisList& input_set,
                            FstDecoderHypothesisList* result_set) override;
  const std::vector<::fst::StdLatticeArc>* best_path() const override { return &best_path_; }
  std::vector<int32_t> BestPathLabels() const override;
  void AddCompletions(const std::vector<speech_decoder::keyboard::WordCompletion>& completions,
                      float spatial_offset) override;
  void set_next_keys(const KeyPredictions& next_keys) override { next_keys_ = next_keys; }
  const KeyPredictions& next_keys() const override { return next_keys_; }

 private:
  using Path = std::vector<::fst::StdLatticeArc>;

  void AddPaths(const ResultOptions& options, FstDecoderHypothesisList* result_set);
  void AddCompletionHypotheses(const ResultOptions& options,
                               FstDecoderHypothesisList* result_set) const;
  Path TransformPath(const Path& path) const;

  const std::unique_ptr<const ::fst::SymbolTable> word_symbols_;
  ResultWordGenerator* const word_generator_;
  const ResultTransformInterface* const result_transform_;
  PartialSelectionGeneratorInterface* const partial_selection_generator_;
  const bool swap_word_texts_;
  int32_t decoder_index_ = 0;
  Lattice lattice_;
  std::vector<FstDecoderHypothesis> completions_;
  Path best_path_;
  KeyPredictions next_keys_;
};

// The words that may come next, where nothing was typed yet.
class NextWordPredictionResult : public FstDecoderResultInterface {
 public:
  void SetPredictions(const WordPredictions& predictions);

  void SetDecoderIndex(int32_t index) override { decoder_index_ = index; }
  // Adds all predictions, whatever the options.
  void GetResults(const ResultOptions& options, const TouchPointRange& range,
                  FstDecoderHypothesisList* result_set) override;
  void GetPartialSelections(int32_t, const Reading&, const TouchPointRange&,
                            const FstDecoderHypothesisList&, FstDecoderHypothesisList*) override {}
  const std::vector<::fst::StdLatticeArc>* best_path() const override { return nullptr; }
  std::vector<int32_t> BestPathLabels() const override { return {}; }
  void AddCompletions(const std::vector<speech_decoder::keyboard::WordCompletion>&,
                      float) override {}
  void set_next_keys(const KeyPredictions& next_keys) override { next_keys_ = next_keys; }
  const KeyPredictions& next_keys() const override { return next_keys_; }

 private:
  std::vector<FstDecoderHypothesis> predictions_;
  KeyPredictions next_keys_;
  int32_t decoder_index_ = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_H_
