#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_INTERFACE_H_

#include <cstdint>
#include <string>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/fst/result/partial-selection-generator-interface.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"
#include "speech/portable/fst/lattice_arc.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Texts of keys with their costs.
using KeyPredictions = std::vector<std::pair<std::string, float>>;

// What is read from a result.
struct ResultOptions {
  int32_t max_results = 20;  // from the paths that the search found
  int32_t max_paths = 100;   // looked through for them
  float lm_offset = 0;       // taken off every language-model score
  bool with_partial_selections = false;
  bool best_completion_only = false;  // and that only when nothing else was found
  Reading reading;                    // for partial selections
};

// What one decode or prediction hands back: it yields hypotheses on request.
class FstDecoderResultInterface {
 public:
  virtual ~FstDecoderResultInterface() = default;

  // Written into every hypothesis that follows.
  virtual void SetDecoderIndex(int32_t index) = 0;

  // Adds words, phrases and completions to the set.
  virtual void GetResults(const ResultOptions& options, const TouchPointRange& range,
                          FstDecoderHypothesisList* result_set) = 0;
  // Answers a request for more suggestions.
  virtual void GetPartialSelections(int32_t count, const Reading& reading,
                                    const TouchPointRange& range,
                                    const FstDecoderHypothesisList& input_set,
                                    FstDecoderHypothesisList* result_set) = 0;

  // The best path of the last GetResults; null or empty when there is none.
  virtual const std::vector<::fst::StdLatticeArc>* best_path() const = 0;
  virtual std::vector<int32_t> BestPathLabels() const = 0;

  virtual void AddCompletions(
      const std::vector<speech_decoder::keyboard::WordCompletion>& completions,
      float spatial_offset) = 0;

  virtual void set_next_keys(const KeyPredictions& next_keys) = 0;
  virtual const KeyPredictions& next_keys() const = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_FST_DECODER_RESULT_INTERFACE_H_
