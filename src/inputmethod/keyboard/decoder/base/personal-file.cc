#include "inputmethod/keyboard/decoder/base/personal-file.h"

#include <cerrno>

#include "base/logging.h"
#include "util/hash/crc.h"

namespace keyboard {
namespace decoder {
namespace {

// Part of the file formats, not a secret.
constexpr char kChecksumPrefix[8] = {'k', 'b', 'd', '-', 'u', 's', 'e', 'r'};

}  // namespace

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
  switch (file.Finish()) {
    case FileStep::kNone:
      return true;
    case FileStep::kOpen:
      LOG(ERROR) << "Cannot open fd for " << temporary << " (" << errno << ")";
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

}  // namespace decoder
}  // namespace keyboard
