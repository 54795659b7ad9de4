/*
 * Backs the byte streams with a C file or a C++ standard stream. The file stream counts its
 * position itself as bytes are read or skipped, whereas the standard ones ask the stream and
 * subtract where it stood at construction. Both input streams learn their size by seeking to the
 * end and back once.
 */
#include "speech/micro/data/local_io_stream.h"

#include <cerrno>
#include <istream>
#include <ostream>

#include "base/logging.h"

namespace speech_data {

LocalInputStream::LocalInputStream(const std::string& path, size_t buffer_size)
    : buffer_(buffer_size), fp_(std::fopen(path.c_str(), "rb")) {
  CHECK(fp_ != nullptr) << "Failed to open " << path << " for read: Error " << errno;
  // Must come before any other operation on the file. An empty buffer turns buffering off.
  std::setvbuf(fp_, buffer_.data(), buffer_.empty() ? _IONBF : _IOFBF, buffer_.size());
  fseeko(fp_, 0, SEEK_END);
  size_ = ftello(fp_);
  std::rewind(fp_);
}

// The body runs before `buffer_` is destroyed, which the C library may use until the close.
LocalInputStream::~LocalInputStream() { std::fclose(fp_); }

bool LocalInputStream::Read(void* destination, size_t size) {
  const size_t read = std::fread(destination, 1, size, fp_);
  // A short read still counts what arrived: asking for 5 bytes with 3 left adds 3.
  consumed_ += read;
  return read == size;
}

uint8_t LocalInputStream::Peek() {
  return static_cast<uint8_t>(std::ungetc(std::getc(fp_), fp_));  // EOF stays EOF and reads as 255
}

bool LocalInputStream::Skip(size_t size) {
  if (fseeko(fp_, size, SEEK_CUR) != 0) return false;
  consumed_ += size;
  return true;
}

StdInputStream::StdInputStream(std::istream* stream) : stream_(stream), start_(stream->tellg()) {
  stream->seekg(0, std::ios::end);
  end_ = stream->tellg();
  stream->seekg(start_);
}

bool StdInputStream::Read(void* destination, size_t size) {
  return stream_->read(static_cast<char*>(destination), size).good();
}

uint8_t StdInputStream::Peek() { return static_cast<uint8_t>(stream_->peek()); }

bool StdInputStream::Skip(size_t size) { return stream_->ignore(size).good(); }

int64_t StdInputStream::Tell() { return stream_->tellg() - start_; }

StdOutputStream::StdOutputStream(std::ostream* stream) : stream_(stream), start_(stream->tellp()) {}

bool StdOutputStream::Write(const void* source, size_t size) {
  return !stream_->write(static_cast<const char*>(source), size).fail();
}

int64_t StdOutputStream::Tell() { return stream_->tellp() - start_; }

}  // namespace speech_data
