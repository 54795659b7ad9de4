// The natives of the class `Decoder`: requests and replies cross as serialised messages.

#include <algorithm>
#include <cstdint>
#include <string>
#include <type_traits>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"
#include "inputmethod/keyboard/decoder/base/decompression.h"
#include "inputmethod/keyboard/decoder/fst/model/fst-model.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-caller.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-manager.h"
#include "inputmethod/keyboard/decoder/proto/metrics.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using namespace decoder;  // NOLINT: every message comes from there
using crank::DispatcherInterface;
using crash::NativeCaller;
using metrics::MetricsCaller;
using metrics::MetricsManager;

// Only `id` is spelled out by the caller; `Reply` and `Request` are deduced from the type of the
// member pointer. This is why `Ask`, whose `operation` is a mere `auto` value, passes it on as an
// argument: `&D::Decode` alone settles which message is parsed and which is sent back.
template <int id, typename Reply, typename Request>
jbyteArray AskWith(JNIEnv* env, jbyteArray bytes,
                   Reply (DispatcherInterface::*operation)(const Request&)) {
  // Declared first and so destroyed last: it spans the parsing, the operation and the serialising
  // of the reply.
  const NativeCaller caller(id);
  Request request;
  // The result is not looked at, so the operation still runs and the host still gets a reply when
  // parsing fails, from whatever the message then holds.
  ParseRequest(env, bytes, &request);
  // Has to follow the parsing, since the id comes out of the request. It stays in place until the
  // reply is serialised.
  const MetricsCaller client(request.client_id());
  return SerializeToByteArray(
      env, CallOn(dispatcher, [&](auto& to) { return (to.*operation)(request); }));
}

// Answers a request with the reply of an operation.
template <auto operation, int id>
jbyteArray Ask(JNIEnv* env, jobject, jbyteArray bytes) {
  // The order of arguments differs from the table's: there the operation comes first, as it is
  // what a reader looks for, while here `id` is the only one that can't be deduced.
  return AskWith<id>(env, bytes, operation);
}

// Answers with the reply of an operation that wants no request.
template <auto operation, int id>
jbyteArray Get(JNIEnv* env, jobject) {
  // With no request there is no client id, so unlike `AskWith` this sets up no `MetricsCaller`.
  const NativeCaller caller(id);
  return SerializeToByteArray(env,
                              CallOn(dispatcher, [](auto& from) { return (from.*operation)(); }));
}

// `Request` is deduced from the accessor, and `Part` from both the operation and the accessor,
// which must agree. For `&D::SetKeyboardLayout` with `&KeyboardLayoutRequest::layout`, the message
// parsed is a `KeyboardLayoutRequest`, and what `layout()` returns must be what
// `SetKeyboardLayout` takes. A mismatched pair in the table does not compile.
template <int id, typename Request, typename Part>
void SendWith(JNIEnv* env, jbyteArray bytes, void (DispatcherInterface::*operation)(const Part&),
              const Part& (Request::*part)() const) {
  // Covers the parsing as well as the operation, as in `AskWith`.
  const NativeCaller caller(id);
  Request request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  // The accessor returns a reference into `request`, which lives on this stack frame, so the part
  // is gone once this function returns.
  CallOn(dispatcher, [&](auto& to) { (to.*operation)((request.*part)()); });
}

// Hands a part of the request to an operation. `Result` is what the host's method is declared with:
// void, a number that says nothing, or a boolean that is always true.
template <auto operation, auto part, int id, typename Result = void>
Result Send(JNIEnv* env, jobject, jbyteArray bytes) {
  // Nothing comes back from here: the operation's signature returns void, so the value below can't
  // depend on how it went.
  SendWith<id>(env, bytes, operation, part);
  // The comparison is made at compile time. For jboolean it is true, which gives 1; for jlong it
  // is false, which gives 0; for void the cast discards it, and a void function may return a void
  // expression.
  return Result(std::is_same_v<Result, jboolean>);
}

// Here the bytes are the definition itself, not a request wrapped around it. No client id is read,
// so there is no `MetricsCaller`, and the type of the message is deduced from the operation.
template <typename Definition>
void ConfigureWith(JNIEnv* env, jbyteArray bytes,
                   void (DispatcherInterface::*operation)(const Definition&)) {
  // These calls pass no `CrashInfo` id, so a plain mark takes the place of `NativeCaller`. It too
  // must come before the parsing to cover it.
  const crash::ScopedCrashMark mark;
  Definition definition;
  ParseRequest(env, bytes, &definition);
  CallOn(dispatcher, [&](auto& to) { (to.*operation)(definition); });
}

// Hands over an engine, a ranker or switches.
template <auto operation>
jlong Configure(JNIEnv* env, jobject, jbyteArray bytes) {
  ConfigureWith(env, bytes, operation);
  // The table declares these methods with a `J` result, so a jlong has to be returned. It is 0
  // whatever the operation did.
  return 0;
}

// The request is parsed for its client id alone, as the operation takes no argument. That is why
// neither `Ask` nor `Send` fits.
void FinishSession(JNIEnv* env, jobject, jbyteArray bytes) {
  const NativeCaller caller(CrashInfo::FINISH_SESSION);
  FinishSessionRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  CallOn(dispatcher, [](auto& to) { to.FinishSession(); });
}

// The dump is a string and not a message, so its bytes are handed over as they are, without
// serialising.
jbyteArray GetDump(JNIEnv* env, jobject, jboolean flag) {
  const crash::ScopedCrashMark mark;
  return StringToByteArray(env, CallOn(dispatcher, [=](auto& from) { return from.GetDump(flag); }));
}

// Written out because `Get` would serialise a message, while this result is a plain string.
jbyteArray GetSpatialModelVersion(JNIEnv* env, jobject) {
  const NativeCaller caller(CrashInfo::GET_SPATIAL_MODEL_VERSION);
  return StringToByteArray(
      env, CallOn(dispatcher, [](auto& from) { return from.GetSpatialModelVersion(); }));
}

// Answers from the model file that the descriptor names, without going through the dispatcher.
jlong GetLmContentVersion(JNIEnv* env, jobject, jbyteArray bytes) {
  const NativeCaller caller(CrashInfo::GET_LM_CONTENT_VERSION);
  LanguageModelDescriptorRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  // Every negative result becomes -1: -5 gives -1, while 0 and 12 pass unchanged. Naming int64_t
  // lets the int literal and the version be compared as one type.
  return std::max<int64_t>(-1, fst::GetLmContentVersion(request.descriptor().file_path()));
}

// Works on the file alone, without the dispatcher. The outcome reaches the host as a status inside
// the response, so a failed decompression still gets a reply.
jbyteArray DecompressFstLanguageModel(JNIEnv* env, jobject, jbyteArray bytes) {
  const NativeCaller caller(CrashInfo::DECOMPRESS_FST_LANGUAGE_MODEL);
  LanguageModelDescriptorRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  FstDecompressResponse response;
  // The `decoder::` is needed: the bare name would find this native itself, which hides the
  // function of the same name.
  response.set_status(decoder::DecompressFstLanguageModel(request.descriptor().file_path()));
  return SerializeToByteArray(env, response);
}

// The type in the descriptor picks the operation: `MAIN` is loaded as a static model, and each
// other type as a dynamic one. `UnloadLanguageModel` relies on the same split.
jboolean LoadLanguageModel(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::LOAD_LANGUAGE_MODEL);
  LanguageModelDescriptorRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  const LanguageModelDescriptor& model = request.descriptor();
  // The type is known only after parsing, so `caller` is not const here and gets its argument
  // late. It is set before the load, so that it is in place while the load runs.
  caller.SetArgument(model.type());
  const bool is_static = model.type() == LanguageModelDescriptor::MAIN;
  // Both operations return their success, which `CallOn` passes back out of the lambda.
  const bool loaded = CallOn(dispatcher, [&](auto& to) {
    return is_static ? to.LoadLanguageModel(model) : to.LoadDynamicLanguageModel(model);
  });
  // A failure is logged and also returned as false; nothing is thrown to Java.
  if (!loaded) {
    LOG(ERROR) << "Failed to load " << (is_static ? "static" : "dynamic") << " LM from "
               << model.file_path();
  }
  return loaded;
}

// Static models stay until another decoder takes over.
void UnloadLanguageModel(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::UNLOAD_LANGUAGE_MODEL);
  LanguageModelDescriptorRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  const LanguageModelDescriptor& model = request.descriptor();
  // Set before the type is tested, so it is also in place for a request that ends at the next
  // line.
  caller.SetArgument(model.type());
  // The counterpart of the choice in `LoadLanguageModel`: only types that were loaded as dynamic
  // go on to the dispatcher, and a request for `MAIN` ends here without an error.
  if (model.type() == LanguageModelDescriptor::MAIN) return;
  CallOn(dispatcher, [&](auto& to) { to.UnloadLanguageModel(model); });
}

// The answer is a boolean and not a message, so `Get` does not fit. The host receives the
// dispatcher's own result, unlike with `Send`.
jboolean FlushPersonalizedDataToDisk(JNIEnv*, jobject) {
  const NativeCaller caller(CrashInfo::FLUSH_PERSONALIZED_DATA_TO_DISK);
  return CallOn(dispatcher, [](auto& to) { return to.FlushPersonalizedDataToDisk(); });
}

// Builds the response here, from one lookup for each term, since the dispatcher's operation takes
// a single term and returns paths.
jbyteArray GetLanguageModelsContainingTerms(JNIEnv* env, jobject, jbyteArray bytes) {
  const NativeCaller caller(CrashInfo::GET_LANGUAGE_MODELS_CONTAINING_TERMS);
  GetLanguageModelsContainingTermsRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  GetLanguageModelsContainingTermsResponse response;
  for (const std::string& term : request.terms()) {
    // Added before the lookup, so a term that no model contains still gets a result, with an empty
    // list. Results keep the order of the terms, and a repeated term is answered again.
    LanguageModelsContainingSearchTerm* const result = response.add_results();
    result->set_term(term);
    // The dispatcher is called anew for each term: a request with 3 terms makes 3 calls, and one
    // with none makes no call and returns an empty response.
    for (const std::string& path : CallOn(
             dispatcher, [&](auto& from) { return from.GetLanguageModelsContainingTerms(term); })) {
      result->add_language_models()->set_file_path(path);
    }
  }
  return SerializeToByteArray(env, response);
}

// Metrics come from the `MetricsManager` singleton and not from the dispatcher. The client id
// arrives as a plain number, so there is nothing to parse.
jbyteArray GetMetricsByClientId(JNIEnv* env, jobject, jlong client_id) {
  const crash::ScopedCrashMark mark;
  return SerializeToByteArray(env, MetricsManager::GetInstance()->GetMetricsByClientId(client_id));
}

// Like `GetMetricsByClientId`, but for no client in particular, so it takes no argument.
jbyteArray GetAllPendingMetrics(JNIEnv* env, jobject) {
  const crash::ScopedCrashMark mark;
  return SerializeToByteArray(env, MetricsManager::GetInstance()->GetAllPendingMetrics());
}

}  // namespace

// Ties each Java method to its function. The signature must fit both sides: `[B` stands for
// jbyteArray, `J` for jlong, `Z` for jboolean and `V` for void. So an entry of `Send` with `([B)Z`
// has to name jboolean as its `Result`, one with `([B)J` jlong, and one with `([B)V` leaves the
// default.
absl::Span<const NativeMethod> DecoderNatives() {
  using D = DispatcherInterface;
  using C = CrashInfo;
  // Built once, on the first call, which the language makes safe between threads. It is never
  // deleted, so the span returned below stays valid until the process ends.
  static const auto* const table = new std::vector<NativeMethod>{
      {"addEngineNative", "([B)J", Configure<&D::AddEngine>},
      {"removeEngineNative", "([B)J", Configure<&D::RemoveEngine>},
      {"setRankerNative", "([B)J", Configure<&D::SetRanker>},
      {"setDispatcherRuntimeParamsNative", "([B)J", Configure<&D::SetDispatcherRuntimeParams>},
      {"getDumpNative", "(Z)[B", GetDump},
      {"createOrResetDecoderNative", "([B)J",
       Send<&D::CreateOrResetDecoder, &KeyboardDecoderParamsRequest::params,
            C::CREATE_OR_RESET_DECODER, jlong>},
      {"finishSessionNative", "([B)V", FinishSession},
      {"setKeyboardLayoutNative", "([B)V",
       Send<&D::SetKeyboardLayout, &KeyboardLayoutRequest::layout, C::SET_KEYBOARD_LAYOUT>},
      {"getKeyboardLayoutNative", "()[B", Get<&D::GetKeyboardLayout, C::GET_KEYBOARD_LAYOUT>},
      {"setRuntimeParamsNative", "([B)V",
       Send<&D::SetRuntimeParams, &KeyboardRuntimeParamsRequest::params, C::SET_RUNTIME_PARAMS>},
      {"setDecoderExperimentParamsNative", "([B)V",
       Send<&D::SetDecoderExperimentParams, &DecoderExperimentParamsRequest::params,
            C::SET_DECODER_EXPERIMENT_PARAMS>},
      {"getLmContentVersionNative", "([B)J", GetLmContentVersion},
      {"decompressFstLanguageModelNative", "([B)[B", DecompressFstLanguageModel},
      {"loadShortcutMapNative", "([B)Z",
       Send<&D::LoadShortcutMap, &ShortcutMapRequest::shortcut_map, C::LOAD_SHORTCUT_MAP,
            jboolean>},
      {"loadEmojiShortcutMapNative", "([B)Z",
       Send<&D::LoadEmojiShortcutMap, &ShortcutMapCollectionRequest::shortcut_maps,
            C::LOAD_EMOJI_SHORTCUT_MAP, jboolean>},
      {"loadLanguageModelNative", "([B)Z", LoadLanguageModel},
      {"unloadLanguageModelNative", "([B)V", UnloadLanguageModel},
      {"flushPersonalizedDataToDiskNative", "()Z", FlushPersonalizedDataToDisk},
      {"checkSpellingNative", "([B)[B", Ask<&D::CheckSpelling, C::CHECK_SPELLING>},
      {"decodeNative", "([B)[B", Ask<&D::Decode, C::DECODE>},
      {"onKeyPressNative", "([B)[B", Ask<&D::OnKeyPress, C::ON_KEY_PRESS>},
      {"recapitalizeSelectionNative", "([B)[B",
       Ask<&D::RecapitalizeSelection, C::RECAPITALIZE_SELECTION>},
      {"onScrubDeleteNative", "([B)[B", Ask<&D::OnScrubDelete, C::ON_SCRUB_DELETE>},
      {"onSuggestionPressNative", "([B)[B", Ask<&D::OnSuggestionPress, C::ON_SUGGESTION_PRESS>},
      {"onVoiceTranscriptionNative", "([B)[B",
       Ask<&D::OnVoiceTranscription, C::ON_VOICE_TRANSCRIPTION>},
      {"getLanguageModelsContainingTermsNative", "([B)[B", GetLanguageModelsContainingTerms},
      {"parseInputContextNative", "([B)[B", Ask<&D::ParseInputContext, C::PARSE_INPUT_CONTEXT>},
      {"abortComposingNative", "([B)[B", Ask<&D::AbortComposing, C::ABORT_COMPOSING>},
      {"getBlacklistedWordsNative", "()[B", Get<&D::GetBlacklistedWords, C::GET_BLACKLISTED_WORDS>},
      {"getDebugInputContextNative", "()[B",
       Get<&D::GetDebugInputContext, C::GET_DEBUG_INPUT_CONTEXT>},
      {"getInputContextNative", "([B)[B", Ask<&D::GetInputContext, C::GET_INPUT_CONTEXT>},
      {"getTrainingContextNative", "()[B", Get<&D::GetTrainingContext, C::GET_TRAINING_CONTEXT>},
      {"getPredictionContextNative", "()[B",
       Get<&D::GetPredictionContext, C::GET_PREDICTION_CONTEXT>},
      {"overrideDecodedCandidatesNative", "([B)[B",
       Ask<&D::OverrideDecodedCandidates, C::OVERRIDE_DECODED_CANDIDATES>},
      {"getDebugStateNative", "()[B", Get<&D::GetDebugState, C::GET_DEBUG_STATE>},
      {"getSpatialModelVersionNative", "()[B", GetSpatialModelVersion},
      {"getMetricsByClientIdNative", "(J)[B", GetMetricsByClientId},
      {"getAllPendingMetricsNative", "()[B", GetAllPendingMetrics},
      {"getMoreSuggestionsNative", "([B)[B", Ask<&D::GetMoreSuggestions, C::GET_MORE_SUGGESTIONS>},
      {"performKeyCorrectionNative", "([B)[B",
       Ask<&D::PerformKeyCorrection, C::PERFORM_KEY_CORRECTION>},
  };
  return *table;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
