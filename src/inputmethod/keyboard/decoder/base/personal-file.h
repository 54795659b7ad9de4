#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_

#include <cstdint>
#include <string>
#include <string_view>

#include "base/files.h"

namespace keyboard {
namespace decoder {

// The small files that hold what the keyboard learnt from its user, apart from language models.
// What fails is in the log.

// Tells a damaged file from a good one. Goes over the bytes and a constant of the format.
uint32_t PersonalFileChecksum(std::string_view bytes);

// A missing file is nothing unusual: the caller says what it means.
FileReading ReadPersonalFile(const std::string& path, std::string* bytes);

// Afterwards the path has all the bytes, or after a failure what it had before. Hold a FileLock
// where others may write to the path.
bool WritePersonalFile(const std::string& path, std::string_view bytes);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_PERSONAL_FILE_H_
