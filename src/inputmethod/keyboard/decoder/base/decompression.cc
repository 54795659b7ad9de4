#include "inputmethod/keyboard/decoder/base/decompression.h"

#include <fcntl.h>
#include <lzma.h>
#include <unistd.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <vector>

#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kBufferSize = 65536;

struct CloseFile {
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

FstDecompressResponse::DecompressStatus Decompress(std::FILE* in, const std::string& in_path,
                                                   lzma_stream* stream, std::FILE* out) {
  std::vector<uint8_t> in_buffer(kBufferSize), out_buffer(kBufferSize);
  stream->next_out = out_buffer.data();
  stream->avail_out = kBufferSize;
  lzma_action action = LZMA_RUN;
  for (;;) {
    if (stream->avail_in == 0 && action == LZMA_RUN) {
      stream->next_in = in_buffer.data();
      stream->avail_in = std::fread(in_buffer.data(), 1, kBufferSize, in);
      if (std::ferror(in)) {
        LOG(ERROR) << "Cannot read file " << in_path;
        return FstDecompressResponse::DECOMPRESS_READ_ERROR;
      }
      if (stream->avail_in == 0) action = LZMA_FINISH;
    }
    const lzma_ret result = lzma_code(stream, action);
    if (result != LZMA_OK || stream->avail_out == 0) {
      const size_t size = kBufferSize - stream->avail_out;
      if (std::fwrite(out_buffer.data(), 1, size, out) != size) {
        LOG(ERROR) << "Cannot write to output";
        return FstDecompressResponse::DECOMPRESS_WRITE_ERROR;
      }
      stream->next_out = out_buffer.data();
      stream->avail_out = kBufferSize;
    }
    if (result == LZMA_STREAM_END) return FstDecompressResponse::DECOMPRESS_SUCCESS;
    if (result != LZMA_OK) return FstDecompressResponse::DECOMPRESS_DECODER_ERROR;
  }
}

// For a file or a directory.
bool Sync(const std::string& path) {
  const int fd = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (fd < 0) return false;
  const bool synced = fsync(fd) == 0;
  return close(fd) == 0 && synced;
}

bool SyncParentDirectory(const std::string& path) {
  const size_t slash = path.rfind('/');
  return slash == std::string::npos || Sync(slash == 0 ? "/" : path.substr(0, slash));
}

}  // namespace

FstDecompressResponse::DecompressStatus DecompressFile(const std::string& in_path,
                                                       const std::string& out_path) {
  const File in(std::fopen(in_path.c_str(), "rb"));
  if (in == nullptr) {
    LOG(ERROR) << "Cannot read " << in_path;
    LOG(ERROR) << "Frequently, this error will happen because you're trying to "
                  "make portable code read from non-local files.";
    return FstDecompressResponse::DECOMPRESS_CANNOT_READ_INPUT;
  }
  File out(std::fopen(out_path.c_str(), "wb"));
  if (out == nullptr) {
    LOG(ERROR) << "Cannot write to " << out_path;
    return FstDecompressResponse::DECOMPRESS_CANNOT_WRITE_OUTPUT;
  }
  lzma_stream stream = LZMA_STREAM_INIT;
  if (lzma_stream_decoder(&stream, UINT64_MAX, LZMA_CONCATENATED) != LZMA_OK) {
    LOG(ERROR) << "lzma_stream_decoder error";
    return FstDecompressResponse::DECOMPRESS_DECODER_INIT_ERROR;
  }
  const auto status = Decompress(in.get(), in_path, &stream, out.get());
  lzma_end(&stream);
  // The last bytes may reach the disk only now.
  if (std::fclose(out.release()) != 0 && status == FstDecompressResponse::DECOMPRESS_SUCCESS) {
    LOG(ERROR) << "Cannot write to output";
    return FstDecompressResponse::DECOMPRESS_WRITE_ERROR;
  }
  return status;
}

FstDecompressResponse::DecompressStatus DecompressFstLanguageModel(const std::string& path) {
  const std::string temporary = path + ".tmp";
  const auto status = DecompressFile(path, temporary);
  if (status != FstDecompressResponse::DECOMPRESS_SUCCESS) {
    LOG(ERROR) << "Failed to decompress file " << path;
    return status;
  }
  if (!Sync(temporary)) {
    LOG(ERROR) << "Failed to fsync " << temporary;
    return FstDecompressResponse::DECOMPRESS_FSYNC_FAILED;
  }
  if (std::rename(temporary.c_str(), path.c_str()) != 0) {
    LOG(ERROR) << "Failed to move uncompressed file back to " << path;
    return FstDecompressResponse::DECOMPRESS_RENAME_FAILED;
  }
  if (!SyncParentDirectory(path)) {
    LOG(ERROR) << "Failed to fsync parent directory of " << path;
    return FstDecompressResponse::DECOMPRESS_FSYNC_FAILED;
  }
  return status;
}

}  // namespace decoder
}  // namespace keyboard
