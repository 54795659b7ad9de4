// Tests in Java, of the library as the host sees it. Each runs in a process with a Java machine of
// its own.

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <unistd.h>

#include <cstdlib>
#include <string>
#include <vector>

#include "testing/files.h"
#include "testing/java-vm.h"

namespace {

using testing::AllOf;
using testing::HasSubstr;
using testing::Not;

constexpr char kPackage[] = "com/talvex/android/keyboard/client/quorble5/";

[[noreturn]] void RunJava(const std::vector<std::string>& arguments) {
  if (chdir(arguments.back().c_str()) != 0) abort();  // noise may name files
  JNIEnv* const env =
      fixtures::StartJavaVmWithClasses({"-Xcheck:jni", "-Dquorble5.library=" ENGINE_LIBRARY});
  fixtures::RunJavaMain(env, std::string(kPackage) + "Tests", arguments);
}

// JNI was used as it wants to be, and no exception ended the program.
testing::Matcher<const std::string&> IsClean() {
  return AllOf(Not(HasSubstr("WARNING in native method")), Not(HasSubstr("Exception in thread")));
}

class HostTest : public testing::Test {
 protected:
  // Runs a method of a test class, with a folder of its own.
  void ExpectSuccess(const std::string& test_class, const std::string& method) {
    EXPECT_EXIT(RunJava({test_class, method, folder_.path()}), testing::ExitedWithCode(0),
                IsClean());
  }

  const fixtures::SharedDirectory folder_;
};

TEST_F(HostTest, TypesWithAModel) {
  const std::string model = folder_.path() + "/model";
  ASSERT_EQ(std::system((MODEL_PROGRAM " " + model).c_str()), 0);
  for (const char* const method : {"linesComeOutRight", "newStartForgetsNothing"}) {
    EXPECT_EXIT(RunJava({"KeyboardTest", method, model, folder_.path()}),
                testing::ExitedWithCode(0), IsClean());
  }
}

TEST_F(HostTest, EveryNativeAnswersAnyBytes) {
  ExpectSuccess("NativesTest", "anyBytesAreAnswered");
}
TEST_F(HostTest, MissingClassIsReported) { ExpectSuccess("NativesTest", "missingClassIsReported"); }
TEST_F(HostTest, TypingBecomesExamples) { ExpectSuccess("NativesTest", "typingBecomesExamples"); }

TEST_F(HostTest, LanguagesAreToldApart) {
  const std::string model = folder_.path() + "/languages";
  ASSERT_EQ(std::system((LANGUAGES_PROGRAM " " + model + " </dev/null").c_str()), 0);
  ExpectSuccess("LanguagesTest", "languagesAreToldApart");
}

TEST_F(HostTest, HostCandidatesAreOffered) {
  ExpectSuccess("EnginesTest", "hostCandidatesAreOffered");
}

TEST_F(HostTest, PhrasesSurviveADamagedUpdate) {
  ExpectSuccess("EnginesTest", "phrasesSurviveADamagedUpdate");
}

TEST_F(HostTest, ReplacedPipeGetsEverything) {
  ExpectSuccess("PipeTest", "replacedPipeGetsEverything");
}
TEST_F(HostTest, FullPipeIsShutDown) { ExpectSuccess("PipeTest", "fullPipeIsShutDown"); }
TEST_F(HostTest, ThrowingPipeIsShutDown) { ExpectSuccess("PipeTest", "throwingPipeIsShutDown"); }
TEST_F(HostTest, ProgramEndsWithLivePipe) { ExpectSuccess("PipeTest", "programEndsWithLivePipe"); }

}  // namespace
