/*
 * Runs a Java VM inside the test process, in one of two ways. `TheJavaVm` starts one on first use
 * and `JavaEnv` gives any thread its environment; or `StartJavaVmWithClasses` starts one with the
 * test classes and `RunJavaMain` runs a main method and ends the process. A process can hold only
 * one VM, so it must keep to one of the ways.
 */
#include "testing/java-vm.h"

#include <unistd.h>

#include <cstdio>
#include <cstdlib>

namespace fixtures {
namespace {

constexpr jint kVersion = JNI_VERSION_1_8;
constexpr int kSecondsToRun = 120;

void Require(jint code, const char* call) {
  if (code == JNI_OK) return;
  std::fprintf(stderr, "%s failed: %d\n", call, code);
  std::abort();
}

JavaVM* StartJavaVm(std::vector<std::string> texts) {
  texts.push_back("-Xmx64m");
  std::vector<JavaVMOption> options;
  // The options point into `texts`, so no string may be added or changed from here until the VM is
  // created.
  for (std::string& option : texts) options.push_back({option.data(), nullptr});
  JavaVMInitArgs arguments = {kVersion, static_cast<jint>(options.size()), options.data(),
                              JNI_FALSE};
  JavaVM* vm = nullptr;
  JNIEnv* env = nullptr;
  Require(JNI_CreateJavaVM(&vm, reinterpret_cast<void**>(&env), &arguments), "JNI_CreateJavaVM");
  return vm;
}

}  // namespace

JavaVM* TheJavaVm() {
  static JavaVM* const vm = StartJavaVm({"-Xcheck:jni"});
  return vm;
}

JNIEnv* JavaEnv() {
  JNIEnv* env = nullptr;
  // A thread that is already attached just gets its environment again.
  Require(TheJavaVm()->AttachCurrentThread(reinterpret_cast<void**>(&env), nullptr),
          "AttachCurrentThread");
  return env;
}

JNIEnv* StartJavaVmWithClasses(const std::vector<std::string>& more_options) {
  std::vector<std::string> options = {"-Djava.class.path=" JAVA_CLASS_PATH,
                                      "-XX:+DisplayVMOutputToStderr",
                                      "-XX:+SuppressFatalErrorMessage"};
  options.insert(options.end(), more_options.begin(), more_options.end());
  JNIEnv* env = nullptr;
  // `GetEnv` works without attaching because the thread that creates a VM is attached to it.
  Require(StartJavaVm(options)->GetEnv(reinterpret_cast<void**>(&env), kVersion), "GetEnv");
  return env;
}

void RunJavaMain(JNIEnv* env, const std::string& class_name,
                 const std::vector<std::string>& arguments) {
  // The signal ends the process if Java hangs, also while the VM shuts down below.
  alarm(kSecondsToRun);
  const jclass string = env->FindClass("java/lang/String");
  const jobjectArray texts = env->NewObjectArray(arguments.size(), string, nullptr);
  for (size_t i = 0; i < arguments.size(); ++i) {
    env->SetObjectArrayElement(texts, i, env->NewStringUTF(arguments[i].c_str()));
  }
  // The name needs slashes between packages, as in java/lang/String.
  const jclass clazz = env->FindClass(class_name.c_str());
  const jmethodID main =
      clazz == nullptr ? nullptr : env->GetStaticMethodID(clazz, "main", "([Ljava/lang/String;)V");
  if (main != nullptr) env->CallStaticVoidMethod(clazz, main, texts);
  // Catches a missing class, a missing main method and an exception out of main alike, as each
  // leaves an exception pending.
  const bool failed = env->ExceptionCheck();
  if (failed) env->ExceptionDescribe();
  JavaVM* vm = nullptr;
  Require(env->GetJavaVM(&vm), "GetJavaVM");
  // Waits for the remaining Java threads that are not daemons.
  vm->DestroyJavaVM();
  _exit(failed ? 1 : 0);
}

}  // namespace fixtures
