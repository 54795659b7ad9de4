#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_PARTIAL_SELECTION_GENERATOR_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_PARTIAL_SELECTION_GENERATOR_INTERFACE_H_

#include <cstdint>
#include <functional>
#include <optional>
#include <set>
#include <string>
#include <utility>

#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"

namespace keyboard {
namespace decoder {

class TouchPointRange;

namespace fst {

// A reading of the input, from a frame on. Equal texts are one reading: the first is kept.
struct ReadingTextHypInfo {
  std::string text;
  int32_t frame = 0;
  float spatial_cost = 0;
  float lm_cost = 0;
};
struct ReadingTextHypInfoComparator {
  bool operator()(const ReadingTextHypInfo& a, const ReadingTextHypInfo& b) const {
    return a.text < b.text;
  }
};
using ReadingTextHypInfos = std::set<ReadingTextHypInfo, ReadingTextHypInfoComparator>;

// The reading text of the input and the frame it starts at.
using Reading = std::pair<std::string, int>;

// Touch points covered by the frames up to one, and frames up to a touch point; -1 when unknown.
using PointOfFrameFn = std::function<int(int)>;
using FrameOfPointFn = std::function<int(int)>;
// False for a word without a cost of its own.
using UnigramCostFn = std::function<bool(int, float*)>;

// What partial selections are made from.
struct PartialSelectionRequest {
  Reading reading;
  const TouchPointRange* range = nullptr;  // may be null
  const FstDecoderHypothesisList* hypotheses = nullptr;
  // How many more the user asks for; nothing right after a decode.
  std::optional<int32_t> num_more;
  // The readings found so far, shared by the generators of one request; may be null.
  ReadingTextHypInfos* reading_infos = nullptr;
};

// Proposes candidates that cover only the beginning of the input, after a decode and again when the
// user asks for more suggestions.
class PartialSelectionGeneratorInterface {
 public:
  virtual ~PartialSelectionGeneratorInterface() = default;

  virtual FstDecoderHypothesisList ComputePartialSelections(
      const PartialSelectionRequest& request) = 0;

  // The next request is the first one after a decode.
  virtual void Reset() = 0;
  // It only answers users who ask for more.
  virtual bool RequiresMoreSuggestionsCount() const { return false; }
  virtual bool HasMorePartialSelections() const = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_PARTIAL_SELECTION_GENERATOR_INTERFACE_H_
