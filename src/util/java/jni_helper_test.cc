/*
 * Runs the JNI helpers against a real Java environment. One helper logs its failures and the other
 * throws them, and the tests provoke the same kinds of failure in both, then look at the log
 * entries or at the pending exception. Both work on the same environment, so an exception left by
 * one is seen by the other and has to be cleared between steps.
 */
#include "util/java/jni_helper.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

#include "platform/android-log.h"
#include "testing/java-vm.h"
#include "util/java/scoped_byte_array_elements.h"

namespace util::java {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::MatchesRegex;
using testing::StartsWith;

class JniHelperTest : public testing::Test {
 protected:
  // Drops the log entries of earlier tests, so LogTexts returns only those of this one.
  JniHelperTest() { platform::TakeLogEntries(); }
  // A test may end with an exception pending, which must not reach later JNI calls.
  ~JniHelperTest() override { env_->ExceptionClear(); }

  ScopedLocalRef<jobject> New(const char* class_name) {
    const ScopedLocalRef<jclass> clazz = logging_.FindClass(class_name);
    return logging_.NewObject(clazz.get(), logging_.GetMethodID(clazz.get(), "<init>", "()V"));
  }

  // Its toString throws.
  ScopedLocalRef<jobject> ClosedFormatter() {
    ScopedLocalRef<jobject> formatter = New("java/util/Formatter");
    // A closed Formatter answers toString with a FormatterClosedException.
    logging_.CallVoidMethod(formatter.get(), Method("java/util/Formatter", "close", "()V"));
    return formatter;
  }

  jmethodID Method(const char* class_name, const char* name, const char* signature) {
    // The temporary class reference lives until the end of the statement, long enough for the
    // lookup. The method ID is not a reference and stays valid while the class is loaded.
    return logging_.GetMethodID(logging_.FindClass(class_name).get(), name, signature);
  }

  // Whether an exception of exactly this class is pending.
  bool IsPending(const std::string& class_name) {
    const std::string text = logging_.ExceptionDescribe();
    return text.compare(0, class_name.size(), class_name) == 0;
  }

  // Takes the entries out of the log; a second call returns only what was logged in between.
  std::vector<std::string> LogTexts() {
    std::vector<std::string> texts;
    for (const platform::LogEntry& entry : platform::TakeLogEntries()) texts.push_back(entry.text);
    return texts;
  }

  // Declared before the helpers, whose initializers use it. Their destructors make no JNI calls.
  JNIEnv* const env_ = fixtures::JavaEnv();
  LoggingJniHelper logging_{env_, base_logging::ERROR, false, "dir/caller.cc", 42};
  ThrowingJniHelper throwing_{env_, "java/lang/InternalError"};
};

TEST_F(JniHelperTest, LogsFailuresOrThrowsThemAgain) {
  EXPECT_FALSE(logging_.FindClass("no/Such"));
  EXPECT_FALSE(env_->ExceptionCheck());
  // The log shows the file without its directory: "dir/caller.cc" becomes "caller.cc".
  EXPECT_THAT(LogTexts(),
              ElementsAre(StartsWith("caller.cc:42 FindClass(no/Such): general JNI failure(-1)\n"
                                     "java.lang.NoClassDefFoundError: no/Such")));

  EXPECT_FALSE(throwing_.FindClass("no/Such"));
  // The exception of JNI itself comes back, not the InternalError that the helper uses for new
  // ones.
  EXPECT_TRUE(IsPending("java.lang.NoClassDefFoundError: no/Such"));
  EXPECT_TRUE(env_->ExceptionCheck());  // describing has left it pending
  EXPECT_THAT(LogTexts(), IsEmpty());
}

TEST_F(JniHelperTest, ThrowsANewExceptionWhenJniThrewNone) {
  throwing_.HandleFailure("GetJavaVm", JNI_EVERSION);
  EXPECT_TRUE(IsPending("java.lang.InternalError: GetJavaVm: JNI version error(-3)"));
  // HandleFailure would take an exception that is still pending and throw it again instead of
  // making a new one.
  env_->ExceptionClear();
  throwing_.HandleFailure("Pin", JNI_ENOMEM);
  EXPECT_TRUE(IsPending("java.lang.OutOfMemoryError: Pin: not enough memory(-4)"));
  env_->ExceptionClear();
  // The code -9 has no name and the class does not exist, so the message tells of both and
  // InternalError takes the place of the class.
  ThrowingJniHelper(env_, "no/Such").HandleFailure("Call", -9);
  EXPECT_TRUE(
      IsPending("java.lang.InternalError: Call: unexpected error code(-9) : unexpected "
                "failure to find given exception class 'no/Such'"));
}

TEST_F(JniHelperTest, NamesWhatACallWasAbout) {
  const ScopedLocalRef<jobject> list = New("java/util/ArrayList");
  // Index 3 of an empty list makes get throw. The list's own toString gives the "[]" in the log.
  logging_.CallObjectMethod(list.get(),
                            Method("java/util/ArrayList", "get", "(I)Ljava/lang/Object;"), 3);
  logging_.GetMethodID(logging_.FindClass("java/util/ArrayList").get(), "missing", "()V");
  EXPECT_THAT(
      LogTexts(),
      ElementsAre(HasSubstr("CallObjectMethod(jobject: [], method: public java.lang.Object "
                            "java.util.ArrayList.get(int)): general JNI failure(-1)\n"
                            "java.lang.IndexOutOfBoundsException: Index 3 out of bounds"),
                  HasSubstr("GetMethodID(jclass: ArrayList, missing, ()V): general JNI failure")));

  EXPECT_EQ(logging_.DescribeObject(nullptr), "<null>");
  EXPECT_EQ(logging_.DescribeClass(nullptr), "<null>");
  // The class is looked at before the method, so the text speaks of the class although both are
  // null.
  EXPECT_EQ(logging_.DescribeMethod(nullptr, nullptr, false), "<null class>");
  EXPECT_EQ(logging_.ExceptionDescribe(),
            "<JniHelper::ExceptionDescribe called with no pending exception>");
}

TEST_F(JniHelperTest, SurvivesObjectsThatCannotDescribeThemselves) {
  const ScopedLocalRef<jobject> formatter = ClosedFormatter();
  EXPECT_EQ(logging_.DescribeObject(formatter.get()), "<failure to call Object.toString()>");
  // The entry comes from the describing helper, whose failure to call toString is put into words
  // without any further description. The line is left open, as it moves with the code of
  // jni_helper.cc.
  EXPECT_THAT(LogTexts(), ElementsAre(MatchesRegex(
                              "jni_helper.cc:[0-9]+ CallObjectMethod\\(jobject: <failure to "
                              "call Object.toString\\(\\)>, method: <failure to decode "
                              "jmethodID>\\): general JNI failure\\(-1\\)\n"
                              "<unable to describe exception>\n")));

  logging_.CallObjectMethod(formatter.get(),
                            Method("java/util/Formatter", "toString", "()Ljava/lang/String;"));
  const std::vector<std::string> texts = LogTexts();
  // Describing the object calls toString once more, which fails and logs the first entry; the
  // second tells of the call made here. The method and the exception can still be described.
  ASSERT_EQ(texts.size(), 2u);
  EXPECT_THAT(texts[1],
              HasSubstr("CallObjectMethod(jobject: <failure to call Object.toString()>, "
                        "method: public java.lang.String java.util.Formatter.toString()): "
                        "general JNI failure(-1)\njava.util.FormatterClosedException"));
}

TEST_F(JniHelperTest, WritesIntoByteArrays) {
  const ScopedLocalRef<jbyteArray> array = throwing_.NewByteArray(3);
  {
    // The inner scope ends before the array is read, as the bytes get back into it only when
    // elements is destroyed.
    const ScopedByteArrayElements elements(&throwing_, array.get());
    for (int i = 0; i < 3; ++i) elements.get()[i] = static_cast<jbyte>(i + 5);
  }
  jbyte bytes[3];
  env_->GetByteArrayRegion(array.get(), 0, 3, bytes);
  EXPECT_THAT(bytes, ElementsAre(5, 6, 7));

  const ScopedLocalRef<jbyteArray> empty = throwing_.NewByteArray(0);
  { const ScopedByteArrayElements elements(&throwing_, empty.get()); }
  // An empty array must pass without a failure, even if JNI gives null for its elements.
  EXPECT_FALSE(env_->ExceptionCheck());
  { const ScopedByteArrayElements elements(&throwing_, nullptr); }
  // A null array is reported with JNI_ENOMEM, which the throwing helper turns into an
  // OutOfMemoryError.
  EXPECT_TRUE(IsPending("java.lang.OutOfMemoryError: GetArrayElements(array: <null>)"));
  env_->ExceptionClear();
  EXPECT_FALSE(throwing_.NewByteArray(2'000'000'000));
  EXPECT_TRUE(IsPending("java.lang.OutOfMemoryError: "));
}

}  // namespace
}  // namespace util::java
