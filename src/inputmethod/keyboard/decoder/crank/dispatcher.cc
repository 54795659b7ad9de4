/*
 * Implements the dispatcher for a host that has a decoder and nothing beside it.
 * CreateOrResetDecoder sets up a session on the two members, and later calls go straight to
 * decoders_ with their arguments and results unchanged. Calls about engines, rankers and
 * dispatcher parameters only write a verbose line. No lock is taken here, so the promise that any
 * thread may call rests on what decoders_ does.
 */
#include "inputmethod/keyboard/decoder/crank/dispatcher.h"

#include <utility>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/decoder-benchmark.h"

namespace keyboard {
namespace decoder {
namespace crank {
namespace {

// Shows only at verbose level 1 or higher; otherwise a declined call leaves no trace.
void SayNotSupported() { VLOG(1) << "Operation not supported"; }

}  // namespace

// Hands over both members by address, so whatever holds on to them relies on this object staying
// where it is.
void Dispatcher::CreateOrResetDecoder(const KeyboardDecoderParams& params) {
  CreateDecoderSession(params, &decoders_, &bad_words_);
}

// This and the next three ignore their argument, which is why it has no name. Nothing is stored,
// so a definition given here has no effect on later decodes.
void Dispatcher::AddEngine(const EngineDefinition&) { SayNotSupported(); }
void Dispatcher::RemoveEngine(const EngineDefinition&) { SayNotSupported(); }
void Dispatcher::SetRanker(const RankerDefinition&) { SayNotSupported(); }
void Dispatcher::SetDispatcherRuntimeParams(const DispatcherRuntimeParams&) { SayNotSupported(); }

void Dispatcher::SetKeyboardLayout(const KeyboardLayout& layout) {
  decoders_.SetKeyboardLayout(layout);
}
KeyboardLayout Dispatcher::GetKeyboardLayout() { return decoders_.GetKeyboardLayout(); }
// Reaches the decoder, unlike SetDispatcherRuntimeParams above, which is declined.
void Dispatcher::SetRuntimeParams(const KeyboardRuntimeParams& params) {
  decoders_.SetRuntimeParams(params);
}
void Dispatcher::SetDecoderExperimentParams(const DecoderExperimentParams& params) {
  decoders_.SetDecoderExperimentParams(params);
}
void Dispatcher::LoadShortcutMap(const ShortcutMap& map) { decoders_.LoadShortcutMap(map); }
void Dispatcher::LoadEmojiShortcutMap(const ShortcutMapCollection& maps) {
  decoders_.LoadEmojiShortcutMap(maps);
}
// The result is the decoder's own; nothing is retried or logged here.
bool Dispatcher::LoadLanguageModel(const LanguageModelDescriptor& descriptor) {
  return decoders_.LoadLanguageModel(descriptor);
}
bool Dispatcher::LoadDynamicLanguageModel(const LanguageModelDescriptor& descriptor) {
  return decoders_.LoadDynamicLanguageModel(descriptor);
}
void Dispatcher::UnloadLanguageModel(const LanguageModelDescriptor& descriptor) {
  decoders_.UnloadLanguageModel(descriptor);
}
bool Dispatcher::FlushPersonalizedDataToDisk() { return decoders_.FlushPersonalizedDataToDisk(); }

ParseInputContextResponse Dispatcher::ParseInputContext(const ParseInputContextRequest& request) {
  return decoders_.ParseInputContext(request);
}
KeyPressResponse Dispatcher::OnKeyPress(const KeyPressRequest& request) {
  return decoders_.OnKeyPress(request);
}
ScrubDeleteResponse Dispatcher::OnScrubDelete(const ScrubDeleteRequest& request) {
  return decoders_.OnScrubDelete(request);
}
// No ranking step follows, as there are no engines whose candidates could be mixed in. The host
// gets the decoder's reply as it is.
KeyboardDecoderResponse Dispatcher::Decode(const KeyboardDecoderRequest& request) {
  return decoders_.Decode(request);
}
GetMoreSuggestionsResponse Dispatcher::GetMoreSuggestions(
    const GetMoreSuggestionsRequest& request) {
  return decoders_.GetMoreSuggestions(request);
}
// Nothing in this class calls it, since Decode overrides no candidates; it runs only when somebody
// outside asks.
OverrideDecodedCandidatesResponse Dispatcher::OverrideDecodedCandidates(
    const OverrideDecodedCandidatesRequest& request) {
  return decoders_.OverrideDecodedCandidates(request);
}
SuggestionPressResponse Dispatcher::OnSuggestionPress(const SuggestionPressRequest& request) {
  return decoders_.OnSuggestionPress(request);
}
VoiceTranscriptionResponse Dispatcher::OnVoiceTranscription(
    const VoiceTranscriptionRequest& request) {
  return decoders_.OnVoiceTranscription(request);
}
RecapitalizeSelectionResponse Dispatcher::RecapitalizeSelection(
    const RecapitalizeSelectionRequest& request) {
  return decoders_.RecapitalizeSelection(request);
}
AbortComposingResponse Dispatcher::AbortComposing(const AbortComposingRequest& request) {
  return decoders_.AbortComposing(request);
}
// Ends the session in decoders_ only; bad_words_ is not touched here.
void Dispatcher::FinishSession() { decoders_.FinishSession(); }

GetInputContextResponse Dispatcher::GetInputContext(const GetInputContextRequest& request) {
  return decoders_.GetInputContext(request);
}
GetDebugInputContextResponse Dispatcher::GetDebugInputContext() {
  return decoders_.GetDebugInputContext();
}
TrainingContext Dispatcher::GetTrainingContext() { return decoders_.GetTrainingContext(); }
PredictionContext Dispatcher::GetPredictionContext() { return decoders_.GetPredictionContext(); }
CheckSpellingResponse Dispatcher::CheckSpelling(const CheckSpellingRequest& request) {
  return decoders_.CheckSpelling(request);
}
// The view is passed on without a copy, so it still points into the caller's text.
std::vector<std::string> Dispatcher::GetLanguageModelsContainingTerms(std::string_view term) {
  return decoders_.GetLanguageModelsContainingTerms(term);
}
GetBlacklistedWordsResponse Dispatcher::GetBlacklistedWords() {
  return decoders_.GetBlacklistedWords();
}
KeyCorrectionResponse Dispatcher::PerformKeyCorrection(const KeyCorrectionRequest& request) {
  return decoders_.PerformKeyCorrection(request);
}
// The place to ask for the decoder's state, since GetDump below has nothing to tell.
GetDebugStateResponse Dispatcher::GetDebugState() { return decoders_.GetDebugState(); }
std::string Dispatcher::GetSpatialModelVersion() { return decoders_.GetSpatialModelVersion(); }

// A unique_ptr can't be copied, so it has to be moved on; this class keeps no pointer to the
// client.
bool Dispatcher::SetHalvorenClient(std::unique_ptr<Halvoren> halvoren) {
  return decoders_.SetHalvorenClient(std::move(halvoren));
}
void Dispatcher::SetHalvorenFactory(const HalvorenClientFactory& factory) {
  decoders_.SetHalvorenFactory(factory);
}

// Measures the same decoders_ that serves the host, not one made for the purpose, so it shares
// that object with calls from other threads.
void Dispatcher::RunDecoderBenchmark() { RunLatencyBenchmark(&decoders_, 50); }

// Empty whatever the flag, as there is no ranker or engine to describe.
std::string Dispatcher::GetDump(bool) const { return ""; }

}  // namespace crank
}  // namespace decoder
}  // namespace keyboard
