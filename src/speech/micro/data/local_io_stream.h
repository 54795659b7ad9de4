#ifndef SPEECH_MICRO_DATA_LOCAL_IO_STREAM_H_
#define SPEECH_MICRO_DATA_LOCAL_IO_STREAM_H_

#include <cstdio>
#include <iosfwd>
#include <string>
#include <vector>

#include "speech/micro/data/stream.h"

namespace speech_data {

// Reads a file through a buffer of the given size. A file that cannot be opened ends the process.
class LocalInputStream : public InputStream {
 public:
  LocalInputStream(const std::string& path, size_t buffer_size);
  ~LocalInputStream() override;
  LocalInputStream(const LocalInputStream&) = delete;
  LocalInputStream& operator=(const LocalInputStream&) = delete;

  bool Read(void* destination, size_t size) override;
  uint8_t Peek() override;
  bool Skip(size_t size) override;
  int64_t Tell() override { return consumed_; }
  int64_t BytesLeft() override { return size_ - consumed_; }

 private:
  std::vector<char> buffer_;  // the C library fills it for `fp_`
  std::FILE* const fp_;
  int64_t size_;
  int64_t consumed_ = 0;
};

// The streams below work on a standard stream, which must outlive them.

class StdInputStream : public InputStream {
 public:
  explicit StdInputStream(std::istream* stream);

  bool Read(void* destination, size_t size) override;
  uint8_t Peek() override;
  bool Skip(size_t size) override;
  int64_t Tell() override;
  int64_t BytesLeft() override { return end_ - start_ - Tell(); }

 private:
  std::istream* const stream_;
  const int64_t start_;
  int64_t end_;
};

class StdOutputStream : public OutputStream {
 public:
  explicit StdOutputStream(std::ostream* stream);

  bool Write(const void* source, size_t size) override;
  int64_t Tell() override;

 private:
  std::ostream* const stream_;
  const int64_t start_;
};

}  // namespace speech_data

#endif  // SPEECH_MICRO_DATA_LOCAL_IO_STREAM_H_
