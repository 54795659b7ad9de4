/*
 * Checks that a Java machine can load the engine's library through `System.load`, and fails if
 * that throws.
 */
#include <gtest/gtest.h>
#include <jni.h>

#include "testing/java-vm.h"

namespace {

TEST(EngineLibraryTest, LoadsIntoAJavaVm) {
  JNIEnv* const env = fixtures::JavaEnv();
  const jclass system = env->FindClass("java/lang/System");
  const jmethodID load = env->GetStaticMethodID(system, "load", "(Ljava/lang/String;)V");
  // `System.load` takes only absolute paths, so `ENGINE_LIBRARY` must be one.
  env->CallStaticVoidMethod(system, load, env->NewStringUTF(ENGINE_LIBRARY));
  if (env->ExceptionCheck()) {
    // Prints the exception while it is still pending.
    env->ExceptionDescribe();
    env->ExceptionClear();
    FAIL();
  }
}

}  // namespace
