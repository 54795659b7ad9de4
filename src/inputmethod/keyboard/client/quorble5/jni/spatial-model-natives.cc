// The natives of the class `SpatialModelAdapter`: recorded typing becomes training examples.

#include <memory>
#include <vector>

#include "base/logging.h"
#include "base/mutex.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-mark.h"
#include "inputmethod/keyboard/spatial_model/portable_training/spatial-model-featurizer.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

using decoder::crash::ScopedCrashMark;
using spatial_model::portable::SpatialModelFeaturizer;
using spatial_model::portable::SpatialModelFeaturizerParams;
using spatial_model::portable::SpatialModelFeaturizerRequest;

// The one featurizer. One that is replaced under a running conversion goes when that has ended.
class FeaturizerHolder {
 public:
  // Hands out a second reference, so a conversion works without the lock and keeps its featurizer
  // alive through a `Set` in another thread.
  std::shared_ptr<const SpatialModelFeaturizer> Get() {
    MutexLock lock(&mutex_);
    return featurizer_;
  }
  void Set(std::shared_ptr<const SpatialModelFeaturizer> featurizer) {
    MutexLock lock(&mutex_);
    // After the swap the parameter holds the old featurizer. Parameters outlive the function's
    // locals, so the old one is let go after the lock is released.
    featurizer_.swap(featurizer);
  }

 private:
  Mutex mutex_;
  std::shared_ptr<const SpatialModelFeaturizer> featurizer_ ABSL_GUARDED_BY(mutex_);
};

FeaturizerHolder& TheFeaturizer() {
  static FeaturizerHolder* const holder = new FeaturizerHolder;
  return *holder;
}

void Initialize(JNIEnv* env, jobject, jbyteArray bytes) {
  const ScopedCrashMark mark;
  SpatialModelFeaturizerParams params;
  // On damaged bytes the earlier featurizer, if there is one, stays in use.
  if (!ParseRequest(env, bytes, &params)) {
    LOG(ERROR) << "Failed to parse SpatialModelFeaturizerParams proto.";
    return;
  }
  // The new featurizer is complete before `Set` takes the lock, so conversions don't wait for its
  // construction.
  TheFeaturizer().Set(std::make_shared<SpatialModelFeaturizer>(params));
}

void Close(JNIEnv*, jobject) {
  const ScopedCrashMark mark;
  // Conversions that begin after this answer null until `Initialize` succeeds again; one that
  // already has its reference runs to its end.
  TheFeaturizer().Set(nullptr);
}

jbyteArray ConvertToTfExample(JNIEnv* env, jobject, jbyteArray bytes) {
  const ScopedCrashMark mark;
  const auto featurizer = TheFeaturizer().Get();
  if (featurizer == nullptr) {
    LOG(ERROR) << "Error: Attempted to use uninitialized native spatial model featurizer.";
    return nullptr;
  }
  SpatialModelFeaturizerRequest request;
  if (!ParseRequest(env, bytes, &request)) {
    LOG(ERROR) << "Failed to parse SpatialModelFeaturizerRequest proto.";
    return nullptr;
  }
  const auto response = featurizer->ConvertToTfExamples(request);
  // An empty response becomes null, just as a missing featurizer and a damaged request do, but
  // nothing is logged here.
  return response ? SerializeToByteArray(env, *response) : nullptr;
}

}  // namespace

absl::Span<const NativeMethod> SpatialModelAdapterNatives() {
  // Each signature must fit its function, since the cast in `NativeMethod` hides a mismatch from
  // the compiler. Static, as the span refers to this vector.
  static const auto* const table = new std::vector<NativeMethod>{
      {"initializeFeaturizerNative", "([B)V", Initialize},
      {"closeNative", "()V", Close},
      {"convertToTfExample", "([B)[B", ConvertToTfExample},
  };
  return *table;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
