#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "base/files.h"

namespace keyboard {
namespace decoder {

// The files that hold what the keyboard learnt from its user. What fails is in the log.
//
// What could not be written, as on a full disk, waits in memory for the next attempt, and whoever
// reads the path gets it. It is given up when somebody else writes or removes the file meanwhile,
// or when its folder goes.

// Tells a damaged file from a good one, language models apart. Goes over the bytes and a constant
// of the format.
uint32_t PersonalFileChecksum(std::string_view bytes);

// A missing file is nothing unusual: the caller says what it means.
FileReading ReadPersonalFile(const std::string& path, std::string* bytes);

// Afterwards the path has all the bytes, or after a failure what it had before. Hold a FileLock
// where others may write to the path.
bool WritePersonalFile(const std::string& path, std::string_view bytes);

// For who writes such a file in a way of his own, after each attempt and under the same FileLock:
// the bytes that the path still lacks, or nothing when it has them.
void SetUnwritten(const std::string& path, std::optional<std::string> bytes);

// Tries again to write all that waits. False when some of it has to wait on.
bool WriteUnwrittenFiles();

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_
