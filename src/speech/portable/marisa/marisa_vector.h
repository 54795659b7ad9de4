#ifndef SPEECH_PORTABLE_MARISA_MARISA_VECTOR_H_
#define SPEECH_PORTABLE_MARISA_MARISA_VECTOR_H_

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <string_view>
#include <type_traits>
#include <vector>

#include "base/logging.h"
#include "speech/portable/marisa/marisa_io.h"

namespace speech {

// A vector in the serialised form of the trie library: built in memory, or used in place in an
// image, which it then only reads.
//
//   uint64  number of bytes
//   T...    elements
//   zeros   up to a multiple of 8 bytes
template <typename T>
class MarisaVector {
  static_assert(std::is_trivially_copyable_v<T>);

 public:
  size_t size() const { return bytes().size() / sizeof(T); }
  bool empty() const { return bytes().empty(); }

  T operator[](size_t i) const {
    T value;
    std::memcpy(&value, bytes().data() + i * sizeof(T), sizeof(T));  // may lie at any address
    return value;
  }

  std::string_view bytes() const {
    if (mapped_.data() != nullptr) return mapped_;
    return {reinterpret_cast<const char*>(elements_.data()), elements_.size() * sizeof(T)};
  }

  // The elements of a vector that was not mapped.
  std::vector<T>& elements() {
    DCHECK(mapped_.data() == nullptr);
    return elements_;
  }
  void push_back(T value) { elements().push_back(value); }
  void reserve(size_t size) { elements().reserve(size); }

  // False when the image does not hold such a vector.
  bool Map(MarisaMapper* mapper) {
    uint64_t size;
    return mapper->Read(&size) && size % sizeof(T) == 0 && mapper->Map(size, &mapped_) &&
           mapper->Skip(Padding(size));
  }
  void Write(MarisaWriter* writer) const {
    writer->WriteValue<uint64_t>(bytes().size());
    writer->Write(bytes());
    writer->Pad(Padding(bytes().size()));
  }

 private:
  static size_t Padding(size_t size) { return -size % 8; }

  std::vector<T> elements_;
  std::string_view mapped_;  // takes the place of `elements_` unless null
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_VECTOR_H_
