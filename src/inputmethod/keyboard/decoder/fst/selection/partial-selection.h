#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/proto/partial-selection.pb.h"
#include "inputmethod/keyboard/decoder/fst/result/partial-selection-generator-interface.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"

namespace keyboard {
namespace decoder {

class SyllableTable;

namespace fst {

// What the generators share

bool IsNineKeyLayout(const KeyboardLayout& layout);

// The first piece of what was typed for the hypothesis, behind the prefix words when the reading of
// the list is fixed. Empty when there is none.
std::string FirstReading(const FstDecoderHypothesis& hypothesis,
                         const FstDecoderHypothesisList& hypotheses);

// The touch point of the range at which the hypothesis starts; -1 when that is unknown.
int StartPoint(const TouchPointRange& range, const FstDecoderHypothesis& hypothesis,
               const PointOfFrameFn& point_of_frame);

void AddReadingInfo(const FstDecoderHypothesis& candidate, bool is_free,
                    ReadingTextHypInfos* reading_infos);

// Leaves out a candidate that uses up an unknown number of touch points, or none.
void AddCandidate(FstDecoderHypothesis candidate, int consumed_points,
                  FstDecoderHypothesisList* candidates);

// Has nothing more to say once it was asked after a decode.
class SinglePassGenerator : public PartialSelectionGeneratorInterface {
 public:
  void Reset() override { done_ = false; }
  bool HasMorePartialSelections() const override { return !done_; }

 protected:
  bool done_ = false;
};

// Asks other generators in turn; later ones see the readings that the earlier ones found. Gestures
// have no partial selections.
class CompositePartialSelectionGenerator : public PartialSelectionGeneratorInterface {
 public:
  using Generators = std::vector<std::unique_ptr<PartialSelectionGeneratorInterface>>;

  explicit CompositePartialSelectionGenerator(Generators generators);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;
  void Reset() override;
  bool HasMorePartialSelections() const override { return false; }

 private:
  const Generators generators_;
};

// Offers the first words of phrases.
class WordPartialSelectionGenerator : public SinglePassGenerator {
 public:
  explicit WordPartialSelectionGenerator(PointOfFrameFn point_of_frame);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;

 private:
  const PointOfFrameFn point_of_frame_;
};

// Offers the first pieces of the first word, in models whose words are made of pieces.
class PrefixPartialSelectionGenerator : public SinglePassGenerator {
 public:
  PrefixPartialSelectionGenerator(const PrefixPartialSelectionParams& params,
                                  PointOfFrameFn point_of_frame);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;

 private:
  void AddPrefixes(const FstDecoderHypothesis& hypothesis,
                   FstDecoderHypothesisList* candidates) const;

  const PrefixPartialSelectionParams params_;
  const PointOfFrameFn point_of_frame_;
};

// Offers the first syllable that was typed, as the hypotheses read it.
class ReadingTextHypothesesBasedPartialSelectionGenerator : public SinglePassGenerator {
 public:
  ReadingTextHypothesesBasedPartialSelectionGenerator(
      const ReadingTextPartialSelectionParams& params, const KeyboardLayout& layout,
      const SyllableTable* syllable_table, PointOfFrameFn point_of_frame,
      FrameOfPointFn frame_of_point);

  FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) override;
  bool RequiresMoreSuggestionsCount() const override { return only_on_request_; }

 private:
  const SyllableTable* const syllable_table_;
  const PointOfFrameFn point_of_frame_;
  const FrameOfPointFn frame_of_point_;
  const bool only_on_request_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_SELECTION_PARTIAL_SELECTION_H_
