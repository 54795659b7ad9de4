#ifndef BASE_FILES_H_
#define BASE_FILES_H_

#include <memory>
#include <string>
#include <string_view>

#include "base/mutex.h"

// Both follow symbolic links.
bool FileExists(std::string_view path);
bool IsDirectory(std::string_view path);

// Names a file in one way, whatever links and detours lead to its folder.
std::string TruePath(const std::string& path);

// Reading

// Who keeps a user's data starts anew where there is no file, but neither starts anew nor writes
// over a file that is there and cannot be read just now.
enum class FileReading {
  kDone,
  kMissing,
  kNotOpened,  // though it is there
  kFailed,
};

// `bytes` holds the whole file, or nothing unless the answer is kDone.
FileReading ReadWholeFile(const std::string& path, std::string* bytes);

// Writing

enum class FileAccess {
  kOwnerOnly,  // for personal data
  kByUmask,    // as the process makes its files
};

// The steps of writing a file; in answers, the one that failed.
enum class FileStep { kNone, kOpen, kWrite, kSync, kClose, kRename, kSyncDirectory };

// Writes a file so that its path holds all of it or what was there before, whatever fails. The
// bytes go to the path with ".tmp" behind it; once they are on the disk, that file takes the
// other's place. Logs nothing: callers know what the file means.
//
// One writer a path at a time: where there may be others, hold a FileLock. While another process
// writes the file, it can't be opened.
class FileReplacement {
 public:
  explicit FileReplacement(std::string_view path, FileAccess access = FileAccess::kOwnerOnly);
  // Removes what was not put in its place.
  ~FileReplacement();
  FileReplacement(const FileReplacement&) = delete;
  FileReplacement& operator=(const FileReplacement&) = delete;

  // False from the first failure on.
  bool Write(std::string_view bytes);

  // Puts the file in its place, unless a step has failed. Call once, last. Only after
  // kSyncDirectory is the new file there in spite of the failure, maybe not for good.
  FileStep Finish();

  FileStep failure() const { return failure_; }
  size_t bytes_written() const { return bytes_written_; }
  const std::string& temporary_path() const { return temporary_; }

 private:
  bool Fail(FileStep step);

  const std::string path_;
  const std::string temporary_;
  int fd_;  // while it is open, no other process writes there
  bool temporary_exists_;
  size_t bytes_written_ = 0;
  FileStep failure_ = FileStep::kNone;
};

// Replaces a file whose new bytes are all at hand.
FileStep ReplaceFile(std::string_view path, std::string_view bytes,
                     FileAccess access = FileAccess::kOwnerOnly);

// Locks

// Keeps the users of one file apart, whatever object they work for and whatever path leads them
// there: only one FileLock on a file is held at a time in the process. Hold it across a write and
// the reading back. Comes after the locks of the objects that read and write.
class FileLock {
 public:
  explicit FileLock(const std::string& path);
  ~FileLock();
  FileLock(const FileLock&) = delete;
  FileLock& operator=(const FileLock&) = delete;

 private:
  const std::string path_;
  std::shared_ptr<Mutex> mutex_;
};

#endif  // BASE_FILES_H_
