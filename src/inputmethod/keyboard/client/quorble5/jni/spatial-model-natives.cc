// The natives of the class `SpatialModelAdapter`.

#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

// There is no featurizer yet.
void Initialize(JNIEnv*, jobject, jbyteArray) {}
void Close(JNIEnv*, jobject) {}
jbyteArray ConvertToTfExample(JNIEnv*, jobject, jbyteArray) {
  LOG(ERROR) << "Error: Attempted to use uninitialized native spatial model featurizer.";
  return nullptr;
}

}  // namespace

absl::Span<const NativeMethod> SpatialModelAdapterNatives() {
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
