#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODERS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODERS_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderWrapper;

// The decoder sessions. Every call goes to the current one; without any, the answer is empty.
//
// A new session takes over at once. The old one finishes the calls that are in it, writes what it
// learnt, and goes: at once when the new one may read the same files, else in the background. Any
// thread may call; the destructor waits for what is still going on.
class Decoders {
 public:
  Decoders();
  ~Decoders();

  // Makes this session the current one. `language_keys` name its languages.
  void CreateOrResetDecoder(std::vector<std::string> language_keys,
                            std::unique_ptr<AndroidDecoderWrapper> wrapper);

  void SetKeyboardLayout(const KeyboardLayout& layout);
  KeyboardLayout GetKeyboardLayout();
  void SetRuntimeParams(const KeyboardRuntimeParams& params);
  void SetDecoderExperimentParams(const DecoderExperimentParams& params);
  void LoadShortcutMap(const ShortcutMap& map);
  void LoadEmojiShortcutMap(const ShortcutMapCollection& maps);

  // Both are false, with an error in the log, when there is no session.
  bool LoadLanguageModel(const LanguageModelDescriptor& descriptor);
  bool LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor);
  void UnloadLanguageModel(const LanguageModelDescriptor& descriptor);
  // Returns when earlier sessions are written, too. False while anything that the user has taught
  // is not on the disk.
  bool FlushPersonalizedDataToDisk();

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

  GetInputContextResponse GetInputContext(const GetInputContextRequest& request);
  GetDebugInputContextResponse GetDebugInputContext();
  CheckSpellingResponse CheckSpelling(const CheckSpellingRequest& request);
  std::vector<std::string> GetLanguageModelsContainingTerms(std::string_view term);
  GetBlacklistedWordsResponse GetBlacklistedWords();
  KeyCorrectionResponse PerformKeyCorrection(const KeyCorrectionRequest& request);
  GetDebugStateResponse GetDebugState();
  SuggestionMode GetSuggestionMode();
  std::string GetSpatialModelVersion();

  // The text around the cursor with all candidates that were ever offered for it.
  TrainingContext GetTrainingContext();
  // The words before the cursor by sentences, for the engines beside the decoder.
  PredictionContext GetPredictionContext();

  // The training cache. The first answers whether there is a session to take it; the second makes
  // one, unless the session has one already.
  bool SetHalvorenClient(std::unique_ptr<Halvoren> halvoren);
  void SetHalvorenFactory(const HalvorenClientFactory& factory);

 private:
  struct Session;
  class Call;

  template <typename Operation>
  auto Forward(Operation operation);

  // Whether a session other than the current one does.
  bool SharesLanguage(const std::vector<std::string>& language_keys) const REQUIRES(mutex_);
  void Retire(Session* session);

  Mutex retire_mutex_;  // one session is written at a time

  Mutex mutex_;
  CondVar retired_;
  // The current one and those not yet gone.
  std::vector<std::unique_ptr<Session>> sessions_ ABSL_GUARDED_BY(mutex_);
  Session* current_ ABSL_GUARDED_BY(mutex_) = nullptr;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_DECODERS_H_
