#ifndef TESTING_TYPIST_H_
#define TESTING_TYPIST_H_

#include <memory>
#include <string_view>

#include "inputmethod/keyboard/decoder/fst/context/word-context.h"
#include "inputmethod/keyboard/decoder/fst/latency-adapting-decoder.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/prediction/next-word-predictor-interface.h"
#include "inputmethod/keyboard/decoder/fst/rescoring/dynamic-lm-rescoring-model.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/fst_search_params.pb.h"
#include "speech/portable/fst/augmented_symbol_table.h"

namespace fixtures {

// Types on QwertyLayout() with one keyboard model: the decoder and all that it needs.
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
  void SetContext(std::string_view text) { context_->SetText(text); }

  // Up to 20 results, the best one first. Touches that go on where the last ones ended are decoded
  // from there on. For taps there can be completions, at the cost that the model puts on them.
  keyboard::decoder::fst::FstDecoderHypothesisList Type(const keyboard::decoder::TouchData& touches,
                                                        bool with_completions = false);

  // What may follow the context, with its cost.
  keyboard::decoder::WordPredictions Predict(int32_t count) {
    return next_words_->Predict(context_.get(), count);
  }

  // The user has typed this text so often, with "<S>" for the start of a sentence. Needs a model of
  // the user's.
  void Learn(std::string_view text, int times = 1);

  // A word of the user's own, for models with room for them.
  bool AddWord(std::string_view word);
  bool RemoveWord(std::string_view word);

  keyboard::decoder::fst::FstKeyboardDecoderInterface& decoder() { return *decoder_; }
  keyboard::decoder::fst::WordContextInterface& context() { return *context_; }

 private:
  Typist() = default;
  // Gives a word a label and makes it typable, from the next start of the search on. False in
  // models without room for it.
  bool AddSymbol(std::string_view word);
  std::unique_ptr<keyboard::decoder::DynamicLmRescoringModel> MakeRescoring() const;

  const keyboard::decoder::fst::FstModel* model_;
  speech_decoder::FstSearchParams params_;
  keyboard::decoder::lm::DynamicLm* user_model_;
  std::unique_ptr<speech::AugmentedSymbolTable> word_symbols_;
  std::unique_ptr<keyboard::decoder::CharToWordFst> user_words_;  // null without room for them
  std::unique_ptr<keyboard::decoder::fst::WordContextInterface> context_;
  std::unique_ptr<keyboard::decoder::fst::SpatialModel> spatial_model_;
  // The predictor has rescoring of its own, so that it does not disturb the search.
  std::unique_ptr<keyboard::decoder::DynamicLmRescoringModel> rescoring_;
  std::unique_ptr<keyboard::decoder::NextWordPredictorInterface> next_words_;
  std::unique_ptr<keyboard::decoder::fst::FstKeyboardDecoderInterface> decoder_;
};

}  // namespace fixtures

#endif  // TESTING_TYPIST_H_
