/*
 * Files and directories for tests, and a limit that makes writes fail. A failed system call or
 * write ends the process through `Require`, but reading a missing file and removing a directory do
 * not. `SharedDirectory` and `FullDisk` act on the whole process, through its environment and its
 * resource limits.
 */
#include "testing/files.h"

#include <signal.h>
#include <stdlib.h>
#include <sys/resource.h>

#include <cerrno>
#include <cstdio>
#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <system_error>

namespace fixtures {
namespace {

constexpr char kSharedDirectory[] = "TEST_SHARED_DIRECTORY";

// The library's own checks would need the library, which some tests load as Java does.
void Require(bool condition, const std::string& what) {
  if (condition) return;
  std::fprintf(stderr, "%s: %s\n", what.c_str(), std::strerror(errno));
  std::abort();
}

}  // namespace

std::string ReadFile(const std::string& path) {
  std::ifstream stream(path, std::ios::binary);
  return {std::istreambuf_iterator<char>(stream), {}};
}

void WriteFile(const std::string& path, std::string_view bytes) {
  std::remove(path.c_str());  // some file systems wait for the disk when a file is overwritten
  std::ofstream stream(path, std::ios::binary);
  stream << bytes;
  // Bytes may still be buffered, so a full disk may show only on closing; the check has to come
  // after it.
  stream.close();
  Require(stream.good(), path);
}

TemporaryDirectory::TemporaryDirectory()
    : path_((std::filesystem::temp_directory_path() / "keyboard-XXXXXX").string()) {
  // `mkdtemp` replaces the six X in place, so `path_` then holds the real name.
  Require(mkdtemp(path_.data()) != nullptr, path_);
}

TemporaryDirectory::~TemporaryDirectory() {
  std::error_code ignored;
  std::filesystem::remove_all(path_, ignored);
}

SharedDirectory::SharedDirectory() {
  // In a child the variable is already set: it takes the path and leaves `own_` empty, so it does
  // not remove the directory of its parent.
  const char* const of_parent = std::getenv(kSharedDirectory);
  path_ = of_parent != nullptr ? of_parent : own_.emplace().path();
  setenv(kSharedDirectory, path_.c_str(), 1);
}

SharedDirectory::~SharedDirectory() { unsetenv(kSharedDirectory); }

FullDisk::FullDisk(size_t bytes) {
  signal(SIGXFSZ, SIG_IGN);  // so that writing fails instead
  rlimit limit;
  Require(getrlimit(RLIMIT_FSIZE, &limit) == 0, "the limit of file sizes");
  // Only the soft limit is lowered, because an ordinary process could not raise the hard one
  // again.
  limit.rlim_cur = bytes;
  Require(setrlimit(RLIMIT_FSIZE, &limit) == 0, "the limit of file sizes");
}

FullDisk::~FullDisk() {
  rlimit limit;
  Require(getrlimit(RLIMIT_FSIZE, &limit) == 0, "the limit of file sizes");
  limit.rlim_cur = limit.rlim_max;
  Require(setrlimit(RLIMIT_FSIZE, &limit) == 0, "the limit of file sizes");
}

}  // namespace fixtures
