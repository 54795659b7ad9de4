#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_READING_TEXT_PARTIAL_SELECTION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_READING_TEXT_PARTIAL_SELECTION_H_

#include <optional>
#include <string>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/fst/selection/partial-selection.h"
#include "inputmethod/keyboard/decoder/fst/selection/syllable-key-scorer.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Offers the syllables that the touches can mean, from the first one that is not committed,
// whatever the hypotheses say. Adds their readings, and longer ones that begin with what was typed.
class ReadingTextSyllableBasedPartialSelectionGenerator : public SinglePassGenerator {
 public:
  ReadingTextSyllableBasedPartialSelectionGenerator(const ReadingTextPartialSelectionParams& params,
                                                    const KeyboardLayout& layout,
                                                    const SyllableTable* syllable_table,
                                                    PointOfFrameFn point_of_frame,
                                                    FrameOfPointFn frame_of_point);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;
  bool RequiresMoreSuggestionsCount() const override { return only_on_request_; }

 private:
  // Where the syllable starts, and how long it should be.
  struct Target {
    int start_point;
    int length;
  };

  std::optional<Target> FindTarget(const TouchPointRange& range,
                                   const FstDecoderHypothesisList& hypotheses,
                                   absl::Span<const int32_t> typed_codes) const;
  void AddLongerReadings(const std::string& typed, int start_frame,
                         const FstDecoderHypothesis& best_beginning,
                         ReadingTextHypInfos* reading_infos) const;

  const ReadingTextPartialSelectionParams params_;
  const SyllableTable* const syllable_table_;
  const PointOfFrameFn point_of_frame_;
  const FrameOfPointFn frame_of_point_;
  const bool only_on_request_;
  const SyllableKeyScorer key_scorer_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_READING_TEXT_PARTIAL_SELECTION_H_
