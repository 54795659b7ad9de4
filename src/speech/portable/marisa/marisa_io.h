#ifndef SPEECH_PORTABLE_MARISA_MARISA_IO_H_
#define SPEECH_PORTABLE_MARISA_MARISA_IO_H_

#include <cstddef>
#include <cstdint>
#include <cstring>
#include <ostream>
#include <sstream>
#include <string>
#include <string_view>

namespace speech {

// Walks over an image in memory, from which tries and vectors are used in place. The memory must
// outlive them.
class MarisaMapper {
 public:
  explicit MarisaMapper(std::string_view image) : rest_(image) {}
  MarisaMapper(const void* data, size_t size) : rest_(static_cast<const char*>(data), size) {}

  // Steps over the next `size` bytes. False, without a step, when fewer are left. Images hold sizes
  // of 64 bits: with fewer, a damaged one could seem small on some phones.
  bool Map(uint64_t size, std::string_view* bytes) {
    if (size > rest_.size()) return false;
    *bytes = rest_.substr(0, size);
    rest_.remove_prefix(size);
    return true;
  }
  bool Skip(uint64_t size) {
    std::string_view skipped;
    return Map(size, &skipped);
  }

  template <typename T>
  bool Read(T* value) {
    std::string_view bytes;
    if (!Map(sizeof *value, &bytes)) return false;
    std::memcpy(value, bytes.data(), sizeof *value);
    return true;
  }

  size_t bytes_left() const { return rest_.size(); }

 private:
  std::string_view rest_;
};

// Writes the images that MarisaMapper walks over. Failures show in the stream.
class MarisaWriter {
 public:
  explicit MarisaWriter(std::ostream* stream) : stream_(*stream) {}

  void Write(std::string_view bytes) { stream_.write(bytes.data(), bytes.size()); }
  template <typename T>
  void WriteValue(const T& value) {
    Write({reinterpret_cast<const char*>(&value), sizeof value});
  }
  void Pad(size_t size) {
    while (size-- > 0) stream_.put(0);
  }

 private:
  std::ostream& stream_;
};

// What `part`, a trie or a vector, writes.
template <typename T>
std::string ImageOf(const T& part) {
  std::ostringstream stream;
  MarisaWriter writer(&stream);
  part.Write(&writer);
  return stream.str();
}

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_IO_H_
