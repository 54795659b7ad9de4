/*
 * Frames a payload as a record of checksum, size and bytes, and reads it back, with helpers for
 * the protocol buffer of changes inside a payload. Failures are logged and counted under the
 * caller's error code, then returned as false.
 */
#include "inputmethod/keyboard/lm/triemap/store-record.h"

#include <cstdint>
#include <sstream>

#include "base/logging.h"
#include "inputmethod/keyboard/lm/louds/record-io.h"
#include "util/hash/crc64.h"

namespace keyboard::lm::triemap {
namespace {

bool Fail(std::string_view name, StoreError error, std::string_view what) {
  LOG(ERROR) << "Cannot read " << name << ", " << what;
  RecordStoreError(error);
  return false;
}

}  // namespace

std::string FrameRecord(std::string_view payload) {
  std::ostringstream stream;
  speech::MarisaWriter writer(&stream);
  WriteRecordNumber(&writer, Crc64(payload));
  WriteRecordNumber(&writer, payload.size());
  writer.Write(payload);
  return stream.str();
}

// On failure `bytes` stays where it was. The payload is a view into the same memory, not a copy.
bool ReadRecord(std::string_view name, StoreError error, std::string_view* bytes,
                std::string_view* payload) {
  speech::MarisaMapper mapper(*bytes);
  uint64_t checksum, size;
  if (!ReadRecordNumber(&mapper, &checksum) || !ReadRecordNumber(&mapper, &size) ||
      !mapper.Map(size, payload)) {
    return Fail(name, error, "buffer too small");
  }
  if (Crc64(*payload) != checksum) return Fail(name, error, "checksums do not match");
  // Moves on to whatever follows the record: with 100 bytes given and 30 left in the mapper, 70
  // are dropped.
  bytes->remove_prefix(bytes->size() - mapper.bytes_left());
  return true;
}

bool IsRead(std::string_view name, StoreError error, const speech::MarisaMapper& payload) {
  return payload.bytes_left() == 0 || Fail(name, error, "buffer not fully read");
}

void WriteChanges(const google::protobuf::MessageLite& changes, speech::MarisaWriter* payload) {
  const std::string bytes = changes.SerializeAsString();
  // A serialized message doesn't mark its own end, so the size goes first.
  WriteRecordNumber(payload, bytes.size());
  WriteRecordBlock(payload, bytes);
}

bool ReadChanges(std::string_view name, StoreError error, speech::MarisaMapper* payload,
                 google::protobuf::MessageLite* changes) {
  uint64_t size;
  std::string_view bytes;
  if (!ReadRecordNumber(payload, &size) || !MapRecordBlock(payload, size, &bytes)) {
    LOG(ERROR) << "Cannot read " << name << " proto, buffer too small.";
  } else if (!changes->ParseFromArray(bytes.data(), bytes.size())) {
    LOG(ERROR) << "Error parsing " << name << " proto.";
  } else {
    return true;
  }
  // Both failures above end up here and are counted once.
  RecordStoreError(error);
  return false;
}

}  // namespace keyboard::lm::triemap
