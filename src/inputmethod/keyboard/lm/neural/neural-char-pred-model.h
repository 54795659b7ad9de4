#ifndef INPUTMETHOD_KEYBOARD_LM_NEURAL_NEURAL_CHAR_PRED_MODEL_H_
#define INPUTMETHOD_KEYBOARD_LM_NEURAL_NEURAL_CHAR_PRED_MODEL_H_

#include <cstdint>
#include <deque>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "inputmethod/keyboard/neural/neural-model-serializer.h"
#include "speech/tiv/inference_engine.h"

namespace keyboard {
namespace lm {

// A character that may be proposed after a text, such as a question mark: when it costs less than
// one of two limits.
struct CharThreshold {
  int32_t codepoint;
  float in_sentence;  // for texts of several words
  float after_word;
};

// What a `NeuralCharPredictionModel` needs: a network from characters to the next one.
class NeuralCharPredModelSerializer {
 public:
  static std::unique_ptr<NeuralCharPredModelSerializer> Read(std::istream& stream,
                                                             const std::string& source);

  NeuralCharPredModelSerializer(std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model,
                                std::vector<CharThreshold> char_thresholds);

  bool Write(std::ostream& stream) const;

  const tiv::NeuralNetworkConfig& nn_config() const { return model_->nn_config(); }
  const ::fst::SymbolTable& input_syms() const { return model_->input_syms(); }
  const ::fst::SymbolTable& output_syms() const { return model_->output_syms(); }
  // No character twice.
  const std::vector<CharThreshold>& char_thresholds() const { return char_thresholds_; }

 private:
  const std::unique_ptr<neural::BasicNeuralSymbolModelSerializer> model_;
  const std::vector<CharThreshold> char_thresholds_;
};

// Proposes a punctuation mark after the text before the cursor, or after a word that is itself
// proposed there.
//
// The network reads a text letter by letter. What it remembers after the last texts is kept, so
// that it reads only what is new. One caller at a time.
class NeuralCharPredictionModel {
 public:
  // Texts with their costs, cheapest first.
  using Predictions = std::vector<std::pair<std::string, float>>;

  // Null after an ERROR line for a model that can't be run. `serializer` must outlive the model.
  static std::unique_ptr<NeuralCharPredictionModel> Create(
      const NeuralCharPredModelSerializer* serializer, float cost_offset);

  // Whether the text ends with a character that may be proposed.
  bool HasThresholdForLastChar(std::string_view text) const;

  // The cheapest marks after the text, unless `mode` is above 1, and the cheapest candidates with a
  // mark after them.
  Predictions PredictNextCharacters(std::string_view context, const Predictions& candidates,
                                    int32_t max_results, int32_t mode);

  // Both, with those of `a` first where costs are equal.
  static Predictions MergeByCost(const Predictions& a, const Predictions& b);

  int64_t num_steps() const { return num_steps_; }  // of the network so far

 private:
  struct Reading {
    std::string text;
    std::string state;
    std::vector<float> output;
  };

  NeuralCharPredictionModel(const NeuralCharPredModelSerializer* serializer, float cost_offset,
                            std::unique_ptr<tiv::InferenceEngine> engine);

  bool HasCharThreshold(int32_t codepoint) const;
  const Reading* Find(std::string_view text);
  const Reading& Read(std::string_view text, std::string_view begin);
  const Reading& ReadText(std::string text);
  // Calls `offer` with each mark that is cheap enough after the text, and its cost.
  template <typename Offer>
  void OfferMarks(std::string_view text, float cost, const Offer& offer);

  const NeuralCharPredModelSerializer& serializer_;
  const float cost_offset_;
  const std::unique_ptr<tiv::InferenceEngine> engine_;
  std::vector<int64_t> outputs_;  // of each character with thresholds, -1 for none
  std::deque<Reading> readings_;  // the last used first
  int64_t num_steps_ = 0;
};

}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_NEURAL_NEURAL_CHAR_PRED_MODEL_H_
