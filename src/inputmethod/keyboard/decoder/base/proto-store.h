#ifndef INPUTMETHOD_KEYBOARD_DECODER_BASE_PROTO_STORE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_BASE_PROTO_STORE_H_

#include <cstdint>
#include <string>

#include "base/files.h"

namespace google::protobuf {
class MessageLite;
}  // namespace google::protobuf

namespace keyboard {
namespace decoder {

// Keeps one message a file, with a number that tells whose file it is:
//
//   bytes     content
//   4         magic number, big-endian
//   n         the message
//   4         checksum of the message, little-endian
class ProtoStore {
 public:
  explicit ProtoStore(uint32_t magic) : magic_(magic) {}

  // The message is empty unless there is a good file. One that holds no such message counts as
  // missing: it may be written over.
  FileReading Load(const std::string& path, google::protobuf::MessageLite* message) const;

  // After a failure the old file stays.
  bool Save(const std::string& path, const google::protobuf::MessageLite& message) const;

 private:
  const uint32_t magic_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_BASE_PROTO_STORE_H_
