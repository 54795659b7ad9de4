/*
 * Moves serialized messages between Java byte arrays and C++ strings, and binds native functions
 * to Java classes. A request is copied out of its array and then parsed; a reply is serialized to
 * a string and then copied into a new array, so neither side keeps a pointer into the other's
 * memory. Registration clears the exception of a failed lookup or binding and reports the failure
 * by its result.
 */
#include "inputmethod/keyboard/client/quorble5/jni/jni-bytes.h"

#include <limits>
#include <vector>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/parse-request.h"
#include "util/java/scoped_local_ref.h"

namespace keyboard {
namespace client {
namespace jni {

std::string ByteArrayToString(JNIEnv* env, jbyteArray array) {
  if (array == nullptr) return "";
  std::string bytes(env->GetArrayLength(array), '\0');
  env->GetByteArrayRegion(array, 0, bytes.size(), reinterpret_cast<jbyte*>(bytes.data()));
  return bytes;
}

jbyteArray StringToByteArray(JNIEnv* env, const std::string& bytes) {
  // `NewByteArray` takes a signed `jsize`, so a longer size would be narrowed on the way. Null
  // from here comes without a pending exception, unlike null from a failed allocation below.
  if (bytes.size() > std::numeric_limits<jsize>::max()) {
    LOG(ERROR) << "A reply of " << bytes.size() << " bytes is too long for Java";
    return nullptr;
  }
  const jbyteArray array = env->NewByteArray(bytes.size());
  if (array == nullptr) return nullptr;
  env->SetByteArrayRegion(array, 0, bytes.size(), reinterpret_cast<const jbyte*>(bytes.data()));
  return array;
}

jbyteArray SerializeToByteArray(JNIEnv* env, const google::protobuf::MessageLite& message) {
  std::string bytes;
  if (!message.SerializeToString(&bytes)) return nullptr;  // it is too long; the log says so
  return StringToByteArray(env, bytes);
}

bool ParseRequest(JNIEnv* env, jbyteArray array, google::protobuf::MessageLite* request) {
  // A null array reaches the parser as an empty string.
  return decoder::ParseRequest(ByteArrayToString(env, array), request);
}

bool RegisterNatives(JNIEnv* env, jclass clazz, absl::Span<const NativeMethod> methods) {
  std::vector<JNINativeMethod> table;
  for (const NativeMethod& method : methods) {
    table.push_back(
        {const_cast<char*>(method.name), const_cast<char*>(method.signature), method.function});
  }
  if (env->RegisterNatives(clazz, table.data(), table.size()) == 0) return true;
  // A failed registration leaves a Java exception pending, and few JNI calls may be made until it
  // is cleared.
  env->ExceptionClear();
  return false;
}

bool RegisterNativeTable(JNIEnv* env, const std::string& class_name,
                         absl::Span<const NativeMethod> table) {
  const util::java::ScopedLocalRef<jclass> clazz(env, env->FindClass(class_name.c_str()));
  if (!clazz) {
    env->ExceptionClear();
    LOG(ERROR) << "Native registration unable to find class " << class_name;
    return false;
  }
  if (RegisterNatives(env, clazz.get(), table)) return true;
  LOG(ERROR) << "RegisterNatives failed for methods in " << class_name;
  return false;
}

}  // namespace jni
}  // namespace client
}  // namespace keyboard
