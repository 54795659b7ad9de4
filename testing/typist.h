#ifndef TESTING_TYPIST_H_
#define TESTING_TYPIST_H_

#include <memory>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/context/word-context-interface.h"
#include "inputmethod/keyboard/decoder/fst/decoding-stack.h"
#include "inputmethod/keyboard/decoder/fst/dynamic-oov-words.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"
#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace fixtures {

// Types on QwertyLayout() with what a decoder session decodes one language with, put together as
// there, and nothing around it.
class Typist {
 public:
  // What a caller may bring.
  struct Parts {
    // Null: the network that comes with the model, else a `BikeyModel`.
    std::unique_ptr<keyboard::decoder::fst::SpatialModel> spatial_model;
    // What the user has typed before; may be null. Must outlive the typist.
    keyboard::decoder::lm::DynamicLm* user_model = nullptr;
    // Tells how long decodes take.
    keyboard::decoder::fst::LatencyAdaptingDecoder::Clock clock = CycleClockNow;
  };

  // Null, with the reason in the log, when the model cannot be decoded with. The model must outlive
  // the typist. Without parameters, searches as a decoder session does, but no decode depends on
  // the one before it.
  static std::unique_ptr<Typist> Create(const keyboard::decoder::fst::FstModel& model) {
    return Create(model, Parts());
  }
  static std::unique_ptr<Typist> Create(const keyboard::decoder::fst::FstModel& model, Parts parts);
  static std::unique_ptr<Typist> Create(const keyboard::decoder::fst::FstModel& model,
                                        const speech_decoder::FstSearchParams& params) {
    return Create(model, params, Parts());
  }
  static std::unique_ptr<Typist> Create(const keyboard::decoder::fst::FstModel& model,
                                        const speech_decoder::FstSearchParams& params, Parts parts);

  // The text before the cursor; "<S>" stands for the start of a sentence.
  void SetContext(std::string_view text) { context().SetText(text); }

  // Up to 20 results, the best one first. Touches that go on where the last ones ended are decoded
  // from there on. For taps there can be completions, at the cost that the model puts on them.
  keyboard::decoder::fst::FstDecoderHypothesisList Type(const keyboard::decoder::TouchData& touches,
                                                        bool with_completions = false);

  // What may follow the context, with its cost.
  keyboard::decoder::WordPredictions Predict(int32_t count) {
    return stack_->next_word_predictor->Predict(&context(), count);
  }

  // The user has typed this text so often, with "<S>" for the start of a sentence. Needs a model of
  // the user's.
  void Learn(std::string_view text, int times = 1);

  // A word of the user's own, for models with room for them.
  bool AddWord(std::string_view word);
  bool RemoveWord(std::string_view word);

  keyboard::decoder::fst::FstKeyboardDecoderInterface& decoder() { return *stack_->decoder; }
  keyboard::decoder::fst::WordContextInterface& context() { return *words_->context(); }

 private:
  Typist(const keyboard::decoder::fst::FstModel& model,
         const speech_decoder::FstSearchParams& params,
         keyboard::decoder::lm::DynamicLm* user_model);
  bool Init(Parts parts);
  bool SearchAnew() { return decoder().SetSearchParams(params_, /*reset=*/true); }

  const keyboard::decoder::fst::FstModel& model_;
  const speech_decoder::FstSearchParams params_;
  const keyboard::decoder::KeyboardLayout layout_;
  keyboard::decoder::lm::DynamicLm* const user_model_;
  std::unique_ptr<keyboard::decoder::ModelWords> words_;
  std::unique_ptr<keyboard::decoder::DynamicOovWords> user_words_;
  std::unique_ptr<keyboard::decoder::fst::SpatialModel> spatial_model_;
  std::unique_ptr<keyboard::decoder::DecodingStack> stack_;
};

}  // namespace fixtures

#endif  // TESTING_TYPIST_H_
