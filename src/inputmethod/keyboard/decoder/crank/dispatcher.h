/*
 * Declares the dispatcher that works with the decoder alone. It implements the whole interface
 * over two members: the decoder holder that answers the calls, and the bad word service that is
 * given to each new session along with it. No constructor is declared, so an object starts without
 * any set-up from the host, and CreateOrResetDecoder has to run before decoding gives more than
 * empty answers. A derived class can reach both members and may override the calls that are
 * declined here.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/bad_word/bad-word-service.h"
#include "inputmethod/keyboard/decoder/crank/dispatcher-interface.h"
#include "inputmethod/keyboard/decoder/runtime5/decoders.h"

namespace keyboard {
namespace decoder {
namespace crank {

// Passes every call on to the decoder. Knows no engines.
class Dispatcher : public DispatcherInterface {
 public:
  // May be called again on the same object; both members stay in place and are handed over anew.
  void CreateOrResetDecoder(const KeyboardDecoderParams& params) override;

  // Declined, like the three below: the call returns normally and changes nothing.
  void AddEngine(const EngineDefinition& definition) override;
  void RemoveEngine(const EngineDefinition& definition) override;
  void SetRanker(const RankerDefinition& definition) override;
  void SetDispatcherRuntimeParams(const DispatcherRuntimeParams& params) override;

  void SetKeyboardLayout(const KeyboardLayout& layout) override;
  KeyboardLayout GetKeyboardLayout() override;
  void SetRuntimeParams(const KeyboardRuntimeParams& params) override;
  void SetDecoderExperimentParams(const DecoderExperimentParams& params) override;
  void LoadShortcutMap(const ShortcutMap& map) override;
  void LoadEmojiShortcutMap(const ShortcutMapCollection& maps) override;
  bool LoadLanguageModel(const LanguageModelDescriptor& descriptor) override;
  bool LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor) override;
  void UnloadLanguageModel(const LanguageModelDescriptor& descriptor) override;
  bool FlushPersonalizedDataToDisk() override;

  ParseInputContextResponse ParseInputContext(const ParseInputContextRequest& request) override;
  KeyPressResponse OnKeyPress(const KeyPressRequest& request) override;
  ScrubDeleteResponse OnScrubDelete(const ScrubDeleteRequest& request) override;
  // Returns the decoder's reply unranked. A derived class that adds ranking can call this first
  // and then OverrideDecodedCandidates.
  KeyboardDecoderResponse Decode(const KeyboardDecoderRequest& request) override;
  GetMoreSuggestionsResponse GetMoreSuggestions(const GetMoreSuggestionsRequest& request) override;
  OverrideDecodedCandidatesResponse OverrideDecodedCandidates(
      const OverrideDecodedCandidatesRequest& request) override;
  SuggestionPressResponse OnSuggestionPress(const SuggestionPressRequest& request) override;
  VoiceTranscriptionResponse OnVoiceTranscription(
      const VoiceTranscriptionRequest& request) override;
  RecapitalizeSelectionResponse RecapitalizeSelection(
      const RecapitalizeSelectionRequest& request) override;
  AbortComposingResponse AbortComposing(const AbortComposingRequest& request) override;
  void FinishSession() override;

  GetInputContextResponse GetInputContext(const GetInputContextRequest& request) override;
  GetDebugInputContextResponse GetDebugInputContext() override;
  TrainingContext GetTrainingContext() override;
  PredictionContext GetPredictionContext() override;
  CheckSpellingResponse CheckSpelling(const CheckSpellingRequest& request) override;
  std::vector<std::string> GetLanguageModelsContainingTerms(std::string_view term) override;
  GetBlacklistedWordsResponse GetBlacklistedWords() override;
  KeyCorrectionResponse PerformKeyCorrection(const KeyCorrectionRequest& request) override;
  GetDebugStateResponse GetDebugState() override;
  std::string GetSpatialModelVersion() override;

  // Ownership goes through to decoders_, whose answer is returned.
  bool SetHalvorenClient(std::unique_ptr<Halvoren> halvoren) override;
  void SetHalvorenFactory(const HalvorenClientFactory& factory) override;

  void RunDecoderBenchmark() override;
  // An empty string, for either flag.
  std::string GetDump(bool flag) const override;

 protected:
  // Declared before decoders_ so that it is built first and destroyed last. Swapping the two would
  // destroy the service while the decoders that may use it still exist.
  bad_word::BadWordServiceDelegator bad_words_;
  // Nearly the whole interface ends here; callers on several threads share this one object.
  Decoders decoders_;
};

}  // namespace crank
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_H_
