#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ANDROID_DECODER_WRAPPER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ANDROID_DECODER_WRAPPER_H_

#include <atomic>
#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/latest.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/decoder-results-response-updater.h"
#include "inputmethod/keyboard/decoder/runtime5/reply/keyboard-updater.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class AutospacePunctuationTransformer;
class BlacklistAssemblyInterface;
class CommitTransformer;
class DecodingContext;
class DeleteTransformer;
class InputContextParser;
class InputContextStoreInterface;
class KeyCorrectionManager;
class KeyPressTransformer;
class LanguageUtilsDelegator;
class PelltraxLoggerInterface;
class RevertTransformer;
class SegmentationTransformersProxy;
class SelectionRecapitalizationTransformer;
class SessionDecoderUtils;
class SuggestionDiffFilterInterface;
class SuggestionTransformer;
class UserHistoryLearnerInterface;
class VocabularyStoreInterface;
class VoiceTransformer;

namespace adaptation {
class AdaptationLearnerInterface;
}
namespace bad_word {
class BadWordServiceInterface;
}

// One decoder session: answers every request of the host.
//
// A request that edits takes the text as the client knows it from the store, changes a copy, learns
// from the difference and gives both back; the store says what the client has to change. Each kind
// of request has a file of its own in `requests/`. Any number of threads may call at once.
class AndroidDecoderWrapper {
 public:
  // What a session is made of. Later members may point to earlier ones.
  struct Parts {
    Parts();
    Parts(Parts&&);
    ~Parts();

    std::unique_ptr<DecodingContext> decoding_context;
    std::unique_ptr<LanguageUtilsDelegator> language_utils;
    std::unique_ptr<PelltraxLoggerInterface> usage_logger;
    std::unique_ptr<AndroidDecoderInterface> decoder;
    std::unique_ptr<adaptation::AdaptationLearnerInterface> adaptation_learner;
    std::unique_ptr<BlacklistAssemblyInterface> blacklist;
    std::unique_ptr<UserHistoryLearnerInterface> user_history_learner;
    std::unique_ptr<VocabularyStoreInterface> vocabulary_store;
    std::unique_ptr<SegmentationTransformersProxy> segmentation;
    std::unique_ptr<KeyPressTransformer> key_press;
    std::unique_ptr<AutospacePunctuationTransformer> autospace;
    std::unique_ptr<CommitTransformer> commit;
    std::unique_ptr<DeleteTransformer> deletion;
    std::unique_ptr<RevertTransformer> revert;
    std::unique_ptr<SuggestionTransformer> suggestion;
    std::unique_ptr<VoiceTransformer> voice;
    std::unique_ptr<SelectionRecapitalizationTransformer> recapitalization;
    std::unique_ptr<InputContextStoreInterface> context_store;
    std::unique_ptr<KeyCorrectionManager> key_correction;
  };

  explicit AndroidDecoderWrapper(Parts parts);
  ~AndroidDecoderWrapper();

  // Says what this session takes for offensive; lives as long as it.
  bad_word::BadWordServiceInterface* bad_word_service() const;

  // Settings
  void SetDefaultKeyboardLayout();
  void SetKeyboardLayout(const KeyboardLayout& layout);
  KeyboardLayout GetKeyboardLayout() const;
  void SetRuntimeParams(const KeyboardRuntimeParams& params);
  void SetDecoderExperimentParams(const DecoderExperimentParams& params);
  void SetKeyboardLanguageParams(const KeyboardLanguageParams& params);
  void LoadShortcutMap(const ShortcutMap& map);
  void LoadEmojiShortcutMap(const ShortcutMapCollection& maps);

  // Models
  bool LoadLanguageModel(const LanguageModelDescriptor& descriptor);
  // Takes any type but MAIN. One that comes before the main model of its language waits for it.
  bool LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor);
  void UnloadLanguageModel(const LanguageModelDescriptor& descriptor);
  // True when everything was written.
  bool FlushPersonalizedDataToDisk();
  // Learns and writes what would be lost with the session, which takes no more text.
  void FinishLearning();

  // Edits of the text
  ParseInputContextResponse ParseInputContext(const ParseInputContextRequest& request);
  KeyPressResponse OnKeyPress(const KeyPressRequest& request);
  ScrubDeleteResponse OnScrubDelete(const ScrubDeleteRequest& request);
  KeyboardDecoderResponse Decode(const KeyboardDecoderRequest& request);
  GetMoreSuggestionsResponse GetMoreSuggestions(const GetMoreSuggestionsRequest& request);
  OverrideDecodedCandidatesResponse OverrideDecodedCandidates(
      const OverrideDecodedCandidatesRequest& request);
  SuggestionPressResponse OnSuggestionPress(const SuggestionPressRequest& request);
  VoiceTranscriptionResponse OnVoiceTranscription(const VoiceTranscriptionRequest& request);
  RecapitalizeSelectionResponse RecapitalizeSelection(const RecapitalizeSelectionRequest& request);
  AbortComposingResponse AbortComposing(const AbortComposingRequest& request);
  void FinishSession();

  // Queries
  GetInputContextResponse GetInputContext(const GetInputContextRequest& request);
  GetDebugInputContextResponse GetDebugInputContext();
  CheckSpellingResponse CheckSpelling(const CheckSpellingRequest& request);
  std::vector<std::string> GetLanguageModelsContainingTerms(std::string_view term);
  GetBlacklistedWordsResponse GetBlacklistedWords();
  KeyCorrectionResponse PerformKeyCorrection(const KeyCorrectionRequest& request);
  bool CorrectTouchData(TouchData* touch_data);
  GetDebugStateResponse GetDebugState();
  SuggestionMode GetSuggestionMode() const;
  std::string GetSpatialModelVersion();
  std::string GetLanguageCode(int locale_id) const;

  // The training cache
  void SetHalvorenClient(std::unique_ptr<Halvoren> halvoren);
  // Calls the factory at once, unless there is one already.
  void SetHalvorenClientFactory(const HalvorenClientFactory& factory);

 private:
  class SuggestionRun;

  // The layout with what is derived from it.
  struct Layout {
    Layout();
    explicit Layout(const KeyboardLayout& layout);

    KeyboardLayout message;
    DynamicKeyRules dynamic_key_rules;
  };

  // An edit under way: the text as the client has it, and as it becomes.
  struct Edit {
    Edit(DecoderOperation op, const DecoderRequestMetadata& metadata)
        : operation(op), request_metadata(metadata) {}

    const DecoderOperation operation;
    const DecoderRequestMetadata& request_metadata;
    std::shared_ptr<const InputContext> before;
    std::shared_ptr<InputContext> after;
  };

  // Takes the text from the store. When the request is stale or the text is invalid, the answer is
  // false and the reply is complete.
  template <typename Response>
  bool StartEdit(Edit* edit, Response* response) {
    int error = 0;
    const bool stale = !TakeContext(edit, &error);
    if (stale) response->mutable_client_diff()->set_sequence_number(0);
    if (error != 0) response->set_input_context_error(error);
    return !stale && error == 0;
  }
  // False for a stale request. `error` tells what is wrong with the text, as the reply has it.
  bool TakeContext(Edit* edit, int* error);
  static int CheckContext(const InputContext& context);

  // Ends the chance to revert, and lets the keys follow the text.
  void SettleEdit(InputContext* context) const;

  // Reports the edit and gives it to the store, which says what the client has to change. Without
  // `send_suggestions` the client's strip stays as it is.
  void FinishEdit(const Edit& edit, bool send_suggestions,
                  DecoderResponseMetadata* response_metadata, ClientDiff* client_diff);
  void LogNewSpans(const Edit& edit, const DecoderResponseMetadata& response_metadata);
  void LogToTrainingCache(const Edit& edit);
  // For the current kind of text field, or null.
  SuggestionDiffFilterInterface* GetSuggestionDiffFilter() const;

  // Learning. While the user does not want it, and until another text is parsed after that, no
  // context reaches a learner.

  // To be called by every request that takes in text.
  void NoteIfPrivate();
  bool IsLearningAllowed() const;
  void LearnFromInputContextChange(const InputContext& before, InputContext* after);
  // From what was done to the last text.
  void LearnFromParsedText(const ParseInputContextRequest& request, InputContext* parsed);
  // No more text comes that would tell whether the word that is being typed is finished.
  void ForgetUnfinishedWord();
  // Once the word at the composing start is complete. With `release_blacklisted`, words that left
  // the blacklist are reported.
  void CommitUserHistory(const InputContext& context, bool release_blacklisted,
                         DecoderResponseMetadata* response_metadata);
  // Commits what was learnt unless the text may have changed since the last decode.
  void CommitUserHistoryIfFresh();

  void UpdateDynamicKeys(InputContext* context) const;
  SessionDecoderUtils MakeDecoderUtils() const;

  // Steps of single requests
  bool CanReuseCandidates(const KeyboardDecoderRequest& request, const InputContext& context) const;
  bool HandleDelete(int repeat, DecoderResponseMetadata* metadata, InputContext* context);
  bool HandleWordDelete(int repeat, DecoderResponseMetadata* metadata, InputContext* context);
  void AskForMoreText(const InputContext& context, DecoderResponseMetadata* metadata) const;
  void ForgetCandidate(int candidate_id, InputContext* context);
  enum class Verdict { kKeep, kKeepAsIs, kDrop, kBlacklisted };
  Verdict JudgeCandidate(DecodedCandidate* candidate) const;
  std::vector<LanguageModelDescriptor> TakePendingModels(const std::string& language_code);
  bool DropPendingModel(const std::string& path);

  const Parts parts_;
  const std::unique_ptr<InputContextParser> parser_;
  const std::unique_ptr<SuggestionDiffFilterInterface> email_filter_;

  Latest<Layout> layout_;
  Latest<DecoderExperimentParams> experiment_params_;
  Latest<ShortcutMapping> shortcuts_;
  Latest<EmojiShortcutMapping> emoji_shortcuts_;

  // Text that was typed while learning was off may still be in the store.
  std::atomic<bool> has_private_text_{false};

  Mutex pending_models_mutex_;
  // Until their language has a main model.
  std::vector<LanguageModelDescriptor> pending_models_ ABSL_GUARDED_BY(pending_models_mutex_);

  Mutex halvoren_mutex_;
  // Null until the host wants the edits.
  std::shared_ptr<Halvoren> halvoren_ ABSL_GUARDED_BY(halvoren_mutex_);
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_ANDROID_DECODER_WRAPPER_H_
