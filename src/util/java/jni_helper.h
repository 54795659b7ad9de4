#ifndef UTIL_JAVA_JNI_HELPER_H_
#define UTIL_JAVA_JNI_HELPER_H_

#include <jni.h>

#include <string>

#include "util/java/scoped_local_ref.h"

namespace util::java {

// "not enough memory" for -4.
const char* JniErrorName(jint code);

// Makes JNI calls for one thread. Every failure is put into words and handed to OnFailure, which a
// derived class answers; the caller gets the null that JNI gave.
class JniHelper {
 public:
  explicit JniHelper(JNIEnv* env) : env_(env) {}
  virtual ~JniHelper() = default;
  JniHelper(const JniHelper&) = delete;
  JniHelper& operator=(const JniHelper&) = delete;

  JNIEnv* env() const { return env_; }

  ScopedLocalRef<jclass> FindClass(const char* name);
  jmethodID GetMethodID(jclass clazz, const char* name, const char* signature);
  ScopedLocalRef<jobject> NewObject(jclass clazz, jmethodID constructor, ...);
  ScopedLocalRef<jobject> CallObjectMethod(jobject object, jmethodID method, ...);
  bool CallVoidMethod(jobject object, jmethodID method, ...);  // false after an exception
  ScopedLocalRef<jobject> ToReflectedMethod(jclass clazz, jmethodID method, bool is_static);
  ScopedLocalRef<jbyteArray> NewByteArray(jsize size);
  // To be released by ReleaseByteArrayElements.
  jbyte* GetByteArrayElements(jbyteArray array);

  // For calls made without the helper. The first takes the pending exception, which there must be;
  // the second takes one if there is one.
  void HandleException(const std::string& description);
  void HandleFailure(const std::string& description, jint code);

  // Texts for people. They always come, and an exception that is pending stays so.
  std::string DescribeObject(jobject object);
  std::string DescribeClass(jclass clazz);
  std::string DescribeMethod(jclass clazz, jmethodID method, bool is_static);
  std::string ExceptionDescribe();  // the pending one
  // With its stack trace. No exception may be pending.
  std::string DescribeThrowable(jthrowable throwable);

 protected:
  // `exception` is no longer pending; it may be null.
  virtual void OnFailure(const std::string& description, jint code, jthrowable exception) = 0;

  JNIEnv* const env_;

 private:
  friend class DescribingJniHelper;

  std::string DescribeMethodOf(jobject object, jmethodID method);

  // Set in the helpers that make the calls of a description. Describing their failures could fail
  // the same way, without end.
  bool describes_nothing_ = false;
};

// Logs failures.
class LoggingJniHelper : public JniHelper {
 public:
  // `file` and `line` appear in the log. FATAL ends the process; when `quiet`, without a stack
  // trace.
  LoggingJniHelper(JNIEnv* env, int severity, bool quiet, const char* file, int line)
      : JniHelper(env), severity_(severity), quiet_(quiet), file_(file), line_(line) {}

 protected:
  void OnFailure(const std::string& description, jint code, jthrowable exception) override;

 private:
  const int severity_;
  const bool quiet_;
  const char* const file_;
  const int line_;
};

// Leaves an exception pending for the Java caller: the one that JNI threw, or else a new one.
class ThrowingJniHelper : public JniHelper {
 public:
  // The class of new exceptions, like "java/lang/InternalError".
  ThrowingJniHelper(JNIEnv* env, std::string exception_class)
      : JniHelper(env), exception_class_(std::move(exception_class)) {}

 protected:
  void OnFailure(const std::string& description, jint code, jthrowable exception) override;

 private:
  const std::string exception_class_;
};

}  // namespace util::java

#endif  // UTIL_JAVA_JNI_HELPER_H_
