/*
 * Wraps a serialized message in a magic number and a checksum, and takes it apart again. Save
 * builds the whole file in memory and passes it to WritePersonalFile under a FileLock. Load checks
 * size, magic number and checksum in that order before it parses, and reports a file that fails
 * any of them as missing.
 */
#include "inputmethod/keyboard/decoder/base/proto-store.h"

#include <google/protobuf/message_lite.h>

#include <ios>
#include <string_view>

#include "base/logging.h"
#include "inputmethod/keyboard/decoder/base/personal-file.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kNumberSize = 4;
constexpr size_t kMinFileSize = 2 * kNumberSize;

std::string BigEndian(uint32_t number) {
  std::string bytes;
  // The cast keeps the lowest 8 bits: 0xd77ecd89 >> 16 is 0xd77e, which gives the byte 0x7e.
  for (int shift = 24; shift >= 0; shift -= 8) bytes += static_cast<char>(number >> shift);
  return bytes;
}

uint32_t ReadBigEndian(std::string_view bytes) {
  uint32_t number = 0;
  // Without the cast a signed char such as 0x89 would be extended with ones and overwrite the
  // bytes read before it.
  for (const char byte : bytes) number = number << 8 | static_cast<uint8_t>(byte);
  return number;
}

std::string Reversed(std::string_view bytes) { return {bytes.rbegin(), bytes.rend()}; }

}  // namespace

FileReading ProtoStore::Load(const std::string& path,
                             google::protobuf::MessageLite* message) const {
  // Comes first, so that each early return leaves the message empty.
  message->Clear();
  std::string file;
  const FileReading reading = ReadPersonalFile(path, &file);
  if (reading == FileReading::kMissing) {
    LOG(INFO) << "File not found: '" << path << "'.\n"
              << "(This might be OK for example when a language is being"
              << " loaded for the first time.)";
  }
  if (reading != FileReading::kDone) return reading;
  // Must precede the slicing: for a shorter file, size minus kMinFileSize would wrap around.
  if (file.size() < kMinFileSize) {
    LOG(ERROR) << "The storage file is too small: " << file.size();
    return FileReading::kMissing;
  }
  const std::string_view bytes = file;
  const uint32_t magic = ReadBigEndian(bytes.substr(0, kNumberSize));
  if (magic != magic_) {
    LOG(ERROR) << "Magic value differs " << path << " (got: " << std::hex << magic
               << ", wanted: " << magic_ << ")";
    return FileReading::kMissing;
  }
  // Of a file of 20 bytes these are the 12 from offset 4 on.
  const std::string_view content = bytes.substr(kNumberSize, bytes.size() - kMinFileSize);
  const uint32_t stored = ReadBigEndian(Reversed(bytes.substr(bytes.size() - kNumberSize)));
  const uint32_t computed = PersonalFileChecksum(content);
  if (computed != stored) {
    LOG(ERROR) << "Checksum value differs " << path << " (got: " << std::hex << computed
               << ", wanted: " << stored << ")";
    return FileReading::kMissing;
  }
  if (!message->ParseFromArray(content.data(), static_cast<int>(content.size()))) {
    LOG(ERROR) << "Failed to parse data from " << path;
    // A failed parse may leave some fields filled.
    message->Clear();
    return FileReading::kMissing;
  }
  LOG(INFO) << "Loaded successfully: '" << path << "'";
  return FileReading::kDone;
}

bool ProtoStore::Save(const std::string& path, const google::protobuf::MessageLite& message) const {
  std::string content;
  // Done before the lock and the write, so a message that cannot be serialized leaves the file and
  // any waiting bytes alone.
  if (!message.SerializeToString(&content)) {
    LOG(ERROR) << "Serializing message failed. " << message.ByteSizeLong();
    return false;
  }
  const std::string checksum = Reversed(BigEndian(PersonalFileChecksum(content)));
  const FileLock lock(path);
  // False even though the bytes may now wait in memory, where the next Load of this path finds
  // them.
  if (!WritePersonalFile(path, BigEndian(magic_) + content + checksum)) return false;
  LOG(INFO) << "Saved successfully: '" << path << "'";
  return true;
}

}  // namespace decoder
}  // namespace keyboard
