#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_ANDROID_DECODER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_ANDROID_DECODER_INTERFACE_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/base/autocorrection-criteria.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-result-interface.h"
#include "inputmethod/keyboard/decoder/proto/decoder-stats.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/proto/touch-points.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/lm-score-request.h"

namespace keyboard {
namespace decoder {

// The decoder of a session: all loaded languages as one.
//
// The session owns it. Each call locks for itself, so any thread may make it; none may be made from
// within another. Languages are numbered from 1 in the order in which their models were loaded:
// this number is the `locale_id` of spans and candidates.
class AndroidDecoderInterface : public bad_word::BadWordServiceInterface {
 public:
  // Models. The locale names the language, the variant picks among overrides of its parameters and
  // may be empty.
  virtual bool LoadLanguageModel(std::string_view path, std::string_view locale,
                                 std::string_view variant) = 0;
  virtual bool LoadDynamicLm(const LanguageModelDescriptor& descriptor, bool create_if_missing) = 0;
  virtual void UnloadDynamicLm(std::string_view lm_filename) = 0;
  virtual bool FlushDynamicLm(std::string_view lm_filename) = 0;

  virtual void SetKeyboardLayout(const KeyboardLayout& layout) = 0;
  virtual void SetDecoderExperimentParams(const DecoderExperimentParams& params) = 0;
  // Whether a bad candidate goes even when it leads the others.
  virtual void SetDropBadTopCandidate(bool drop) = 0;

  // Decodes the touch points of the composing region, going on from the last call where it can. May
  // widen the region to the left, over words that the candidates correct as well. Without
  // `candidates` it only takes note of the touch points. The keys that may come next go with their
  // probabilities to `next_keys`, which may be null. Answers whether the best candidate may correct
  // the text by itself.
  virtual bool Decode(InputContext* context, Candidates* candidates,
                      fst::KeyPredictions* next_keys) = 0;
  // Answers a request for `count` more suggestions from what the last Decode found, partial
  // selections included. Offers nothing when the text has changed since.
  virtual void UpdateStreamingState(int count, InputContext* context, Candidates* candidates) = 0;
  // Decodes a text as if each of its characters had been tapped on its key, or predicts at least
  // `prediction_count` next words when it is empty. The context text has "<S>" where a sentence
  // starts. Without phrases only single words are offered. Answers whether the best candidate may
  // correct the text by itself.
  virtual bool DecodeLiteral(std::string_view literal, std::string_view context_text,
                             bool without_phrases, int prediction_count,
                             Candidates* candidates) = 0;
  // Decodes touch points with the first language only.
  virtual bool DecodeTouchData(const TouchData& touch_data, std::string_view context_text,
                               bool without_phrases, Candidates* candidates) = 0;

  // Writes a candidate of a span, and with it its language, into all the spans that it covers; the
  // given one is the last of them. Spans may be merged, split and inserted. Without `all_spans`
  // earlier words stay as they are.
  virtual void ApplySpanResults(InputContext* context, int span_index, int candidate_index,
                                TextSpan::Source source, bool all_spans) = 0;
  // Gives a span that is committed as it is its segment id and its language.
  virtual void AssignSpanLanguage(InputContext* context, int span_index) = 0;

  // The user's words. A model goes by its file name. An n-gram is counted by itself, without those
  // that it ends with.
  virtual void AddOrIncrementTerm(std::string_view lm_filename, std::string_view term,
                                  std::string_view context, int32_t delta, int64_t timestamp,
                                  int locale_id) = 0;
  // From the model in every language; true when one of them had it.
  virtual bool RemoveTerm(std::string_view lm_filename, std::string_view term) = 0;
  // The largest count over the languages.
  virtual int32_t GetTermCount(std::string_view lm_filename, std::string_view term,
                               std::string_view context) = 0;

  // The paths of the models that know a term, the user's own included.
  virtual std::vector<std::string> GetLanguageModelsContainingTerm(std::string_view term) = 0;
  // Asks only languages that have decoded already, which makes it quick.
  virtual std::vector<std::string> GetInitializedLanguageModelsContainingTerm(
      std::string_view term) = 0;
  // The languages that know a word, in ascending order.
  virtual std::vector<int> GetDecodersContainingWord(std::string_view word, bool main_lm_only) = 0;
  // For each request one log-probability for each of its models, -inf where a model says nothing.
  virtual LmScores ScoreWithLanguageModels(std::string_view context_text,
                                           const std::vector<LmScoreRequest>& requests) = 0;

  // 0 when no language has this locale.
  virtual int GetDecoderIdByName(std::string_view locale) = 0;
  // Forgets which language the user was typing in.
  virtual void ResetActiveDecoder() = 0;
  // Whether nothing that the last results depend on has changed since.
  virtual bool HasFreshResults() = 0;
  // Whether punctuation may follow the text.
  virtual bool ShouldPredictPunctuation(std::string_view text) = 0;
  // What a candidate must fulfil to correct the text by itself, as the current language's model has
  // it; none when the caller has to judge without a model.
  virtual std::optional<AutocorrectionOptions> GetActiveDecoderOptions() = 0;

  virtual DecoderDebugState GetDebugState() = 0;
  virtual std::string GetSpatialModelVersion() = 0;
  // One for each language.
  virtual std::vector<FstDecoderPerfStats> GetPerfStats() = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_ANDROID_DECODER_INTERFACE_H_
