#ifndef SPEECH_PORTABLE_MARISA_MARISA_INT_VECTOR_H_
#define SPEECH_PORTABLE_MARISA_MARISA_INT_VECTOR_H_

#include <cstddef>
#include <cstdint>

#include "speech/portable/marisa/marisa_io.h"
#include "speech/portable/marisa/marisa_vector.h"

namespace speech {

// The width that a ByteWidthIntTable needs for a value: 1 to 4.
int BytesRequiredForValue(int32_t value);

// Integers from -1 up with the same number of bytes each, each stored as value + 1: built in
// memory, or used in place in an image.
//
//   uint32  width
//   uint32  0
//   vector of bytes
class ByteWidthIntTable {
 public:
  explicit ByteWidthIntTable(int sizeof_int = 4) : sizeof_int_(sizeof_int) {}

  // Fatal when the value needs more bytes. A negative value becomes -1.
  void Push(int32_t value);
  int32_t Get(size_t i) const;
  size_t Size() const { return bytes_.size() / sizeof_int_; }

  // False when the image does not hold such a table.
  bool Map(MarisaMapper* mapper);
  void Write(MarisaWriter* writer) const;

 private:
  int32_t sizeof_int_;
  MarisaVector<uint8_t> bytes_;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_INT_VECTOR_H_
