#include "testing/java-vm.h"

#include <cstdio>
#include <cstdlib>

namespace fixtures {
namespace {

constexpr jint kVersion = JNI_VERSION_1_8;

void Require(jint code, const char* call) {
  if (code == JNI_OK) return;
  std::fprintf(stderr, "%s failed: %d\n", call, code);
  std::abort();
}

JavaVM* StartJavaVm() {
  char check[] = "-Xcheck:jni";
  char heap[] = "-Xmx64m";
  JavaVMOption options[] = {{check, nullptr}, {heap, nullptr}};
  JavaVMInitArgs arguments = {kVersion, 2, options, JNI_FALSE};
  JavaVM* vm = nullptr;
  JNIEnv* env = nullptr;
  Require(JNI_CreateJavaVM(&vm, reinterpret_cast<void**>(&env), &arguments), "JNI_CreateJavaVM");
  return vm;
}

}  // namespace

JavaVM* TheJavaVm() {
  static JavaVM* const vm = StartJavaVm();
  return vm;
}

JNIEnv* JavaEnv() {
  JNIEnv* env = nullptr;
  Require(TheJavaVm()->AttachCurrentThread(reinterpret_cast<void**>(&env), nullptr),
          "AttachCurrentThread");
  return env;
}

}  // namespace fixtures
