#ifndef INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_JNI_BYTES_H_
#define INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_JNI_BYTES_H_

#include <jni.h>

#include <string>

#include "absl/types/span.h"
#include "google/protobuf/message_lite.h"

namespace keyboard {
namespace client {
namespace jni {

// The bytes of a Java array; none for null.
std::string ByteArrayToString(JNIEnv* env, jbyteArray array);

// These answer null, with an exception pending, when Java has no room for the array.
jbyteArray StringToByteArray(JNIEnv* env, const std::string& bytes);
jbyteArray SerializeToByteArray(JNIEnv* env, const google::protobuf::MessageLite& message);

// False when the bytes are damaged; the request then holds what came before the damage.
bool ParseRequest(JNIEnv* env, jbyteArray array, google::protobuf::MessageLite* request);

struct NativeMethod {
  template <typename Function>
  NativeMethod(const char* name, const char* signature, Function* function)
      : name(name), signature(signature), function(reinterpret_cast<void*>(function)) {}

  const char* name;
  const char* signature;
  void* function;
};

// False when the class lacks one of the methods. No exception stays pending.
bool RegisterNatives(JNIEnv* env, jclass clazz, absl::Span<const NativeMethod> methods);

// Looks the class up by name and registers its methods; false, with an error in the log, also when
// there is no such class.
bool RegisterNativeTable(JNIEnv* env, const std::string& class_name,
                         absl::Span<const NativeMethod> table);

}  // namespace jni
}  // namespace client
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_CLIENT_QUORBLE5_JNI_JNI_BYTES_H_
