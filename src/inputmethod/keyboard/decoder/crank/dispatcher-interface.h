/*
 * Declares the abstract surface through which a host sets up and drives text decoding. Set-up
 * calls create the decoder, add engines and a ranker, and load layouts and language models; the
 * others handle input events or ask about state. Requests come in by const reference and answers
 * go out by value, so a caller owns what it gets back. Since creating a decoder is a call of its
 * own, it has to come before the calls that need one.
 */
#ifndef INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_INTERFACE_H_

#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/crank/dumpable.h"
#include "inputmethod/keyboard/decoder/proto/crank.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder-params.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard.pb.h"
#include "inputmethod/keyboard/decoder/proto/language-model-descriptor.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/halvoren.h"

namespace keyboard {
namespace decoder {
namespace crank {

// Everything that the host can ask of the decoder and of the engines beside it.
//
// One for the process; any thread may call.
class DispatcherInterface : public Dumpable {
 public:
  // Returns nothing, so a caller can't tell from it whether a decoder came about.
  virtual void CreateOrResetDecoder(const KeyboardDecoderParams& params) = 0;

  // An implementation may decline this and the three calls below, as Dispatcher does; having no
  // result, they can't tell the host.
  virtual void AddEngine(const EngineDefinition& definition) = 0;
  virtual void RemoveEngine(const EngineDefinition& definition) = 0;
  // With Crank, a ranker that fails to load takes the place of the former one and leaves none.
  virtual void SetRanker(const RankerDefinition& definition) = 0;
  virtual void SetDispatcherRuntimeParams(const DispatcherRuntimeParams& params) = 0;

  // Without a decoder, these have empty answers.
  virtual void SetKeyboardLayout(const KeyboardLayout& layout) = 0;
  // Not const, like the other queries declared here; only the inherited GetDump can be called on a
  // const dispatcher.
  virtual KeyboardLayout GetKeyboardLayout() = 0;
  virtual void SetRuntimeParams(const KeyboardRuntimeParams& params) = 0;
  virtual void SetDecoderExperimentParams(const DecoderExperimentParams& params) = 0;
  virtual void LoadShortcutMap(const ShortcutMap& map) = 0;
  virtual void LoadEmojiShortcutMap(const ShortcutMapCollection& maps) = 0;
  // Loading reports success or failure, while unloading below reports nothing.
  virtual bool LoadLanguageModel(const LanguageModelDescriptor& descriptor) = 0;
  virtual bool LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor) = 0;
  virtual void UnloadLanguageModel(const LanguageModelDescriptor& descriptor) = 0;
  virtual bool FlushPersonalizedDataToDisk() = 0;

  virtual ParseInputContextResponse ParseInputContext(const ParseInputContextRequest& request) = 0;
  virtual KeyPressResponse OnKeyPress(const KeyPressRequest& request) = 0;
  virtual ScrubDeleteResponse OnScrubDelete(const ScrubDeleteRequest& request) = 0;
  virtual KeyboardDecoderResponse Decode(const KeyboardDecoderRequest& request) = 0;
  virtual GetMoreSuggestionsResponse GetMoreSuggestions(
      const GetMoreSuggestionsRequest& request) = 0;
  // Has the shape of Crank::Override, so an implementation can hand it to Crank::Rank once Decode
  // has answered. The request should carry the metadata of that decode, because the session
  // compares it with what the client shows.
  virtual OverrideDecodedCandidatesResponse OverrideDecodedCandidates(
      const OverrideDecodedCandidatesRequest& request) = 0;
  virtual SuggestionPressResponse OnSuggestionPress(const SuggestionPressRequest& request) = 0;
  virtual VoiceTranscriptionResponse OnVoiceTranscription(
      const VoiceTranscriptionRequest& request) = 0;
  virtual RecapitalizeSelectionResponse RecapitalizeSelection(
      const RecapitalizeSelectionRequest& request) = 0;
  virtual AbortComposingResponse AbortComposing(const AbortComposingRequest& request) = 0;
  virtual void FinishSession() = 0;

  virtual GetInputContextResponse GetInputContext(const GetInputContextRequest& request) = 0;
  virtual GetDebugInputContextResponse GetDebugInputContext() = 0;
  virtual TrainingContext GetTrainingContext() = 0;
  virtual PredictionContext GetPredictionContext() = 0;
  virtual CheckSpellingResponse CheckSpelling(const CheckSpellingRequest& request) = 0;
  // A view: the caller keeps the characters alive during the call.
  virtual std::vector<std::string> GetLanguageModelsContainingTerms(std::string_view term) = 0;
  virtual GetBlacklistedWordsResponse GetBlacklistedWords() = 0;
  virtual KeyCorrectionResponse PerformKeyCorrection(const KeyCorrectionRequest& request) = 0;
  virtual GetDebugStateResponse GetDebugState() = 0;
  virtual std::string GetSpatialModelVersion() = 0;

  // Takes ownership, so the caller no longer holds the client even when the result is false.
  virtual bool SetHalvorenClient(std::unique_ptr<Halvoren> halvoren) = 0;
  virtual void SetHalvorenFactory(const HalvorenClientFactory& factory) = 0;

  // How fast the current decoder types, into the log.
  virtual void RunDecoderBenchmark() = 0;
};

}  // namespace crank
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_CRANK_DISPATCHER_INTERFACE_H_
