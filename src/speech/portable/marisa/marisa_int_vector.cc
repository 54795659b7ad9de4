/*
 * Stores integers in 1 to 4 bytes each, low byte first, shifted up by one so that -1 becomes 0.
 * Push and Get must use the same width, which Write puts before the bytes and Map reads back.
 */
#include "speech/portable/marisa/marisa_int_vector.h"

#include <cstring>

#include "base/logging.h"

namespace speech {

// The shift by one counts: 254 is stored as 255 and fits one byte, while 255 is stored as 256 and
// needs two.
int BytesRequiredForValue(int32_t value) {
  int bytes = 1;
  if (value < 0) return bytes;
  for (uint32_t stored = uint32_t(value) + 1; stored >= 256; stored >>= 8) ++bytes;
  return bytes;
}

void ByteWidthIntTable::Push(int32_t value) {
  CHECK(BytesRequiredForValue(value) <= sizeof_int_) << "value too large";
  const uint32_t stored = value < 0 ? 0 : uint32_t(value) + 1;
  for (int i = 0; i < sizeof_int_; ++i) bytes_.push_back(stored >> 8 * i);
}

int32_t ByteWidthIntTable::Get(size_t i) const {
  uint32_t stored = 0;
  std::memcpy(&stored, bytes_.bytes().data() + i * sizeof_int_, sizeof_int_);
  return stored - 1;
}

bool ByteWidthIntTable::Map(MarisaMapper* mapper) {
  int32_t width;
  if (!mapper->Read(&width) || width < 1 || width > 4 || !mapper->Skip(4) || !bytes_.Map(mapper)) {
    return false;
  }
  sizeof_int_ = width;
  return bytes_.size() % width == 0;
}

void ByteWidthIntTable::Write(MarisaWriter* writer) const {
  writer->WriteValue(sizeof_int_);
  writer->Pad(4);
  bytes_.Write(writer);
}

}  // namespace speech
