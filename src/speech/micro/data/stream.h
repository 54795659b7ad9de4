#ifndef SPEECH_MICRO_DATA_STREAM_H_
#define SPEECH_MICRO_DATA_STREAM_H_

#include <cstddef>
#include <cstdint>

namespace speech_data {

// Bytes of a network file, read front to back.
class InputStream {
 public:
  virtual ~InputStream() = default;

  // Reads exactly `size` bytes; false when fewer are left.
  virtual bool Read(void* destination, size_t size) = 0;
  // The next byte, which stays unread; 255 when nothing is left.
  virtual uint8_t Peek() = 0;
  virtual bool Skip(size_t size) = 0;
  // Bytes read and skipped since the stream was made.
  virtual int64_t Tell() = 0;
  // For sizes that come from the stream itself: nothing longer than this can follow.
  virtual int64_t BytesLeft() = 0;
};

class OutputStream {
 public:
  virtual ~OutputStream() = default;

  virtual bool Write(const void* source, size_t size) = 0;
  // Bytes written since the stream was made.
  virtual int64_t Tell() = 0;
};

}  // namespace speech_data

#endif  // SPEECH_MICRO_DATA_STREAM_H_
