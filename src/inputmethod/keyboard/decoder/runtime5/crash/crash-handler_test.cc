/*
 * Crashes child processes on purpose and lets the parent read the record that they leave in a
 * shared directory. `EXPECT_EXIT` runs its statement in a fresh process, which the tests need
 * because only the first `InstallCrashHandler` of a process counts. One test crashes a native
 * while a second thread is inside another; the rest start a Java machine first, to check that its
 * own signals leave no record and that crashes inside a native do.
 */
#include "inputmethod/keyboard/decoder/runtime5/crash/crash-handler.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/stat.h>

#include <atomic>
#include <cstdlib>
#include <ctime>
#include <string>
#include <thread>
#include <vector>

#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "testing/files.h"
#include "testing/java-vm.h"

namespace keyboard {
namespace decoder {
namespace crash {
namespace {

using testing::ElementsAre;

constexpr char kJavaProgram[] = "com/talvex/android/keyboard/client/quorble5/SignalsTest";

void WriteToNull() {
  // Both the pointer and its target are volatile, so the compiler cannot see the null and replace
  // the store with a trap, which would raise another signal.
  volatile int* volatile nowhere = nullptr;
  *nowhere = 1;
}

// Writes past a block into free memory. The C library notices when it next allocates, and aborts
// with the heap's lock in its hands.
void DamageHeap() {
  volatile size_t size = 5000;  // else the compiler sees what comes
  volatile char* const block = static_cast<char*>(malloc(size));
  // Leaves a freed block of the same size, probably right behind `block`, for the overrun at
  // offsets 5000 to 5063 to hit.
  free(malloc(size));
  for (int i = 0; i < 64; ++i) block[size + i] = 0x55;
  for (int i = 0; i < 1000; ++i) *static_cast<volatile char*>(malloc(size)) = 0;
}

class CrashHandlerTest : public testing::Test {
 protected:
  void SetUp() override {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "the sanitizer handles signals itself";
#endif
  }

  std::string path() const { return folder_.path() + "/crash_info"; }

  CrashInfo Record() const {
    CrashInfo record;
    EXPECT_TRUE(record.ParseFromString(fixtures::ReadFile(path())));
    return record;
  }

  const fixtures::SharedDirectory folder_;
};

// Another thread is loading a model while this one crashes.
[[noreturn]] void CrashInDecode(const std::string& folder, void (*crash)()) {
  InstallCrashHandler(folder);
  // Lives until the process dies, since this function never returns. The short-lived caller below
  // takes the count of DECODE from 1 to 2 and back, and the last argument from 7 to 0.
  const NativeCaller decode(CrashInfo::DECODE);
  { const NativeCaller ended(CrashInfo::DECODE, 7); }  // leaves the mark of the one that runs
  std::atomic<bool> is_loading{false};
  std::thread loading([&] {
    NativeCaller load(CrashInfo::LOAD_LANGUAGE_MODEL);
    load.SetArgument(LanguageModelDescriptor::MAIN);
    // Set after the argument is stored, so the crash cannot come before the record has MAIN to
    // show.
    is_loading = true;
    // Keeps `load` alive: its destructor would lower the count and reset the argument to 0.
    pause();
  });
  while (!is_loading) std::this_thread::yield();
  crash();
  abort();
}

TEST_F(CrashHandlerTest, WritesWhatWasRunning) {
  // These take both ways out of the handler. The null write has a positive `si_code`, so the
  // handler returns and the instruction faults again; the abort and the raised SIGBUS have to be
  // sent again.
  const struct {
    void (*crash)();
    int signal;
    CrashInfo::CrashKind kind;
  } kCases[] = {
      {WriteToNull, SIGSEGV, CrashInfo::CRASH_KIND_SEGV},
      {DamageHeap, SIGABRT, CrashInfo::CRASH_KIND_ABORT},
      {[] { raise(SIGBUS); }, SIGBUS, CrashInfo::CRASH_KIND_OTHER_SIGNAL},
  };
  for (const auto& c : kCases) {  // each record takes the place of the last one
    EXPECT_EXIT(CrashInDecode(folder_.path(), c.crash), testing::KilledBySignal(c.signal),
                "Tapnik has crashed");
    const CrashInfo record = Record();
    EXPECT_EQ(record.kind(), c.kind);
    EXPECT_EQ(record.signal(), c.signal);
    // Ascending, because the record is written from id 0 upwards, whatever order the natives
    // started in.
    EXPECT_THAT(record.running_natives(), ElementsAre(8, 11));
    EXPECT_EQ(record.last_argument(), LanguageModelDescriptor::MAIN);
    EXPECT_NEAR(record.time(), time(nullptr), 60);
    struct stat status;
    ASSERT_EQ(stat(path().c_str(), &status), 0);
    EXPECT_EQ(status.st_mode & 0777, 0600);
  }
}

[[noreturn]] void RunJava(const std::string& folder, void (*crash)(),
                          const std::vector<std::string>& arguments) {
  // Comes before the handler is installed, so that the machine's handlers are the earlier actions
  // that signals are passed on to.
  JNIEnv* const env = fixtures::StartJavaVmWithClasses();
  InstallCrashHandler(folder);
  // Static, because a lambda that becomes a plain function pointer for JNI can capture nothing.
  static void (*the_crash)() = crash;
  const auto native = [](JNIEnv*, jclass) {
    const NativeCaller caller(CrashInfo::ON_KEY_PRESS);
    the_crash();
  };
  JNINativeMethod method = {const_cast<char*>("crash"), const_cast<char*>("()V"),
                            reinterpret_cast<void*>(+native)};
  env->RegisterNatives(env->FindClass(kJavaProgram), &method, 1);
  fixtures::RunJavaMain(env, kJavaProgram, arguments);
}

TEST_F(CrashHandlerTest, LeavesTheJavaMachineItsSignals) {
  // A call of the native would jump to the null `crash`, so exit code 0 also shows that none was
  // made.
  EXPECT_EXIT(RunJava(folder_.path(), nullptr, {}), testing::ExitedWithCode(0), "");
  EXPECT_EQ(fixtures::ReadFile(path()), "");
}

TEST_F(CrashHandlerTest, RecordsCrashesOfNativesAfterThat) {
  for (const char* const thread : {"main", "other"}) {
    for (void (*const crash)() : {WriteToNull, DamageHeap}) {
      // Otherwise a record from the previous round could pass for this one.
      remove(path().c_str());
      // The Java machine ends the process after a fault.
      EXPECT_EXIT(RunJava(folder_.path(), crash, {thread}), testing::KilledBySignal(SIGABRT), "");
      const CrashInfo record = Record();
      // The record keeps the first signal, although the process dies of SIGABRT in both cases.
      EXPECT_EQ(record.signal(), crash == WriteToNull ? SIGSEGV : SIGABRT) << thread;
      EXPECT_THAT(record.running_natives(), ElementsAre(13)) << thread;
    }
  }
}

}  // namespace
}  // namespace crash
}  // namespace decoder
}  // namespace keyboard
