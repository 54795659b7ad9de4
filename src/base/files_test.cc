/*
 * Checks reading, replacing, naming and locking of files against a real file system. Most tests
 * work in a temporary directory of their own and compare what a path holds after ReplaceFile has
 * succeeded, failed or been killed. Some fork writers that loop until SIGKILL, so a child never
 * runs the rest of its test. The umask and the limit on descriptors belong to the whole process,
 * so the tests that change them put them back.
 */
#include "base/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <thread>
#include <vector>

#include "testing/files.h"

namespace {

using fixtures::ReadFile;
using fixtures::WriteFile;

// Gives the permission bits alone, without the file type, and 0 for a missing file, which matches
// none of the modes expected below.
mode_t ModeOf(const std::string& path) {
  struct stat status;
  return stat(path.c_str(), &status) == 0 ? status.st_mode & 0777 : 0;
}

TEST(FilesTest, TellsFilesFromDirectories) {
  EXPECT_TRUE(FileExists(TEST_DATA));
  EXPECT_TRUE(IsDirectory(TEST_DATA));
  EXPECT_TRUE(FileExists(TEST_DATA "/marisa-0.1.5/words.img"));
  EXPECT_FALSE(IsDirectory(TEST_DATA "/marisa-0.1.5/words.img"));
  EXPECT_FALSE(FileExists(TEST_DATA "/none"));
  EXPECT_FALSE(IsDirectory(TEST_DATA "/none"));
}

TEST(FilesTest, ReadsWholeFilesAndTellsMissingFromUnreadable) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  std::string bytes = "old";
  EXPECT_EQ(ReadWholeFile(path, &bytes), FileReading::kMissing);
  EXPECT_EQ(bytes, "");
  // 65536 is kChunk, by which the buffer of ReadWholeFile grows when the size from fstat is not
  // enough. Size 0 shows that an empty file is not taken for a missing one.
  for (const size_t size : {0, 1, 65535, 65536, 65537, 1000000}) {
    const std::string written(size, 'x');
    WriteFile(path, written);
    EXPECT_EQ(ReadWholeFile(path, &bytes), FileReading::kDone);
    EXPECT_EQ(bytes, written) << size;
  }
  // `path` is a plain file, so nothing can lie below it: open fails with ENOTDIR, which counts as
  // missing. A directory can be opened for reading, but read fails on it.
  EXPECT_EQ(ReadWholeFile(path + "/below", &bytes), FileReading::kMissing);
  EXPECT_EQ(ReadWholeFile(directory.path(), &bytes), FileReading::kFailed);
}

TEST(FilesTest, LeavesTheOldFileOnEveryFullDisk) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  WriteFile(path, "old bytes");
  const std::string bytes = "all the new bytes";
  // The new bytes are 17 long, so the rooms 0 to 16 all fall short. Each `disk` lives for one
  // turn, and the replacement after the loop runs without one.
  for (size_t room = 0; room < bytes.size(); ++room) {
    const fixtures::FullDisk disk(room);
    ASSERT_EQ(ReplaceFile(path, bytes), FileStep::kWrite) << room;
    ASSERT_EQ(ReadFile(path), "old bytes") << room;
    ASSERT_FALSE(FileExists(path + ".tmp")) << room;
  }
  EXPECT_EQ(ReplaceFile(path, bytes), FileStep::kNone);
  EXPECT_EQ(ReadFile(path), bytes);
}

TEST(FilesTest, AKilledWriterLeavesOneWholeVersion) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  // The versions differ in letter and in length, so a file that is cut short or mixed equals
  // neither.
  const std::string versions[] = {std::string(300000, 'a'), std::string(200000, 'b')};
  ASSERT_EQ(ReplaceFile(path, versions[0]), FileStep::kNone);
  for (int i = 0; i < 30; ++i) {
    const pid_t writer = fork();
    if (writer == 0) {
      for (int turn = 0;; ++turn) ReplaceFile(path, versions[turn % 2]);
    }
    // The waits grow from 100 to 10859 microseconds, so that the kill hits different steps of the
    // writing.
    usleep(100 + 371 * i);
    // No destructor runs after SIGKILL, so a ".tmp" may stay behind; the next writer opens and
    // empties it.
    kill(writer, SIGKILL);
    // Once the writer is gone it can rename nothing more, and its lock on the temporary file is
    // free for the next one.
    waitpid(writer, nullptr, 0);
    const std::string bytes = ReadFile(path);
    ASSERT_TRUE(bytes == versions[0] || bytes == versions[1]) << bytes.size();
  }
}

TEST(FilesTest, ProcessesThatWriteAtOnceCutNoFileInItsPlace) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  const std::string bytes(100000, 'a');
  ASSERT_EQ(ReplaceFile(path, bytes), FileStep::kNone);
  std::vector<pid_t> writers;
  for (int i = 0; i < 4; ++i) {
    writers.push_back(fork());
    while (writers.back() == 0) ReplaceFile(path, bytes);
  }
  size_t shortest = bytes.size();
  for (int i = 0; i < 3000; ++i) {
    // The descriptor stays with the file it opened, even after another takes the path. If a writer
    // emptied that file, believing it still to be the temporary one, one of the ten looks could
    // see it shrink; IsAt in OpenAlone prevents this.
    const int fd = open(path.c_str(), O_RDONLY);
    for (int look = 0; look < 10; ++look) {
      struct stat status;
      if (fstat(fd, &status) == 0) shortest = std::min<size_t>(shortest, status.st_size);
    }
    close(fd);
  }
  for (const pid_t writer : writers) {
    kill(writer, SIGKILL);
    waitpid(writer, nullptr, 0);
  }
  EXPECT_EQ(shortest, bytes.size());
}

TEST(FilesTest, WritesWithTheLastFileDescriptor) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  rlimit before;
  ASSERT_EQ(getrlimit(RLIMIT_NOFILE, &before), 0);
  const int last = open("/dev/null", O_RDONLY);  // the lowest number that is free
  close(last);
  // Descriptors run from 0 to the limit less one, and all below `last` are taken, so only `last`
  // can be opened.
  const rlimit one_left = {static_cast<rlim_t>(last) + 1, before.rlim_max};
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &one_left), 0);
  // The temporary file takes the one descriptor. Finish then does without the copy for its trial
  // close, and closes the file before it opens the directory to sync it.
  const FileStep failure = ReplaceFile(path, "bytes");
  ASSERT_EQ(setrlimit(RLIMIT_NOFILE, &before), 0);
  EXPECT_EQ(failure, FileStep::kNone);
  EXPECT_EQ(ReadFile(path), "bytes");
}

TEST(FilesTest, SaysWhichStepFailed) {
  const fixtures::TemporaryDirectory directory;
  EXPECT_EQ(ReplaceFile(directory.path() + "/none/file", ""), FileStep::kOpen);
  const std::string taken = directory.path() + "/taken";
  std::filesystem::create_directory(taken);
  // A file cannot be renamed over a directory. The temporary file exists by then, and the
  // destructor has to remove it.
  EXPECT_EQ(ReplaceFile(taken, ""), FileStep::kRename);
  EXPECT_FALSE(FileExists(taken + ".tmp"));
}

TEST(FilesTest, ShowsPersonalFilesToTheirOwnerOnly) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/file";
  // With no bits masked, files show the mode they were asked for; a umask of 022 would turn 0666
  // into 0644.
  const mode_t umask_before = umask(0);
  // open leaves the mode of an existing file alone, so 0600 can only come from the fchmod. The
  // longer text would show at the end of "secret" if the file were not emptied.
  WriteFile(path + ".tmp", "left over, and longer");
  ASSERT_EQ(ModeOf(path + ".tmp"), 0666u);
  EXPECT_EQ(ReplaceFile(path, "secret"), FileStep::kNone);
  EXPECT_EQ(ModeOf(path), 0600u);
  EXPECT_EQ(ReadFile(path), "secret");
  EXPECT_EQ(ReplaceFile(path, "model", FileAccess::kByUmask), FileStep::kNone);
  EXPECT_EQ(ModeOf(path), 0666u);
  umask(umask_before);
}

TEST(FilesTest, NamesEachFileInOneWay) {
  const fixtures::TemporaryDirectory directory;
  const std::string folder = TruePath(directory.path());
  // The link leads to the folder it lies in, so it can be followed any number of times.
  std::filesystem::create_directory_symlink(".", directory.path() + "/link");
  for (const char* path : {"/file", "/link/file", "/./file", "/link//./link/file"}) {
    EXPECT_EQ(TruePath(directory.path() + path), folder + "/file") << path;
  }
  EXPECT_EQ(TruePath("file"), TruePath("./file"));
}

TEST(FilesTest, LocksEachPathForItself) {
  // Held throughout: if all paths shared one lock, the threads below would wait forever.
  const FileLock other("a path");
  // Plain integers, guarded by the FileLock alone. Four threads of 1000 turns make 4000 only if no
  // two are inside at once.
  int inside = 0, turns = 0;
  std::vector<std::thread> threads;
  for (int i = 0; i < 4; ++i) {
    threads.emplace_back([&] {
      for (int turn = 0; turn < 1000; ++turn) {
        const FileLock lock("another path");
        EXPECT_EQ(++inside, 1);
        ++turns;
        --inside;
      }
    });
  }
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(turns, 4000);
}

}  // namespace
