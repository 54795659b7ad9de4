// The natives of the class `LanguageIdentifier`. The host holds its identifiers by number.

#include <cstdint>
#include <memory>
#include <vector>

#include "absl/container/flat_hash_map.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"
#include "inputmethod/keyboard/decoder/metrics/metrics-caller.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"
#include "inputmethod/keyboard/langid/language-identifier-wrapper.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using namespace decoder;  // NOLINT: every message comes from there
using crash::NativeCaller;
using langid::LanguageIdentifierWrapper;
using metrics::MetricsCaller;

// The living identifiers. One that is released under a running call goes when the call ends.
class Identifiers {
 public:
  // Numbers start at 1, since the counter rises before it is used, and they are not given out
  // again. A number kept after its release therefore finds nothing, not a newer identifier.
  int64_t Add(std::shared_ptr<LanguageIdentifierWrapper> identifier) {
    MutexLock lock(&mutex_);
    identifiers_[++last_handle_] = std::move(identifier);
    return last_handle_;
  }
  // Null without an identifier of this number, and without a model in it.
  std::shared_ptr<LanguageIdentifierWrapper> FindLoaded(int64_t handle) {
    // The lock covers the lookup only. The caller gets its own reference, so identification runs
    // unlocked and a `Release` in another thread can't destroy the object under it.
    MutexLock lock(&mutex_);
    const auto found = identifiers_.find(handle);
    return found == identifiers_.end() || !found->second->IsModelLoaded() ? nullptr
                                                                          : found->second;
  }
  void Release(int64_t handle) {
    // Locals are destroyed in reverse order, so this one, declared before the lock, drops its
    // reference once the mutex is free. Declared after it, a model could be torn down while other
    // calls wait for the table.
    std::shared_ptr<LanguageIdentifierWrapper> released;  // goes after the lock
    MutexLock lock(&mutex_);
    const auto found = identifiers_.find(handle);
    // An unknown number, or one released twice, does nothing.
    if (found == identifiers_.end()) return;
    released = std::move(found->second);
    identifiers_.erase(found);
  }

 private:
  Mutex mutex_;
  int64_t last_handle_ ABSL_GUARDED_BY(mutex_) = 0;  // 0 names no identifier
  absl::flat_hash_map<int64_t, std::shared_ptr<LanguageIdentifierWrapper>> identifiers_
      ABSL_GUARDED_BY(mutex_);
};

Identifiers& TheIdentifiers() {
  // Never deleted, so no destructor runs at process exit while another thread may still be in a
  // call.
  static Identifiers* const identifiers = new Identifiers;
  return *identifiers;
}

// Answers a number whether or not the model could be loaded. Without a model the calls below
// behave as if the number were unknown, yet the identifier stays in the table until `Release`.
// Loading comes before `Add`, which keeps it outside the table's lock.
jlong Create(JNIEnv* env, jobject, jbyteArray bytes, jint model_type) {
  const NativeCaller caller(CrashInfo::CREATE_LANGUAGE_IDENTIFIER);
  RawFileReadRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  auto identifier = std::make_shared<LanguageIdentifierWrapper>(model_type);
  identifier->LoadModel(request.file_path());
  return TheIdentifiers().Add(std::move(identifier));
}

void Release(JNIEnv*, jobject, jlong handle) {
  const crash::ScopedCrashMark mark;
  TheIdentifiers().Release(handle);
}

jbyteArray IdentifyLanguage(JNIEnv* env, jobject, jbyteArray bytes, jlong handle) {
  const NativeCaller caller(CrashInfo::IDENTIFY_LANGUAGE);
  const auto identifier = TheIdentifiers().FindLoaded(handle);
  // Checked before the request is parsed, so a stale number costs no copy of the bytes. Java sees
  // null.
  if (identifier == nullptr) return nullptr;
  LanguageIdentificationRequest request;
  ParseRequest(env, bytes, &request);
  const MetricsCaller client(request.client_id());
  return SerializeToByteArray(env, identifier->IdentifyLanguage(request));
}

jbyteArray IdentifyLanguages(JNIEnv* env, jobject, jbyteArray bytes, jlong handle) {
  const NativeCaller caller(CrashInfo::IDENTIFY_LANGUAGE);
  const auto identifier = TheIdentifiers().FindLoaded(handle);
  if (identifier == nullptr) return nullptr;
  LanguageIdentificationRequest request;
  ParseRequest(env, bytes, &request);
  return SerializeToByteArray(env, identifier->IdentifyLanguages(request));
}

void SetLanguageFilter(JNIEnv* env, jobject, jbyteArray bytes, jlong handle) {
  const NativeCaller caller(CrashInfo::SET_LANGUAGE_FILTER);
  const auto identifier = TheIdentifiers().FindLoaded(handle);
  if (identifier == nullptr) return;
  LanguageIdentificationLanguageFilterRequest request;
  ParseRequest(env, bytes, &request);
  // The result of `ParseRequest` is not looked at: a damaged request still sets a filter, from the
  // languages read before the damage.
  identifier->SetLanguageFilter({request.languages().begin(), request.languages().end()});
}

}  // namespace

absl::Span<const NativeMethod> LanguageIdentifierNatives() {
  // `NativeMethod` casts each function to `void*`, so the compiler can't compare it with its
  // signature; the two must be changed together. For example `([BI)J` stands for a byte array and
  // an int that give a long, which are the parameters of `Create` after `env` and the object. The
  // table is static because the returned span only points into it.
  static const auto* const table = new std::vector<NativeMethod>{
      {"identifyLanguageNative", "([BJ)[B", IdentifyLanguage},
      {"identifyLanguagesNative", "([BJ)[B", IdentifyLanguages},
      {"createLanguageIdentifierNative", "([BI)J", Create},
      {"releaseLanguageIdentifierNative", "(J)V", Release},
      {"setLanguageFilterNative", "([BJ)V", SetLanguageFilter},
  };
  return *table;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
