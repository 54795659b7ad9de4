#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_DECODER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_DECODER_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/proto/android-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidates.h"
#include "inputmethod/keyboard/decoder/runtime5/fst/personalized-decoder.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/language-decoders.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/partial-commit-state.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/post-correction.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/streaming-run.h"

namespace keyboard {
namespace decoder {

class DecodingContext;
class LanguageUtilsDelegator;

namespace adaptation {
class AdaptationLearnerInterface;
}

// Decodes with all languages at once, key by key.
//
// Each language has a decoder of its own. All of them get the same touches, and what they propose
// is merged into one list, in which the language that the user writes in has an advantage. Touches
// of consecutive words form a run (see StreamingRun) and are decoded as one input. So a candidate
// may change words that were typed before; PostCorrection decides whether the best one does.
//
// The session owns it. One mutex guards it all and is held during decodes, but not while a model is
// loaded.
class StreamingDecoder : public AndroidDecoderInterface {
 public:
  struct Options {
    android::AndroidDecoderParams android_params;
    KeyboardDecoderParams decoder_params;
    // These must outlive the decoder. The learner may be null.
    const DecodingContext* decoding_context = nullptr;
    LanguageUtilsDelegator* language_utils = nullptr;
    adaptation::AdaptationLearnerInterface* adaptation_learner = nullptr;
    PersonalizedDecoderFactory decoder_factory;
  };

  explicit StreamingDecoder(Options options);

  bool IsBadPhrase(std::string_view text, bool allow_user_sourced_badwords) override;
  bool IsBadCandidate(std::string_view candidate_text, std::string_view preceding_text,
                      bool allow_user_sourced_badwords) override;

  bool LoadLanguageModel(std::string_view path, std::string_view locale,
                         std::string_view variant) override;
  bool LoadDynamicLm(const LanguageModelDescriptor& descriptor, bool create_if_missing) override;
  void UnloadDynamicLm(std::string_view lm_filename) override;
  bool FlushDynamicLm(std::string_view lm_filename) override;
  void SetKeyboardLayout(const KeyboardLayout& layout) override;
  void SetDecoderExperimentParams(const DecoderExperimentParams& params) override;
  void SetDropBadTopCandidate(bool drop) override;

  bool Decode(InputContext* context, Candidates* candidates,
              fst::KeyPredictions* next_keys) override;
  void UpdateStreamingState(int count, InputContext* context, Candidates* candidates) override;
  bool DecodeLiteral(std::string_view literal, std::string_view context_text, bool without_phrases,
                     int prediction_count, Candidates* candidates) override;
  bool DecodeTouchData(const TouchData& touch_data, std::string_view context_text,
                       bool without_phrases, Candidates* candidates) override;
  void ApplySpanResults(InputContext* context, int span_index, int candidate_index,
                        TextSpan::Source source, bool all_spans) override;
  void AssignSpanLanguage(InputContext* context, int span_index) override;

  void AddOrIncrementTerm(std::string_view lm_filename, std::string_view term,
                          std::string_view context, int32_t delta, int64_t timestamp,
                          int locale_id) override;
  bool RemoveTerm(std::string_view lm_filename, std::string_view term) override;
  int32_t GetTermCount(std::string_view lm_filename, std::string_view term,
                       std::string_view context) override;
  std::vector<std::string> GetLanguageModelsContainingTerm(std::string_view term) override;
  std::vector<std::string> GetInitializedLanguageModelsContainingTerm(
      std::string_view term) override;
  std::vector<int> GetDecodersContainingWord(std::string_view word, bool main_lm_only) override;
  LmScores ScoreWithLanguageModels(std::string_view context_text,
                                   const std::vector<LmScoreRequest>& requests) override;

  int GetDecoderIdByName(std::string_view locale) override;
  void ResetActiveDecoder() override;
  bool HasFreshResults() override;
  bool ShouldPredictPunctuation(std::string_view text) override;
  std::optional<AutocorrectionOptions> GetActiveDecoderOptions() override;
  DecoderDebugState GetDebugState() override;
  std::string GetSpatialModelVersion() override;
  std::vector<FstDecoderPerfStats> GetPerfStats() override;

 private:
  using Hypotheses = std::vector<fst::FstDecoderHypothesis>;
  using Results =
      std::vector<fst::FstDecoderResultInterface*>;  // one for each language, maybe null

  // The input of a decode.
  struct Input {
    std::string context_text;  // before the run, with "<S>" where a sentence starts
    TouchPointRange range;
    fst::Reading reading;  // what was typed for the composing span
  };

  // Models and settings: streaming-decoder.cc

  const fst::FstModelParams& ActiveParams() const REQUIRES(mutex_) {
    return decoders_.Params(active_locale_id_);
  }
  const fst::FstModelParams* FindParamsOverride(std::string_view locale,
                                                std::string_view variant) const;
  void ApplyExperimentParams() REQUIRES(mutex_);
  void SetFresh(bool fresh);
  bool AreBadWords(absl::Span<const std::string> words, bool allow_user_words) REQUIRES(mutex_);
  bool PredictsPunctuation(std::string_view text) REQUIRES(mutex_);
  bool IsWordKnownToDecoder(int id, std::string_view word) const REQUIRES(mutex_);
  // The ids of all that know it.
  void AddDecodersKnowingWord(std::string_view word, TextSpan* span) const REQUIRES(mutex_);

  // The run and its results: streaming-decode.cc

  StreamingRun::Rules RunRules() const REQUIRES(mutex_);
  bool MustRestart(const InputContext& context) const REQUIRES(mutex_);
  void RestartRun(InputContext* context) REQUIRES(mutex_);
  Input PrepareInput(InputContext* context) REQUIRES(mutex_);
  fst::Reading LiteralContext(const InputContext& context) const REQUIRES(mutex_);
  // Without results, the next run of the decoders goes on from this one all the same.
  Results RunDecoders(const InputContext& context, const Input& input, bool want_results)
      REQUIRES(mutex_);
  // Finds the end of the word before it.
  void DecodeSkippedSpace(const InputContext& context, Input* input) REQUIRES(mutex_);
  // 0 when no language knows a word of the text.
  int ChooseDecoderForText(std::string_view text, int previous_id) const REQUIRES(mutex_);
  void ChooseActiveDecoder(std::string_view text) REQUIRES(mutex_);
  fst::FstDecoderHypothesisList MergeDecoderResults(const Results& results, const Input* input,
                                                    fst::FstDecoderHypothesisList merged) const
      REQUIRES(mutex_);
  // Decodes the run as it stands. Without candidates, its last span may begin a new one.
  bool DecodeRun(InputContext* context, Candidates* candidates, fst::KeyPredictions* next_keys)
      REQUIRES(mutex_);
  PostCorrection MakePostCorrection() const REQUIRES(mutex_);
  bool MakeCandidates(const Input& input, InputContext* context, Candidates* candidates)
      REQUIRES(mutex_);
  void AddLiteralHypothesis(const InputContext& context, Hypotheses* hypotheses) const
      REQUIRES(mutex_);
  void AddPartialSelections(int count, const Input& input) REQUIRES(mutex_);
  void CopyNextKeys(const Results& results, fst::KeyPredictions* next_keys) const REQUIRES(mutex_);
  void AssignLanguage(InputContext* context, int span_index) REQUIRES(mutex_);

  // What becomes of the candidates of every decode: streaming-candidates.cc

  std::string_view WordSeparator() const;
  // With what their edits cost, and without bad words. Answers whether one of those led.
  bool BuildCandidates(const Hypotheses& hypotheses, const Input& input,
                       const InputContext& context, Candidates* candidates) REQUIRES(mutex_);
  void ConvertAll(const Hypotheses& hypotheses, Candidates* candidates) const;
  bool IsBadCandidateImpl(const DecodedCandidate& candidate, std::string_view preceding_text,
                          bool allow_user_words) REQUIRES(mutex_);
  bool FilterBadCandidates(std::string_view context_text, Candidates* candidates) REQUIRES(mutex_);
  // Returns the best score that a removed candidate of the current language had.
  float ApplyLanguageMarks(Candidates* candidates) const REQUIRES(mutex_);
  void MarkSwitchCandidates(float best_removed_score, Candidates* candidates) const
      REQUIRES(mutex_);
  bool FilterNumericCandidates(std::string_view text, Candidates* candidates) const;
  bool FinishDecode(bool bad_top, InputContext* context, Candidates* candidates) REQUIRES(mutex_);

  // A chosen candidate in the text: span-results.cc

  bool ApplyPartialCandidate(InputContext* context, int span_index, int candidate_index,
                             const DecodedCandidate& candidate) REQUIRES(mutex_);
  void SetSpanLanguage(const DecodedCandidate& candidate, bool sets_active, TextSpan* span)
      REQUIRES(mutex_);

  const DecodingContext* const decoding_context_;
  LanguageUtilsDelegator* const language_utils_;
  adaptation::AdaptationLearnerInterface* const adaptation_learner_;
  const KeyboardDecoderParams decoder_params_;
  const PersonalizedDecoderFactory decoder_factory_;

  Mutex loading_mutex_;  // comes before the others
  Mutex mutex_;
  android::AndroidDecoderParams android_params_ ABSL_GUARDED_BY(mutex_);
  DecoderExperimentParams experiment_params_ ABSL_GUARDED_BY(mutex_);
  KeyboardLayout layout_ ABSL_GUARDED_BY(mutex_);
  std::set<int32_t> near_key_codes_ ABSL_GUARDED_BY(mutex_);  // of the keys beside the shift key
  LanguageDecoders decoders_ ABSL_GUARDED_BY(mutex_);
  // The language that the user writes in; 0 before the first decode.
  int active_locale_id_ ABSL_GUARDED_BY(mutex_) = 0;

  bool empty_context_ ABSL_GUARDED_BY(mutex_) = false;  // the last decode was for the only span
  StreamingRun run_ ABSL_GUARDED_BY(mutex_);
  // A composing region that ends later begins a new run; -1 for none.
  int reset_limit_ ABSL_GUARDED_BY(mutex_) = -1;
  PartialCommitState partial_commits_ ABSL_GUARDED_BY(mutex_);
  std::optional<fst::FstDecoderHypothesisList> last_results_ ABSL_GUARDED_BY(mutex_);
  Candidates last_gesture_candidates_ ABSL_GUARDED_BY(mutex_);  // while the finger is down

  Mutex fresh_mutex_;
  bool fresh_ ABSL_GUARDED_BY(fresh_mutex_) = false;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_STREAMING_STREAMING_DECODER_H_
