/*
 * Reads, checksums and replaces whole files, and keeps in memory the bytes that could not be
 * written. A failed WritePersonalFile hands its bytes to SetUnwritten, ReadPersonalFile asks
 * GetUnwritten before the disk, and WriteUnwrittenFiles tries again. The table they share is keyed
 * by true path and guarded by one mutex. Each entry remembers the version of the file it was to
 * replace, and is dropped once the file is seen to have another one.
 */
#include "inputmethod/keyboard/decoder/base/personal-file.h"

#include <dirent.h>
#include <sys/stat.h>

#include <cerrno>
#include <memory>
#include <utility>
#include <vector>

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "base/mutex.h"
#include "base/strings.h"
#include "util/hash/crc.h"

namespace keyboard {
namespace decoder {
namespace {

// Part of the file formats, not a secret.
constexpr char kChecksumPrefix[8] = {'k', 'b', 'd', '-', 'u', 's', 'e', 'r'};

// "/a/b" gives "/a/.", and a bare "b" gives ".", since rfind then returns npos and npos + 1 is 0.
std::string FolderOf(const std::string& path) { return path.substr(0, path.rfind('/') + 1) + "."; }

// Stands for a path whose folder is missing too. SetUnwritten keeps nothing for such a path.
constexpr char kNoFolder[] = "";

// Changes whenever somebody writes, replaces or removes the file. Nothing while it cannot be told.
std::optional<std::string> VersionOf(const std::string& path) {
  // Looks at errno, so it must come right after the stat that failed.
  const auto is_missing = [] { return errno == ENOENT || errno == ENOTDIR; };
  struct stat status;
  if (stat(path.c_str(), &status) == 0) {
    return absl::StrCat(status.st_ino, " ", status.st_size, " ", status.st_mtim.tv_sec, " ",
                        status.st_mtim.tv_nsec);
  }
  if (!is_missing()) return std::nullopt;
  // The folder's number is part of the version, so a missing file in a folder that was made anew
  // counts as a change.
  if (stat(FolderOf(path).c_str(), &status) == 0) return absl::StrCat("none in ", status.st_ino);
  return is_missing() ? std::optional(std::string(kNoFolder)) : std::nullopt;
}

struct CloseFolder {
  void operator()(DIR* folder) const { closedir(folder); }
};

struct UnwrittenFile {
  std::string bytes;
  std::optional<std::string> replaced_version;  // the first that could be told
  // While it is open, no folder that is made in its place gets its number.
  std::unique_ptr<DIR, CloseFolder> folder;
};

// By true path. Never destroyed.
struct UnwrittenFiles {
  static UnwrittenFiles* Get() {
    static UnwrittenFiles* const table = new UnwrittenFiles;
    return table;
  }

  Mutex mutex;  // comes after the locks on paths
  StringMap<UnwrittenFile> by_path ABSL_GUARDED_BY(mutex);
};

// Gives the waiting bytes as long as the file is the one they were to replace, or while that
// cannot be told. If the version was unknown when the entry was made, the first one that can be
// told is adopted here. A missing folder is not adopted, so it leads to the erase below.
std::optional<std::string> GetUnwritten(const std::string& path) {
  const std::string true_path = TruePath(path);
  UnwrittenFiles* const table = UnwrittenFiles::Get();
  MutexLock lock(&table->mutex);
  const auto file = table->by_path.find(true_path);
  if (file == table->by_path.end()) return std::nullopt;
  const std::optional<std::string> version = VersionOf(path);
  std::optional<std::string>& replaced = file->second.replaced_version;
  if (!replaced.has_value() && version != kNoFolder) replaced = version;
  if (!version.has_value() || version == replaced) return file->second.bytes;
  // For good: the file may go again.
  table->by_path.erase(file);
  return std::nullopt;
}

}  // namespace

// The prefix and the bytes are summed as one string. Changing the prefix or a step here makes the
// files already stored fail their check.
uint32_t PersonalFileChecksum(std::string_view bytes) {
  const CRC* const crc = CRC::Default(32, 0);
  uint64_t lo, hi;
  crc->Empty(&lo, &hi);
  crc->Extend(&lo, &hi, kChecksumPrefix, sizeof(kChecksumPrefix));
  crc->Extend(&lo, &hi, bytes.data(), bytes.size());
  crc->Scramble(&lo, &hi);
  return static_cast<uint32_t>(lo);
}

FileReading ReadPersonalFile(const std::string& path, std::string* bytes) {
  if (std::optional<std::string> unwritten = GetUnwritten(path)) {
    *bytes = *std::move(unwritten);
    return FileReading::kDone;
  }
  const FileReading reading = ReadWholeFile(path, bytes);
  if (reading == FileReading::kNotOpened) {
    LOG(ERROR) << "Cannot open fd for " << path << " (" << errno << ")";
  } else if (reading == FileReading::kFailed) {
    LOG(ERROR) << "Failed to read data from '" << path << "'";
  }
  return reading;
}

bool WritePersonalFile(const std::string& path, std::string_view bytes) {
  FileReplacement file(path);
  file.Write(bytes);
  const std::string& temporary = file.temporary_path();
  const FileStep failure = file.Finish();
  // Saved first, because SetUnwritten calls stat and opendir, which may change errno.
  const int error = errno;
  // Runs after Finish, so the version it records is that of the file as the attempt left it.
  // Success removes an entry from an earlier failure.
  SetUnwritten(path, failure == FileStep::kNone ? std::nullopt : std::optional(std::string(bytes)));
  switch (failure) {
    case FileStep::kNone:
      return true;
    case FileStep::kOpen:
      LOG(ERROR) << "Cannot open fd for " << temporary << " (" << error << ")";
      return false;
    case FileStep::kWrite:
    case FileStep::kSync:
    case FileStep::kClose:
      LOG(ERROR) << "Cannot write data to " << temporary << " (written: " << file.bytes_written()
                 << "/" << bytes.size() << ")";
      return false;
    case FileStep::kRename:
      LOG(ERROR) << "Cannot rename " << temporary << " to " << path;
      return false;
    case FileStep::kSyncDirectory:
      LOG(ERROR) << "Failed to fsync parent directory of " << path;
      return false;
  }
  return false;
}

void SetUnwritten(const std::string& path, std::optional<std::string> bytes) {
  const std::string true_path = TruePath(path);
  UnwrittenFile file;
  if (bytes.has_value()) {
    file.bytes = *std::move(bytes);
    // Opened before the version is taken, so that the folder's number cannot pass to another
    // folder in between.
    file.folder.reset(opendir(FolderOf(path).c_str()));
    file.replaced_version = VersionOf(path);
  }
  UnwrittenFiles* const table = UnwrittenFiles::Get();
  MutexLock lock(&table->mutex);
  // The optional still has a value here, though its string was moved out above.
  if (!bytes.has_value() || file.replaced_version == kNoFolder) {
    table->by_path.erase(true_path);
  } else {
    UnwrittenFile& waiting = table->by_path[true_path];
    waiting.bytes = std::move(file.bytes);
    if (!file.replaced_version.has_value()) return;  // that of an earlier attempt holds
    waiting.replaced_version = std::move(file.replaced_version);
    waiting.folder = std::move(file.folder);
  }
}

bool WriteUnwrittenFiles() {
  // The paths are copied and the mutex is released first: locks on paths come before it, and the
  // calls below take it themselves.
  std::vector<std::string> paths;
  {
    UnwrittenFiles* const table = UnwrittenFiles::Get();
    MutexLock lock(&table->mutex);
    for (const auto& [path, file] : table->by_path) paths.push_back(path);
  }
  bool all_written = true;
  for (const std::string& path : paths) {
    const FileLock lock(path);
    // Asked again under the lock, as the entry may have been written or given up since the paths
    // were copied.
    const std::optional<std::string> bytes = GetUnwritten(path);
    // One failure does not stop the loop; the other files still get their attempt.
    if (bytes.has_value()) all_written &= WritePersonalFile(path, *bytes);
  }
  return all_written;
}

}  // namespace decoder
}  // namespace keyboard
