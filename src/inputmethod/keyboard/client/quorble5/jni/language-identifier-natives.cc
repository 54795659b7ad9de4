// The natives of the class `LanguageIdentifier`.

#include <vector>

#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"
#include "inputmethod/keyboard/client/quorble5/jni/native-objects.h"

namespace keyboard {
namespace client {
namespace jni {
namespace {

// There are no identifiers yet: every handle is 0, and has no answer.
jbyteArray Identify(JNIEnv*, jobject, jbyteArray, jlong) { return nullptr; }
jlong Create(JNIEnv*, jobject, jbyteArray, jint) { return 0; }
void Release(JNIEnv*, jobject, jlong) {}
void SetLanguageFilter(JNIEnv*, jobject, jbyteArray, jlong) {}

}  // namespace

absl::Span<const NativeMethod> LanguageIdentifierNatives() {
  static const auto* const table = new std::vector<NativeMethod>{
      {"identifyLanguageNative", "([BJ)[B", Identify},
      {"identifyLanguagesNative", "([BJ)[B", Identify},
      {"createLanguageIdentifierNative", "([BI)J", Create},
      {"releaseLanguageIdentifierNative", "(J)V", Release},
      {"setLanguageFilterNative", "([BJ)V", SetLanguageFilter},
  };
  return *table;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
