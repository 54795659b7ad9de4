#ifndef TESTING_FILES_H_
#define TESTING_FILES_H_

#include <optional>
#include <string>
#include <string_view>

namespace fixtures {

// The bytes of a file; empty when there is none.
std::string ReadFile(const std::string& path);
void WriteFile(const std::string& path, std::string_view bytes);

// A new directory for temporary files, removed with all that it holds at the end.
class TemporaryDirectory {
 public:
  TemporaryDirectory();
  ~TemporaryDirectory();
  TemporaryDirectory(const TemporaryDirectory&) = delete;
  TemporaryDirectory& operator=(const TemporaryDirectory&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::string path_;
};

// A temporary directory that a test shares with the processes of its death tests. One at a time.
class SharedDirectory {
 public:
  SharedDirectory();
  ~SharedDirectory();
  SharedDirectory(const SharedDirectory&) = delete;
  SharedDirectory& operator=(const SharedDirectory&) = delete;

  const std::string& path() const { return path_; }

 private:
  std::optional<TemporaryDirectory> own_;  // none in a child
  std::string path_;
};

// While it lives, no file of this process can grow beyond a number of bytes, as when a disk is
// full. Child processes take the limit with them.
class FullDisk {
 public:
  explicit FullDisk(size_t bytes);
  ~FullDisk();
  FullDisk(const FullDisk&) = delete;
  FullDisk& operator=(const FullDisk&) = delete;
};

}  // namespace fixtures

#endif  // TESTING_FILES_H_
