#ifndef SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETION_INTERFACE_H_
#define SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETION_INTERFACE_H_

#include <fst/expanded-fst.h>

#include <cstdint>
#include <functional>
#include <memory>
#include <vector>

#include "speech/decoder2/fst_search_result.h"

namespace fst {
class CompositeLmFst;
}  // namespace fst

namespace speech_decoder {

class RescoringComponents;

namespace keyboard {

class ComposedKeyboardDecoderGraph;
class KeyboardFstDecoderParams;

// The words of a path, the last of them completed.
struct WordCompletion {
  std::vector<Segment> path;
  float input_cost = 0;
  float graph_cost = 0;
};

// A key that may be typed next.
struct NextKey {
  int32_t label = 0;
  float input_cost = 0;
  float graph_cost = 0;
};

struct FramePredictions {
  std::vector<WordCompletion> completions;
  std::vector<NextKey> next_keys;
};

// Proposes whole words for what was typed so far.
class WordCompletionPredictorInterface {
 public:
  virtual ~WordCompletionPredictorInterface() = default;
  // False when the model lacks what completions need.
  virtual bool IsValid() const = 0;
  // `frame` is the last one searched. Fills the completions only.
  virtual FramePredictions Predict(const BestTokens& tokens, int32_t frame) = 0;
};

// All arguments must outlive the predictor; the rescoring components and the extra FST may be null.
using WordCompletionPredictorFactory =
    std::function<std::unique_ptr<WordCompletionPredictorInterface>(
        const KeyboardFstDecoderParams& params, const ComposedKeyboardDecoderGraph* graph,
        const fst::Fst<fst::StdArc>& lexicon, const fst::CompositeLmFst& lm,
        RescoringComponents* rescoring, const fst::ExpandedFst<fst::StdArc>* extra_fst)>;

}  // namespace keyboard
}  // namespace speech_decoder

#endif  // SPEECH_DECODER2_CONTRIB_KEYBOARD_WORD_COMPLETION_INTERFACE_H_
