#ifndef SPEECH_PORTABLE_MARISA_FILE_PREDICATES_H_
#define SPEECH_PORTABLE_MARISA_FILE_PREDICATES_H_

#include <string_view>

namespace speech {

// Both follow symbolic links.
bool FileExists(std::string_view path);
bool IsDirectory(std::string_view path);

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_FILE_PREDICATES_H_
