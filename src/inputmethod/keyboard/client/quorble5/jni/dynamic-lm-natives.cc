// The natives of the class `DynamicLm`: the host reads and edits the user's language models.

#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-caller.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using namespace decoder;  // NOLINT: every message comes from there
using crash::NativeCaller;
using decoder::lm::DynamicLmWrapper;
using metrics::MetricsCaller;

// Does something with the model that the request names.
template <auto operation, int id, typename Result = void>
Result OnModel(JNIEnv* env, jobject, jbyteArray bytes) {
  // Not const, because the model's type is added once it has been parsed.
  NativeCaller caller(id);
  // The bytes are the descriptor itself, which is why no client id is read and no `MetricsCaller`
  // is set up.
  LanguageModelDescriptor model;
  ParseRequest(env, bytes, &model);
  caller.SetArgument(model.type());
  // The cast fits the operation's result to the host's method: with jboolean, as for `Open`, the
  // host gets the result, and with void it is dropped. `Send` in the decoder's natives instead
  // returns a constant.
  return Result(CallOn(dynamic_lms, [&](auto& lms) { return (lms.*operation)(model); }));
}

// Takes a bare descriptor like `OnModel`, but the reply is a message that has to be serialised.
jbyteArray GetStats(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::GET_DYNAMIC_LM_STATS);
  LanguageModelDescriptor model;
  ParseRequest(env, bytes, &model);
  caller.SetArgument(model.type());
  return SerializeToByteArray(env,
                              CallOn(dynamic_lms, [&](auto& lms) { return lms.GetStats(model); }));
}

// Deduces the messages from the member pointer, so the table names only the operation and its id.
// The operations must be members of `DynamicLmWrapper`, and their requests must have a client id.
template <int id, typename Reply, typename Request>
jbyteArray AskWith(JNIEnv* env, jbyteArray bytes,
                   Reply (DynamicLmWrapper::*operation)(const Request&)) {
  const NativeCaller caller(id);
  Request request;
  ParseRequest(env, bytes, &request);
  // Follows the parsing, which supplies the id, and lasts until the reply is serialised.
  const MetricsCaller client(request.client_id());
  return SerializeToByteArray(
      env, CallOn(dynamic_lms, [&](auto& lms) { return (lms.*operation)(request); }));
}

// Answers a request with the reply of an operation.
template <auto operation, int id>
jbyteArray Ask(JNIEnv* env, jobject, jbyteArray bytes) {
  return AskWith<id>(env, bytes, operation);
}

// Not made with `Ask`, since there is no reply to serialise.
void SetNgram(JNIEnv* env, jobject, jbyteArray bytes) {
  const NativeCaller caller(CrashInfo::SET_NGRAM_IN_DYNAMIC_LM);
  DynamicLmSetNgramRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  CallOn(dynamic_lms, [&](auto& lms) { lms.SetNgram(request); });
}

// The model is named inside the request here, so its type is read from the nested descriptor.
void Prune(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::PRUNE_DYNAMIC_LM_IF_NEEDED);
  DynamicLmPruneRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  // Set before the call, so that the type is in place while the pruning runs.
  caller.SetArgument(request.descriptor().type());
  CallOn(dynamic_lms, [&](auto& lms) { lms.Prune(request); });
}

// Does what `Ask` does and also passes the model's type to `caller`, which `AskWith` can't, as it
// asks of a request only that it has a client id.
jbyteArray Iterate(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::ITERATE_OVER_DYNAMIC_LM);
  DynamicLmIterateRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  caller.SetArgument(request.descriptor().type());
  return SerializeToByteArray(env,
                              CallOn(dynamic_lms, [&](auto& lms) { return lms.Iterate(request); }));
}

// Unlike the other natives here, this one stops when parsing fails: it returns before
// `dynamic_lms` is called, so the stored phrases stay as they were.
void UpdateTwiddler(JNIEnv* env, jobject, jbyteArray bytes) {
  NativeCaller caller(CrashInfo::UPDATE_TWIDDLER_DYNAMIC_LM);
  UpdateTwiddlerRequest request;
  // An update that lost its `append` would empty the user's phrases.
  if (!ParseRequest(env, bytes, &request)) return;
  const MetricsCaller client(request.client_id());
  caller.SetArgument(request.descriptor().type());
  CallOn(dynamic_lms, [&](auto& lms) { lms.UpdateTwiddler(request); });
}

}  // namespace

// The signatures follow the functions: `Open` alone reports success, so its entry has `Z` and
// names jboolean.
absl::Span<const NativeMethod> DynamicLmNatives() {
  using L = DynamicLmWrapper;
  using C = CrashInfo;
  // Made on the first call and never deleted, as the returned span only points into it.
  static const auto* const table = new std::vector<NativeMethod>{
      {"openDynamicLmNative", "([B)Z", OnModel<&L::Open, C::OPEN_DYNAMIC_LM, jboolean>},
      {"closeDynamicLmNative", "([B)V", OnModel<&L::Close, C::CLOSE_DYNAMIC_LM>},
      {"flushDynamicLmNative", "([B)V", OnModel<&L::Flush, C::FLUSH_DYNAMIC_LM>},
      {"clearDynamicLmNative", "([B)V", OnModel<&L::Clear, C::CLEAR_DYNAMIC_LM>},
      {"getNgramFromDynamicLmNative", "([B)[B", Ask<&L::GetNgram, C::GET_NGRAM_FROM_DYNAMIC_LM>},
      {"setNgramInDynamicLmNative", "([B)V", SetNgram},
      {"incrementNgramInDynamicLmNative", "([B)[B",
       Ask<&L::IncrementNgram, C::INCREMENT_NGRAM_IN_DYNAMIC_LM>},
      {"pruneDynamicLmIfNeededNative", "([B)V", Prune},
      {"iterateOverDynamicLmNative", "([B)[B", Iterate},
      {"getDynamicLmStatsNative", "([B)[B", GetStats},
      {"updateTwiddlerDynamicLmNative", "([B)V", UpdateTwiddler},
  };
  return *table;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
