#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_FST_PERSONALIZED_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_FST_PERSONALIZED_DECODER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/fst/decoding-stack.h"
#include "inputmethod/keyboard/decoder/fst/dynamic-oov-words.h"
#include "inputmethod/keyboard/decoder/fst/fst-keyboard-decoder-interface.h"
#include "inputmethod/keyboard/decoder/fst/model-words.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/fst/neural-models.h"
#include "inputmethod/keyboard/decoder/lm/dynamic/dynamic-lm-manager.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/bad-phrases.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/personalized-decoder.h"
#include "inputmethod/keyboard/spatial_model/spatial-model.h"
#include "speech/decoder2/fst_search_params.pb.h"

namespace keyboard {
namespace decoder {

class LmScorer;

// The `PersonalizedDecoder` of real sessions.
//
// What it decodes with is built at the first use after a change of model, layout or user models,
// and kept until the next such change. One mutex guards it all; whatever moves a matcher or a
// search takes it exclusively.
class FstPersonalizedDecoder : public PersonalizedDecoder {
 public:
  explicit FstPersonalizedDecoder(const PersonalizedDecoderOptions& options);
  ~FstPersonalizedDecoder() override;

  bool LoadModel(const std::string& path, const std::string& cache_dir,
                 const fst::FstModelParams* overrides) override;
  // Takes a model made elsewhere. False without one, and for one that cannot be used.
  bool SetModel(const std::string& path, std::unique_ptr<const fst::FstModel> model);
  // Decodes with a decoder made elsewhere and the words that it knows, until the next change of
  // layout or models.
  void SetFstKeyboardDecoder(std::unique_ptr<fst::FstKeyboardDecoderInterface> decoder,
                             const ::fst::SymbolTable& word_symbols);
  void SetKeyboardLayout(const KeyboardLayout& layout) override;
  void SetExperimentParams(const DecoderExperimentParams& params) override;
  void UpdateAdaptationParams(const DecoderAdaptationParams& params) override;

  std::string GetLocale() const override { return locale_; }

  fst::FstDecoderResultInterface* Decode(const TouchPointRange& range, std::string_view context,
                                         const DecodeOptions& options) override;
  fst::FstDecoderResultInterface* DecodeTouchData(const TouchData& touch_data,
                                                  std::string_view context,
                                                  const DecodeOptions& options) override;
  fst::FstDecoderResultInterface* DecodeLiteral(std::string_view literal, std::string_view context,
                                                const LiteralOptions& options) override;
  fst::FstDecoderResultInterface* GetLastResult() override;
  int32_t GetSpatialLabelCount() const override;
  int32_t NumFramesBeforeGesture(bool after_letter) const override;

  bool LoadDynamicLm(const LanguageModelDescriptor& descriptor, bool create) override;
  bool UnloadDynamicLm(std::string_view lm_path) override;
  std::optional<bool> FlushDynamicLm(std::string_view lm_path) override;
  void IncrementTerm(std::string_view lm_path, std::string_view term, std::string_view context,
                     int32_t delta, int64_t time) override;
  int32_t GetTermCount(std::string_view lm_path, std::string_view term,
                       std::string_view context) const override;
  bool RemoveTerm(std::string_view lm_path, std::string_view term) override;
  void RefreshDynamicWords() override;

  bool ContainsBadPhrase(const std::vector<std::string>& words, bool allow_user_words,
                         std::vector<bool>* is_known) const override;
  bool IsWordInMainLm(std::string_view word) const override;
  bool IsWordInVocabulary(std::string_view word) const override;
  int32_t TimesTyped(std::string_view word) const override;
  void GetLanguageModelsContainingTerm(std::string_view term, bool only_when_decoding,
                                       std::vector<std::string>* names) override;
  std::optional<float> SegmentWord(std::string_view word) override;
  LmScores ScoreWithLm(std::string_view context,
                       const std::vector<LmScoreRequest>& requests) override;
  bool GetWordFeatures(std::string_view word) override;
  bool PredictPunctuation(std::string_view text) override;

  const fst::FstModelParams& GetFstModelParams() const override;
  DecoderAdaptationParams GetAdaptationParams() const override;
  float GetTotalWeight() const override;
  std::string GetSpatialModelVersion() const override;
  bool IsMixedSpatialModel() const override;
  DecoderDebugStatePerLocale GetDebugState() const override;
  FstDecoderPerfStats GetPerfStats() const override;

 private:
  // False for words that cannot be used.
  bool InitWords() REQUIRES(mutex_);
  void ResetDecoders() REQUIRES(mutex_);
  void DropModel() REQUIRES(mutex_);
  // False without a model or a layout, and when the model cannot be decoded with.
  bool TryInitializeDecoder() REQUIRES(mutex_);
  void ApplyAdaptationScale() REQUIRES(mutex_);
  // Lets the search know that the user's words have changed.
  void RefreshDecoder() REQUIRES(mutex_);
  // Where the model has room for that, its words are likelier while one of the user's models has
  // them, too. Answers whether that has changed.
  bool FavourUserWord(std::string_view word) REQUIRES(mutex_);
  // The host changes the user's words without asking any decoder.
  void FollowChangesByOthers() REQUIRES(mutex_);
  std::unique_ptr<BadPhrasesInterface> MakeBadPhrases() const REQUIRES_SHARED(mutex_);
  float CompletionCost(TouchAction last_action) const REQUIRES_SHARED(mutex_);
  std::unique_ptr<fst::FstDecoderResultInterface> DecodeWithCompletions(
      const TouchPointRange& range, const DecodeOptions& options) REQUIRES(mutex_);
  fst::FstDecoderResultInterface* PredictNextWords(std::string_view context,
                                                   const LiteralOptions& options);
  // The cheapest predictions, with a mark after the context or after one of the words among them.
  WordPredictions AddPunctuation(const std::string& context, WordPredictions predictions) const
      REQUIRES_SHARED(mutex_);

  const std::string locale_;
  const KeyboardDecoderParams decoder_params_;
  const std::unique_ptr<lm::DynamicLmManager> user_models_;  // locks itself

  mutable Mutex mutex_;
  DecoderExperimentParams experiment_params_ ABSL_GUARDED_BY(mutex_);
  DecoderAdaptationParams adaptation_params_ ABSL_GUARDED_BY(mutex_);
  KeyboardLayout layout_ ABSL_GUARDED_BY(mutex_);

  // The model, and from here on what is built over it. Each needs those before it.
  std::string model_path_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<const fst::FstModel> model_ ABSL_GUARDED_BY(mutex_);  // null without one
  speech_decoder::FstSearchParams search_params_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<ModelWords> words_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<const BadPhrasesInterface> bad_phrases_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<DynamicOovWords> user_words_ ABSL_GUARDED_BY(mutex_);
  // These stay until the next ones are built.
  std::unique_ptr<fst::SpatialModel> spatial_model_ ABSL_GUARDED_BY(mutex_);
  NeuralModels neural_models_ ABSL_GUARDED_BY(mutex_);
  std::unique_ptr<DecodingStack> stack_ ABSL_GUARDED_BY(mutex_);  // null until something is decoded
  std::unique_ptr<LmScorer> scorer_ ABSL_GUARDED_BY(mutex_);  // null until words are scored with it
  std::unique_ptr<fst::FstDecoderResultInterface> last_result_ ABSL_GUARDED_BY(mutex_);

  // The share of the literals' cost that the decoder bears; the spatial model bears the rest.
  float decoder_weight_ratio_ ABSL_GUARDED_BY(mutex_) = 0.5;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_FST_FST_PERSONALIZED_DECODER_H_
