/*
 * Wraps JNI calls so that a failure becomes a text, an error code and the exception, if there is
 * one. A wrapper that fails builds its description first, while the exception is still pending,
 * and then calls HandleException or HandleFailure, which clears the exception and passes
 * everything to the OnFailure of the derived class. Descriptions need JNI calls of their own:
 * ScopedPendingException sets the exception aside for them and throws it again afterwards.
 * DescribingJniHelper makes those calls, and its describes_nothing_ flag keeps a failing
 * description from asking for further ones.
 */
#include "util/java/jni_helper.h"

#include <cstdarg>

#include "base/logging.h"

namespace util::java {
namespace {

// Given back when a description fails, and at once by helpers whose describes_nothing_ is set.
constexpr char kObjectFailure[] = "<failure to call Object.toString()>";
constexpr char kClassFailure[] = "<failure to decode jclass>";
constexpr char kMethodFailure[] = "<failure to decode jmethodID>";
constexpr char kThrowableFailure[] = "<unable to describe exception>";

// Sets the pending exception aside, so that JNI calls can be made.
class ScopedPendingException {
 public:
  // ExceptionOccurred gives a reference of its own, which keeps the exception usable after
  // ExceptionClear.
  explicit ScopedPendingException(JNIEnv* env)
      : exception_(env, env->ExceptionOccurred()), env_(env) {
    if (exception_) env->ExceptionClear();
  }
  // Throws the exception again, so whoever asked for a description finds it pending as before. If
  // that fails, the caller could no longer learn of the exception, so a fatal log ends the
  // process.
  ~ScopedPendingException() {
    if (!exception_) return;
    const jint code = env_->Throw(exception_.get());
    if (code == JNI_OK) return;
    LoggingJniHelper helper(env_, base_logging::FATAL, false, __FILE__, __LINE__);
    helper.HandleFailure("Throw(" + helper.DescribeObject(exception_.get()) + ")", code);
  }

  jthrowable get() const { return exception_.get(); }

 private:
  const ScopedLocalRef<jthrowable> exception_;
  JNIEnv* const env_;
};

// For "FindClass(no/Such)" and -1 this gives "FindClass(no/Such): general JNI failure(-1)".
std::string WithCode(const std::string& description, jint code) {
  return description + ": " + JniErrorName(code) + "(" + std::to_string(code) + ")";
}

}  // namespace

// Makes the calls of a description.
class DescribingJniHelper : public LoggingJniHelper {
 public:
  // ERROR is fixed here, so a failed description is logged but does not end the process, whatever
  // the severity of the helper that asked for it.
  DescribingJniHelper(JNIEnv* env, int line)
      : LoggingJniHelper(env, base_logging::ERROR, false, __FILE__, line) {
    describes_nothing_ = true;
  }

  // The text that a method without arguments returns; `otherwise` when anything fails.
  std::string CallForText(jobject object, jclass clazz, const char* method, const char* otherwise) {
    const jmethodID id = GetMethodID(clazz, method, "()Ljava/lang/String;");
    if (id == nullptr) return otherwise;
    const ScopedLocalRef<jobject> text = CallObjectMethod(object, id);
    // A Java method may return null without throwing; then nothing is logged.
    if (!text) return otherwise;
    const jstring string = static_cast<jstring>(text.get());
    const char* const characters = env_->GetStringUTFChars(string, nullptr);
    if (characters == nullptr) {
      HandleFailure("GetStringUTFChars", JNI_ENOMEM);
      return otherwise;
    }
    // The characters belong to JNI and are gone after the release, so the copy has to come first.
    const std::string copy = characters;
    env_->ReleaseStringUTFChars(string, characters);
    return copy;
  }
};

const char* JniErrorName(jint code) {
  switch (code) {
    case JNI_OK:
      return "no error";
    case JNI_ERR:
      return "general JNI failure";
    case JNI_EDETACHED:
      return "thread detached from the VM";
    case JNI_EVERSION:
      return "JNI version error";
    case JNI_ENOMEM:
      return "not enough memory";
    case JNI_EEXIST:
      return "VM already created";
    case JNI_EINVAL:
      return "invalid arguments";
    default:
      return "unexpected error code";
  }
}

ScopedLocalRef<jclass> JniHelper::FindClass(const char* name) {
  ScopedLocalRef<jclass> clazz(env_, env_->FindClass(name));
  if (!clazz) HandleException(std::string("FindClass(") + name + ")");
  return clazz;
}

jmethodID JniHelper::GetMethodID(jclass clazz, const char* name, const char* signature) {
  const jmethodID method = env_->GetMethodID(clazz, name, signature);
  if (method == nullptr) {
    HandleException("GetMethodID(jclass: " + DescribeClass(clazz) + ", " + name + ", " + signature +
                    ")");
  }
  return method;
}

// The arguments go to JNI unconverted, so their types must match the constructor's signature. The
// same holds for the two Call methods.
ScopedLocalRef<jobject> JniHelper::NewObject(jclass clazz, jmethodID constructor, ...) {
  va_list arguments;
  va_start(arguments, constructor);
  ScopedLocalRef<jobject> object(env_, env_->NewObjectV(clazz, constructor, arguments));
  va_end(arguments);
  if (!object) {
    HandleException("NewObject(jclass: " + DescribeClass(clazz) +
                    ", method: " + DescribeMethod(clazz, constructor, false) + ")");
  }
  return object;
}

ScopedLocalRef<jobject> JniHelper::CallObjectMethod(jobject object, jmethodID method, ...) {
  va_list arguments;
  va_start(arguments, method);
  ScopedLocalRef<jobject> result(env_, env_->CallObjectMethodV(object, method, arguments));
  va_end(arguments);
  // Null is a proper result of a Java method, so only a pending exception tells of a failure. The
  // Describe methods put that exception back when they are done, and HandleException relies on
  // finding it.
  if (env_->ExceptionCheck()) {
    HandleException("CallObjectMethod(jobject: " + DescribeObject(object) +
                    ", method: " + DescribeMethodOf(object, method) + ")");
  }
  return result;
}

bool JniHelper::CallVoidMethod(jobject object, jmethodID method, ...) {
  va_list arguments;
  va_start(arguments, method);
  env_->CallVoidMethodV(object, method, arguments);
  va_end(arguments);
  if (!env_->ExceptionCheck()) return true;
  HandleException("CallVoidMethod(jobject: " + DescribeObject(object) +
                  ", method: " + DescribeMethodOf(object, method) + ")");
  return false;
}

ScopedLocalRef<jobject> JniHelper::ToReflectedMethod(jclass clazz, jmethodID method,
                                                     bool is_static) {
  ScopedLocalRef<jobject> reflected(env_, env_->ToReflectedMethod(clazz, method, is_static));
  if (!reflected) HandleException("ToReflectedMethod");
  return reflected;
}

ScopedLocalRef<jbyteArray> JniHelper::NewByteArray(jsize size) {
  ScopedLocalRef<jbyteArray> array(env_, env_->NewByteArray(size));
  if (!array) HandleException("NewByteArray(" + std::to_string(size) + ")");
  return array;
}

jbyte* JniHelper::GetByteArrayElements(jbyteArray array) {
  jbyte* const elements = array == nullptr ? nullptr : env_->GetByteArrayElements(array, nullptr);
  // Null for an array of length 0 is no failure. A null array is one, and the order of the tests
  // keeps it away from GetArrayLength.
  if (elements == nullptr && (array == nullptr || env_->GetArrayLength(array) != 0)) {
    HandleFailure("GetArrayElements(array: " + DescribeObject(array) + ")", JNI_ENOMEM);
  }
  return elements;
}

void JniHelper::HandleException(const std::string& description) {
  const ScopedLocalRef<jthrowable> exception(env_, env_->ExceptionOccurred());
  CHECK(exception.get() != nullptr);
  // JNI allows few calls while an exception is pending, so it must be cleared before the class
  // lookup below and before OnFailure.
  env_->ExceptionClear();
  jint code = JNI_ERR;
  // A describing helper keeps JNI_ERR. Were it to look up the class too, a failing lookup would
  // come back here without end.
  if (!describes_nothing_) {
    const ScopedLocalRef<jclass> out_of_memory =
        DescribingJniHelper(env_, __LINE__).FindClass("java/lang/OutOfMemoryError");
    // Subclasses of OutOfMemoryError count as well.
    if (out_of_memory && env_->IsInstanceOf(exception.get(), out_of_memory.get())) {
      code = JNI_ENOMEM;
    }
  }
  OnFailure(description, code, exception.get());
}

void JniHelper::HandleFailure(const std::string& description, jint code) {
  const ScopedLocalRef<jthrowable> exception(env_, env_->ExceptionOccurred());
  if (exception) env_->ExceptionClear();
  OnFailure(description, code, exception.get());
}

std::string JniHelper::DescribeObject(jobject object) {
  if (describes_nothing_) return kObjectFailure;
  // Declared before the other references, so it is destroyed last and the exception returns once
  // the JNI calls are over.
  const ScopedPendingException pending(env_);
  // Unlike a comparison of pointers, this also recognizes a weak global reference whose object has
  // been collected.
  if (env_->IsSameObject(object, nullptr)) return "<null>";
  const ScopedLocalRef<jclass> obj_clazz(env_, env_->GetObjectClass(object));
  CHECK(obj_clazz.get() != nullptr);
  return DescribingJniHelper(env_, __LINE__)
      .CallForText(object, obj_clazz.get(), "toString", kObjectFailure);
}

std::string JniHelper::DescribeClass(jclass clazz) {
  if (describes_nothing_) return kClassFailure;
  const ScopedPendingException pending(env_);
  if (env_->IsSameObject(clazz, nullptr)) return "<null>";
  DescribingJniHelper helper(env_, __LINE__);
  const ScopedLocalRef<jclass> class_class = helper.FindClass("java/lang/Class");
  if (!class_class) return kClassFailure;
  // The class is here the object that is asked, with java.lang.Class as its class;
  // java.util.ArrayList answers "ArrayList".
  return helper.CallForText(clazz, class_class.get(), "getSimpleName", kClassFailure);
}

std::string JniHelper::DescribeMethod(jclass clazz, jmethodID method, bool is_static) {
  if (describes_nothing_) return kMethodFailure;
  const ScopedPendingException pending(env_);
  if (env_->IsSameObject(clazz, nullptr)) return "<null class>";
  if (method == nullptr) return "<null method>";
  const ScopedLocalRef<jobject> reflected =
      DescribingJniHelper(env_, __LINE__).ToReflectedMethod(clazz, method, is_static);
  // The text comes from this helper and not from the describing one, whose DescribeObject would
  // give only kObjectFailure.
  return reflected ? DescribeObject(reflected.get()) : kMethodFailure;
}

// Looks the method up in the object's runtime class and takes it as non-static. The exception is
// already set aside here, so DescribeMethod finds none pending and has none to put back.
std::string JniHelper::DescribeMethodOf(jobject object, jmethodID method) {
  if (describes_nothing_) return kMethodFailure;
  const ScopedPendingException pending(env_);
  const ScopedLocalRef<jclass> clazz(env_, env_->GetObjectClass(object));
  return DescribeMethod(clazz.get(), method, false);
}

std::string JniHelper::ExceptionDescribe() {
  const ScopedPendingException pending(env_);
  if (pending.get() == nullptr) {
    return "<JniHelper::ExceptionDescribe called with no pending exception>";
  }
  return DescribeThrowable(pending.get());
}

// Has Java print the stack trace through a PrintWriter into a StringWriter, whose toString then
// gives the text. When a step before that fails, the helper logs it and the result is
// kThrowableFailure.
std::string JniHelper::DescribeThrowable(jthrowable throwable) {
  if (describes_nothing_) return kThrowableFailure;
  DescribingJniHelper helper(env_, __LINE__);
  // Makes an object by its constructor, which JNI calls "<init>". The result is null when the
  // class, the constructor or the object cannot be had; the helper has logged the reason by then.
  const auto make = [&helper](const char* name, const char* signature, auto... arguments) {
    const ScopedLocalRef<jclass> clazz = helper.FindClass(name);
    const jmethodID constructor =
        clazz ? helper.GetMethodID(clazz.get(), "<init>", signature) : nullptr;
    if (constructor == nullptr) return ScopedLocalRef<jobject>(helper.env(), nullptr);
    return helper.NewObject(clazz.get(), constructor, arguments...);
  };
  const ScopedLocalRef<jobject> text = make("java/io/StringWriter", "()V");
  if (!text) return kThrowableFailure;
  const ScopedLocalRef<jobject> printer =
      make("java/io/PrintWriter", "(Ljava/io/Writer;)V", text.get());
  if (!printer) return kThrowableFailure;
  const ScopedLocalRef<jclass> throwable_class = helper.FindClass("java/lang/Throwable");
  if (!throwable_class) return kThrowableFailure;
  const jmethodID print =
      helper.GetMethodID(throwable_class.get(), "printStackTrace", "(Ljava/io/PrintWriter;)V");
  if (print == nullptr || !helper.CallVoidMethod(throwable, print, printer.get())) {
    return kThrowableFailure;
  }
  return DescribeObject(text.get());
}

// The exception is no longer pending here, as DescribeThrowable requires, and it stays cleared
// after logging.
void LoggingJniHelper::OnFailure(const std::string& description, jint code, jthrowable exception) {
  std::string text = WithCode(description, code);
  if (exception != nullptr) text += "\n" + DescribeThrowable(exception);
  // The fatal messages end the process when they are destroyed, at the end of their statement, so
  // a quiet helper does not reach the second one.
  if (severity_ == base_logging::FATAL) {
    if (quiet_) base_logging::QuietFatalLogMessage(file_, line_).stream() << text;
    base_logging::FatalLogMessage(file_, line_).stream() << text;
  }
  // Quiet has a meaning only with FATAL; a helper that combines it with a lower severity dies here
  // at its first failure.
  CHECK(!quiet_);
  base_logging::LogMessage(file_, line_, severity_).stream() << text;
}

// An exception from JNI is thrown again as it is, and the text is then dropped. The text becomes
// the message of a new exception when there was none, or when throwing the old one failed.
void ThrowingJniHelper::OnFailure(const std::string& description, jint code, jthrowable exception) {
  std::string text = WithCode(description, code);
  if (exception != nullptr) {
    const jint thrown = env_->Throw(exception);
    if (thrown == JNI_OK) return;
    text += WithCode(" : unexpected failure to throw given exception ", thrown);
  }
  // Lack of memory overrides the class given to the constructor.
  const std::string name = code == JNI_ENOMEM ? "java/lang/OutOfMemoryError" : exception_class_;
  ScopedLocalRef<jclass> exception_class(env_, env_->FindClass(name.c_str()));
  if (!exception_class) {
    text += " : unexpected failure to find given exception class '" + name + "'";
    // The failed FindClass has left its own exception pending, which must go before the next
    // lookup.
    env_->ExceptionClear();
    exception_class = ScopedLocalRef<jclass>(env_, env_->FindClass("java/lang/InternalError"));
    CHECK(exception_class.get() != nullptr);
  }
  // ThrowNew returns 0 on success. Without this check the Java caller could go on with no
  // exception to tell of the failure.
  CHECK_EQ(0, env_->ThrowNew(exception_class.get(), text.c_str()));
}

}  // namespace util::java
