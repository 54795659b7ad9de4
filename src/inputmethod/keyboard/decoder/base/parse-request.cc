#include "inputmethod/keyboard/decoder/base/parse-request.h"

#include <cstdint>
#include <memory>

#include "base/logging.h"
#include "google/protobuf/io/coded_stream.h"
#include "google/protobuf/wire_format_lite.h"

namespace keyboard {
namespace decoder {
namespace {

using google::protobuf::MessageLite;

// The length of the fields before the first one that `type` cannot read.
int WholeFieldsLength(std::string_view bytes, const MessageLite& type) {
  const std::unique_ptr<MessageLite> field(type.New());
  google::protobuf::io::CodedInputStream input(reinterpret_cast<const uint8_t*>(bytes.data()),
                                               static_cast<int>(bytes.size()));
  int end = 0;
  while (const uint32_t tag = input.ReadTag()) {
    if (!google::protobuf::internal::WireFormatLite::SkipField(&input, tag)) break;
    const int next = input.CurrentPosition();
    if (!field->ParsePartialFromArray(bytes.data() + end, next - end)) break;
    end = next;
  }
  return end;
}

}  // namespace

bool ParseRequest(std::string_view bytes, MessageLite* request) {
  const int size = static_cast<int>(bytes.size());
  if (request->ParsePartialFromArray(bytes.data(), size)) return true;
  // The parser leaves the broken field half filled: half a path, half a word.
  const int whole = WholeFieldsLength(bytes, *request);
  request->ParsePartialFromArray(bytes.data(), whole);
  LOG(ERROR) << "Malformed " << request->GetTypeName() << ": read " << whole << " of " << size
             << " bytes";
  return false;
}

}  // namespace decoder
}  // namespace keyboard
