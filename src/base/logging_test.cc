/*
 * Runs the logging statements and compares what reaches the system log, fetched with
 * platform::TakeLogEntries, and standard error, captured by gtest. Statements that end the process
 * run in death tests, which search for the expected text in the child's standard error. Levels set
 * with SetVLogLevel belong to the whole process and outlast a test, so the VLogTest tests set them
 * for different file names.
 */
#include "base/logging.h"

#include <fst/vector-fst.h>
#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>

#include "absl/base/internal/raw_logging.h"
#include "platform/android-log.h"

namespace base_logging {
namespace {

using testing::AllOf;
using testing::ElementsAre;
using testing::EndsWith;
using testing::Field;
using testing::MatchesRegex;
using testing::StartsWith;

// Matches one system log entry; `text` is either a plain string, which must be equal, or a matcher
// such as EndsWith.
template <typename Text>
auto Entry(int priority, const Text& text) {
  return AllOf(Field(&platform::LogEntry::priority, priority),
               Field(&platform::LogEntry::tag, "native"), Field(&platform::LogEntry::text, text));
}

TEST(LoggingTest, WritesToTheSystemLogAndToStderr) {
  // Drops what earlier tests logged, since ElementsAre below wants exactly six entries.
  platform::TakeLogEntries();
  testing::internal::CaptureStderr();
  errno = 17;
  LOG(INFO) << "one " << 1;
  LOG(WARNING) << "two";
  LOG(ERROR) << "three";
  // A severity out of range still gets a priority: -1 arrives at 4 like INFO, 7 at 6 like ERROR.
  // The process goes on because this is a plain LogMessage.
  LogMessage("dir/odd.cc", 5, -1).stream() << "below";
  LogMessage("odd.cc", 6, 7).stream() << "above";
  // Line -1 leaves out the prefix on standard error, while the system log still shows "odd.cc:-1".
  LogMessage("odd.cc", -1).stream() << "no prefix";
  EXPECT_EQ(errno, 17);
  EXPECT_THAT(platform::TakeLogEntries(),
              ElementsAre(Entry(4, MatchesRegex("logging_test.cc:[0-9]+ one 1\n")),
                          Entry(5, EndsWith(" two\n")), Entry(6, EndsWith(" three\n")),
                          Entry(4, "odd.cc:5 below\n"), Entry(6, "odd.cc:6 above\n"),
                          Entry(4, "odd.cc:-1 no prefix\n")));
  const std::string copies = testing::internal::GetCapturedStderr();
  EXPECT_THAT(copies,
              MatchesRegex("I[0-9]{4} [0-9:]{8}\\.[0-9]{6} [ 0-9]{7} logging_test.cc:[0-9]+\\] "
                           "one 1\n(.|\n)*\nno prefix\n"));
}

TEST(LoggingTest, FatalMessagesEndTheProcess) {
  const std::string* const missing = nullptr;
  const unsigned char small = 7;
  const std::string trace =
      "(.|\n)*\\*\\*\\* Check failure stack trace: \\*\\*\\*\n    @ +0x[0-9a-f]+  ";
  EXPECT_EXIT(LOG(FATAL) << "the end", testing::KilledBySignal(SIGABRT), "\\] the end\n" + trace);
  EXPECT_DEATH(CHECK(1 > 2) << "why", "Check failed: 1 > 2 why\n" + trace);
  EXPECT_DEATH(CHECK_EQ(1 + 1, 3) << "sums", "Check failed: 1 \\+ 1 == 3 \\(2 vs. 3\\) sums");
  // Fails because the pointer is null; a typed null pointer and nullptr itself must print as the
  // same word.
  EXPECT_DEATH(CHECK_NE(missing, nullptr),
               "Check failed: missing != nullptr \\(nullptr vs. nullptr\\) ");
  // 7 >= 97 is false. Character 7 is unprintable and appears as a number, 'a' as itself in quotes.
  EXPECT_DEATH(CHECK_GE(small, static_cast<unsigned char>('a')),
               "\\(unsigned char value 7 vs. 'a'\\)");
  EXPECT_DEATH(CHECK_NOTNULL(missing), "Check failed: 'missing' Must be non-null\n");
  // The closing $ shows that no stack trace follows the message.
  EXPECT_EXIT(LOG(QFATAL) << "quietly", testing::ExitedWithCode(1), "\\] quietly\n$");
  EXPECT_EQ(CHECK_NOTNULL(&small), &small);
}

TEST(LoggingTest, TakesOverTheLibrariesMessages) {
  platform::TakeLogEntries();
  // Reading a file that does not exist makes OpenFst report an error of its own.
  fst::VectorFst<fst::StdArc>::Read("/nowhere/x.fst");
  ABSL_INTERNAL_LOG(WARNING, "from abseil");
  EXPECT_THAT(platform::TakeLogEntries(),
              ElementsAre(Entry(6, AllOf(StartsWith("expanded-fst.h:"), EndsWith("/x.fst\n"))),
                          Entry(5, MatchesRegex("logging_test.cc:[0-9]+ from abseil\n"))));

  testing::internal::CaptureStderr();
  ABSL_RAW_LOG(ERROR, "raw %d", 5);
  EXPECT_THAT(testing::internal::GetCapturedStderr(),
              MatchesRegex("E[01][0-9][0-3][0-9] [0-2][0-9]:[0-9]{2}:[0-9]{2}\\.[0-9]{6} [ 0-9]{7} "
                           "logging_test.cc:[0-9]+\\] RAW: raw 5\n"));
  EXPECT_DEATH(ABSL_RAW_LOG(FATAL, "raw end"), "RAW: raw end\n    @ ");
}

// Takes a new site for each call: a site remembers the level of one file and would answer with it
// for the next.
bool IsOn(int level, const char* file) {
  VLogSite site{kNewVLogSite};
  return VLogIsOn(&site, level, file);
}

TEST(VLogTest, LevelsHoldForTheFilesThatAGlobMatches) {
  // Kept across the changes below to show that a level already remembered is looked up again after
  // SetVLogLevel.
  VLogSite site{kNewVLogSite};
  EXPECT_TRUE(VLogIsOn(&site, 0, "src/dir/foo.cc"));
  EXPECT_FALSE(VLogIsOn(&site, 1, "src/dir/foo.cc"));

  EXPECT_EQ(SetVLogLevel("foo", 2), 0);
  EXPECT_TRUE(VLogIsOn(&site, 2, "src/dir/foo.cc"));
  SetVLogLevels("b?r*=1,baz=x,*/dir/qux=3,dir/quux=3,last=-1");

  const struct {
    const char* file;
    int highest;
  } kCases[] = {
      {"src/dir/foo.cc", 2}, {"foo-inl.h", 2},       {"foobar.cc", 0},
      {"a/bar.cc", 1},       {"barn.x.cc", 1},       {"baz.cc", 0},
      {"src/dir/qux.cc", 3}, {"src/dir/quux.cc", 0}, {"last.cc", -1},
  };
  // On at `highest` and off one above it pins the level exactly; for last.cc at -1, even level 0
  // is off.
  for (const auto& c : kCases) {
    EXPECT_TRUE(IsOn(c.highest, c.file)) << c.file;
    EXPECT_FALSE(IsOn(c.highest + 1, c.file)) << c.file;
  }

  EXPECT_EQ(SetVLogLevel("foo", 0), 2);
  EXPECT_FALSE(VLogIsOn(&site, 1, "src/dir/foo.cc"));
  EXPECT_EQ(SetVLogLevel("bird", 5), 1);  // listed by a glob already: nothing changes
  EXPECT_FALSE(IsOn(2, "bird.cc"));
}

TEST(VLogTest, PrintsAtThePriorityOfItsLevel) {
  SetVLogLevel("logging_test", 2);
  platform::TakeLogEntries();
  // Levels up to 0 arrive at priority 4, level 1 at 3 and level 2 at 2; level 3 is above the limit
  // of 2 and prints nothing.
  for (int level = -1; level <= 3; ++level) VLOG(level) << level;
  EXPECT_THAT(platform::TakeLogEntries(),
              ElementsAre(Entry(4, EndsWith(" -1\n")), Entry(4, EndsWith(" 0\n")),
                          Entry(3, EndsWith(" 1\n")), Entry(2, EndsWith(" 2\n"))));
}

TEST(LoggingTest, RateLimitedStatementsSpeakOnceAPeriod) {
  // A state of 0 lets the first call through. The second comes well within 600 seconds and is held
  // back, while a period of 0 holds back neither call.
  std::atomic<int64_t> state{0}, always{0};
  EXPECT_TRUE(LogEveryNSeconds(&state, 600));
  EXPECT_FALSE(LogEveryNSeconds(&state, 600));
  EXPECT_TRUE(LogEveryNSeconds(&always, 0));
  EXPECT_TRUE(LogEveryNSeconds(&always, 0));
}

}  // namespace
}  // namespace base_logging
