#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_PARTIAL_SELECTION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_PARTIAL_SELECTION_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/selection/partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/selection/syllable-hyp-iterator.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Offers what the first syllable of the input can be written as. There may be hundreds of
// candidates: it hands out the cheapest and keeps the others for requests for more.
class SyllablePartialSelectionGenerator : public PartialSelectionGeneratorInterface {
 public:
  // The table and the symbols must outlive the generator.
  SyllablePartialSelectionGenerator(const SyllablePartialSelectionParams& params,
                                    const KeyboardLayout& layout, PointOfFrameFn point_of_frame,
                                    FrameOfPointFn frame_of_point,
                                    const SyllableTable* syllable_table,
                                    const ::fst::SymbolTable* lm_symbols,
                                    UnigramCostFn unigram_cost);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;
  void Reset() override { done_ = false; }
  bool RequiresMoreSuggestionsCount() const override {
    return params_.only_on_request() && !is_nine_key_;
  }
  bool HasMorePartialSelections() const override { return !done_ || !pending_.empty(); }

 private:
  // A syllable in a reading, by the characters of the reading.
  struct Match {
    std::string_view text;
    int length;
    const SyllableSet* syllables;
  };
  using Matches = std::vector<std::vector<Match>>;  // by the character they start at

  int DefaultCount() const;
  Matches FindMatches(const std::vector<std::string_view>& characters, bool exact) const;
  std::vector<float> FindRemainingCosts(const Matches& matches) const;
  void AddSyllables(const ReadingTextHypInfo& reading, bool exact, bool is_only_reading,
                    const TouchPointRange& range);
  FstDecoderHypothesisList TakeCheapest(int count);
  bool UsesAllPoints(const SyllableHypIterator::Typed& typed) const;

  const SyllablePartialSelectionParams params_;
  const PointOfFrameFn point_of_frame_;
  const FrameOfPointFn frame_of_point_;
  const SyllableTable* const syllable_table_;
  const ::fst::SymbolTable* const lm_symbols_;
  const UnigramCostFn unigram_cost_;
  const bool is_nine_key_;

  std::vector<SyllableHypIterator> pending_;  // a heap with the cheapest in front
  int32_t num_points_ = 0;                    // of the input
  int32_t num_frames_ = 0;
  bool done_ = false;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_SYLLABLE_PARTIAL_SELECTION_H_
