/*
 * Asks the system about a path, copied first because a string_view need not end in a null byte.
 */
#include "speech/portable/marisa/file_predicates.h"

#include <sys/stat.h>
#include <unistd.h>

#include <string>

namespace speech {

bool FileExists(std::string_view path) { return access(std::string(path).c_str(), F_OK) == 0; }

bool IsDirectory(std::string_view path) {
  struct stat status;
  // A failed stat counts as no directory; a link to a directory counts as one.
  return stat(std::string(path).c_str(), &status) == 0 && S_ISDIR(status.st_mode);
}

}  // namespace speech
