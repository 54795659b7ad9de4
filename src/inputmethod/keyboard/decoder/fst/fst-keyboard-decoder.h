#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_H_

#include <fst/matcher.h>
#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <memory>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/result/partial-selection-generator-interface.h"
#include "inputmethod/keyboard/decoder/fst/result/result-transform.h"
#include "inputmethod/keyboard/decoder/fst/result/result-word-generator.h"
#include "inputmethod/keyboard/decoder/fst/unigram-updater.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/contrib/keyboard/composite_lm.h"
#include "speech/decoder2/contrib/keyboard/keyboard_decoder.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/decoder2/key_pair_labels.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Decodes touches with one keyboard model: puts its language models together, feeds the search with
// the frames that the spatial model makes of the touches, and turns the outcome into a result.
//
// Results use parts of the decoder and must not outlive it.
class FstKeyboardDecoder : public FstKeyboardDecoderInterface {
 public:
  // Null when the model cannot be decoded with. What the parts point to must outlive the decoder.
  static std::unique_ptr<FstKeyboardDecoder> Create(FstKeyboardDecoderParts parts);

  std::unique_ptr<FstDecoderResultInterface> Decode(const TouchPointRange& range,
                                                    WordContextInterface* context,
                                                    const DecodeOptions& options) override;
  speech_decoder::keyboard::FramePredictions GetCompletions(
      MultiWordPredictorInterface* predictor, WordContextInterface* context,
      const CompletionOptions& options) override;
  KeyPredictions GetNextKeys(
      const std::vector<speech_decoder::keyboard::NextKey>& next_keys) const override;
  // The next decode searches all touches anew.
  bool SetSearchParams(const speech_decoder::FstSearchParams& params, bool reset) override;
  int32_t NumFrames() const override { return spatial_model_->NumFrames(); }
  SpatialModel* spatial_model() const override { return spatial_model_; }
  void SetLiteralsStartPenalty(float penalty) override { literals_start_penalty_ = penalty; }
  float literals_start_penalty() const override { return literals_start_penalty_; }
  bool GetUnigramCost(int32_t label, float* cost) const override;
  DecoderDebugStatePerLocale GetDebugState() const override;
  FstDecoderPerfStats GetPerformanceStats() const override;
  bool UpdateUnigram(int32_t label, std::string_view text, bool add) override;

 private:
  using Lattice = ::fst::VectorFst<::fst::StdLatticeArc>;
  using LmMatcher = ::fst::Matcher<::fst::Fst<::fst::StdArc>>;

  explicit FstKeyboardDecoder(const FstKeyboardDecoderParts& parts);

  void MakeLms(const FstModel& model, const ::fst::ExpandedFst<::fst::StdArc>* extra_lm);
  speech_decoder::FstSearchParams AdjustParams(speech_decoder::FstSearchParams params) const;
  Lattice PenalizeLiterals(const Lattice& lattice) const;
  void PenalizeLiterals(speech_decoder::keyboard::WordCompletion* completion) const;
  // Whether the search can go on after its last frame: not in another context.
  bool CanContinue(WordContextInterface* context);

  const ::fst::SymbolTable* const key_symbols_;
  const ::fst::SymbolTable* const word_symbols_;
  const LiteralSymbols* const literal_symbols_;
  SpatialModel* const spatial_model_;
  const speech_decoder::keyboard::KeyPairLabels key_pair_labels_;
  std::unique_ptr<const ResultTransformInterface> result_transform_;  // null for most models
  std::unique_ptr<const CharSymbols> char_symbols_;                   // null for most models
  std::unique_ptr<ResultWordGenerator> word_generator_;
  float literals_start_penalty_;
  const bool unigram_single_char_only_;
  const bool swap_word_texts_;

  std::unique_ptr<UnigramUpdater> unigram_updater_;  // may be null
  std::unique_ptr<const ::fst::CompositeLmFst> composite_lm_;
  std::unique_ptr<LmMatcher> start_matcher_;  // in the start state of the main model
  speech_decoder::FstSearchParams search_params_;
  std::unique_ptr<speech_decoder::keyboard::KeyboardDecoder> decoder_;
  std::unique_ptr<PartialSelectionGeneratorInterface> partial_selection_generator_;  // may be null

  // What the search goes on from
  bool is_search_valid_ = false;
  bool is_graph_stale_ = false;  // unigram costs have changed
  std::vector<int32_t> context_;
  bool at_sentence_start_ = false;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_H_
