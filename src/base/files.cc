#include "base/files.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <cstdio>
#include <filesystem>
#include <system_error>
#include <utility>

#include "absl/strings/str_cat.h"
#include "base/strings.h"

namespace {

constexpr mode_t kOwnerMode = 0600;
constexpr mode_t kUmaskMode = 0666;
constexpr size_t kChunk = 1 << 16;

bool SyncDirectoryOf(const std::string& path) {
  const size_t slash = path.rfind('/');
  const std::string directory = slash == std::string::npos ? "." : path.substr(0, slash + 1);
  const int fd = open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
  if (fd < 0) return false;
  const bool synced = fsync(fd) == 0;
  return close(fd) == 0 && synced;
}

// The locks that are in use, by path. Never destroyed.
struct FileMutexes {
  static FileMutexes* Get() {
    static FileMutexes* const table = new FileMutexes;
    return table;
  }

  Mutex mutex;  // held only to look at the table
  StringMap<std::shared_ptr<Mutex>> by_path ABSL_GUARDED_BY(mutex);
};

bool IsAt(int fd, const std::string& path) {
  struct stat opened, there;
  return fstat(fd, &opened) == 0 && stat(path.c_str(), &there) == 0 &&
         opened.st_ino == there.st_ino;
}

// Opens a file for one process at a time, and fails while another one writes it. One that the other
// has put in its place by now stays as it is: who has mapped it must not see it shrink.
int OpenAlone(const std::string& path, mode_t mode) {
  for (int attempts = 10;; --attempts) {
    const int fd = open(path.c_str(), O_WRONLY | O_CREAT | O_CLOEXEC, mode);
    if (fd < 0) return fd;
    // Where the file system knows no locks, all write as if they were alone.
    const bool is_taken = flock(fd, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK;
    // Where a file has another number at each look, the last attempt has to do without.
    const bool is_there = attempts == 1 || IsAt(fd, path);
    if (is_there && !is_taken && ftruncate(fd, 0) == 0) return fd;
    close(fd);
    if (is_there) return -1;
  }
}

}  // namespace

bool FileExists(std::string_view path) { return access(std::string(path).c_str(), F_OK) == 0; }

bool IsDirectory(std::string_view path) {
  struct stat status;
  return stat(std::string(path).c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

std::string TruePath(const std::string& path) {
  std::error_code error;
  const std::filesystem::path file = std::filesystem::absolute(path, error);
  if (error) return path;
  const std::filesystem::path folder = std::filesystem::weakly_canonical(file.parent_path(), error);
  return error ? path : (folder / file.filename()).string();
}

FileReading ReadWholeFile(const std::string& path, std::string* bytes) {
  bytes->clear();
  const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (fd < 0) {
    return errno == ENOENT || errno == ENOTDIR ? FileReading::kMissing : FileReading::kNotOpened;
  }
  struct stat status;
  // The byte more is where reading finds the end.
  if (fstat(fd, &status) == 0) bytes->resize(status.st_size + 1);
  ssize_t read_now;
  size_t size = 0;
  do {
    if (size == bytes->size()) bytes->resize(2 * size + kChunk);
    read_now = read(fd, &(*bytes)[size], bytes->size() - size);
    if (read_now > 0) size += read_now;
  } while (read_now > 0 || (read_now < 0 && errno == EINTR));
  close(fd);
  bytes->resize(read_now == 0 ? size : 0);
  return read_now == 0 ? FileReading::kDone : FileReading::kFailed;
}

FileReplacement::FileReplacement(std::string_view path, FileAccess access)
    : path_(path),
      temporary_(absl::StrCat(Sv(path), ".tmp")),
      fd_(OpenAlone(temporary_, access == FileAccess::kOwnerOnly ? kOwnerMode : kUmaskMode)),
      temporary_exists_(fd_ >= 0) {
  // A file that was left there keeps the mode it had.
  if (fd_ < 0 || (access == FileAccess::kOwnerOnly && fchmod(fd_, kOwnerMode) != 0)) {
    Fail(FileStep::kOpen);
  }
}

FileReplacement::~FileReplacement() {
  if (temporary_exists_) std::remove(temporary_.c_str());
  if (fd_ >= 0) close(fd_);
}

bool FileReplacement::Fail(FileStep step) {
  if (failure_ == FileStep::kNone) failure_ = step;
  return false;
}

bool FileReplacement::Write(std::string_view bytes) {
  if (failure_ != FileStep::kNone) return false;
  while (!bytes.empty()) {
    const ssize_t written = write(fd_, bytes.data(), bytes.size());
    if (written < 0 && errno != EINTR) return Fail(FileStep::kWrite);
    if (written <= 0) continue;
    bytes.remove_prefix(written);
    bytes_written_ += written;
  }
  return true;
}

FileStep FileReplacement::Finish() {
  if (failure_ != FileStep::kNone) return failure_;
  if (fsync(fd_) != 0) Fail(FileStep::kSync);
  // Some file systems tell only at a close that the disk is full. The file itself stays open, for
  // it is locked until it is in its place. Where no descriptor is left for a copy, the sync has to
  // do.
  const int copy = fcntl(fd_, F_DUPFD_CLOEXEC, 0);
  if (copy >= 0 && close(copy) != 0) Fail(FileStep::kClose);
  if (failure_ != FileStep::kNone) return failure_;
  if (std::rename(temporary_.c_str(), path_.c_str()) != 0) {
    Fail(FileStep::kRename);
    return failure_;
  }
  temporary_exists_ = false;
  close(std::exchange(fd_, -1));  // it may be the one that the directory needs
  if (!SyncDirectoryOf(path_)) Fail(FileStep::kSyncDirectory);
  return failure_;
}

FileStep ReplaceFile(std::string_view path, std::string_view bytes, FileAccess access) {
  FileReplacement file(path, access);
  file.Write(bytes);
  return file.Finish();
}

FileLock::FileLock(const std::string& path) : path_(TruePath(path)) {
  FileMutexes* const table = FileMutexes::Get();
  {
    MutexLock lock(&table->mutex);
    std::shared_ptr<Mutex>& entry = table->by_path[path_];
    if (entry == nullptr) entry = std::make_shared<Mutex>();
    mutex_ = entry;
  }
  mutex_->Lock();
}

FileLock::~FileLock() {
  mutex_->Unlock();
  FileMutexes* const table = FileMutexes::Get();
  MutexLock lock(&table->mutex);
  mutex_.reset();
  const auto entry = table->by_path.find(path_);
  if (entry->second.use_count() == 1) table->by_path.erase(entry);
}
