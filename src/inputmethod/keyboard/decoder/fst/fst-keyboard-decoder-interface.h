#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_INTERFACE_H_

#include <fst/expanded-fst.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"
#include "inputmethod/keyboard/decoder/fst/prediction/multi-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result-interface.h"
#include "speech/decoder2/contrib/keyboard/rescoring_model.h"
#include "speech/decoder2/contrib/keyboard/word_completion_interface.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {

class DecoderDebugStatePerLocale;
class FstDecoderPerfStats;
class KeyboardLayout;
class TouchPointRange;

namespace fst {

class FstModel;
class SpatialModel;

// What a decode is told beside the touches and their context.
struct DecodeOptions {
  bool incremental = true;  // go on after the last decode where that is possible
  bool is_active = true;    // this is what the user types, not something else
  bool want_result = true;  // without one, the touches only count for completions
};

// What a decoder is built on.
struct FstKeyboardDecoderParts {
  const FstModel* model = nullptr;
  speech_decoder::FstSearchParams search_params;
  const ::fst::SymbolTable* word_symbols = nullptr;
  const ::fst::ExpandedFst<::fst::StdArc>* extra_lm = nullptr;  // the user's words; may be null
  const KeyboardLayout* layout = nullptr;
  SpatialModel* spatial_model = nullptr;
  std::unique_ptr<speech_decoder::keyboard::RescoringModel> rescoring_model;  // may be null
  speech_decoder::keyboard::WordCompletionPredictorFactory completion_factory;
  bool with_partial_selections = true;  // where the model offers them
};

// Decodes touches with one keyboard model. Its owner calls it from one thread at a time.
class FstKeyboardDecoderInterface {
 public:
  virtual ~FstKeyboardDecoderInterface() = default;

  // Searches the touches. Null when no result is wanted.
  virtual std::unique_ptr<FstDecoderResultInterface> Decode(const TouchPointRange& range,
                                                            WordContextInterface* context,
                                                            const DecodeOptions& options) = 0;

  // What the touches searched last may become, extended by the predictor when both it and the
  // context are given.
  virtual speech_decoder::keyboard::FramePredictions GetCompletions(
      MultiWordPredictorInterface* predictor, WordContextInterface* context,
      const CompletionOptions& options) = 0;
  // The texts of the next keys that came with the completions, the likeliest first.
  virtual KeyPredictions GetNextKeys(
      const std::vector<speech_decoder::keyboard::NextKey>& next_keys) const = 0;

  // False when the decoder cannot search with them. `reset` also makes new user words known.
  virtual bool SetSearchParams(const speech_decoder::FstSearchParams& params, bool reset) = 0;

  virtual int32_t NumFrames() const = 0;
  virtual SpatialModel* spatial_model() const = 0;

  // What a word kept as typed costs over the words of the model.
  virtual void SetLiteralsStartPenalty(float penalty) = 0;
  virtual float literals_start_penalty() const = 0;

  // False, and the cost stays, when the word cannot start a sentence.
  virtual bool GetUnigramCost(int32_t label, float* cost) const = 0;

  virtual DecoderDebugStatePerLocale GetDebugState() const = 0;
  virtual FstDecoderPerfStats GetPerformanceStats() const = 0;

  // Makes a word likelier (`add`), or as likely as before.
  virtual bool UpdateUnigram(int32_t label, std::string_view text, bool add) = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_FST_KEYBOARD_DECODER_INTERFACE_H_
