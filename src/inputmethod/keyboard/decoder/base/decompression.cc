/*
 * Unpacks xz files with liblzma, either to a second path or in place. Both entry points use the
 * same loop, which reads the packed file in blocks, decodes them and hands the output to a Sink.
 * DecompressFile writes straight to its output file, while DecompressFstLanguageModel takes a
 * lock, writes to a FileReplacement and calls Finish only after everything is decoded.
 */
#include "inputmethod/keyboard/decoder/base/decompression.h"

#include <lzma.h>

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string_view>
#include <vector>

#include "absl/functional/function_ref.h"
#include "base/files.h"
#include "base/logging.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kBufferSize = 65536;

struct CloseFile {
  // Drops the result of fclose, so DecompressFile closes its output by hand to notice a late write
  // error.
  void operator()(std::FILE* file) const { std::fclose(file); }
};
using File = std::unique_ptr<std::FILE, CloseFile>;

using DecompressStatus = FstDecompressResponse::DecompressStatus;
using Sink = absl::FunctionRef<bool(std::string_view)>;

DecompressStatus Decompress(std::FILE* in, const std::string& in_path, lzma_stream* stream,
                            Sink write) {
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
      // An empty read without an error is the end of the file. LZMA_FINISH tells the decoder so;
      // with LZMA_CONCATENATED it reports the end of the stream only then, and a file cut short
      // ends in a decoder error.
      if (stream->avail_in == 0) action = LZMA_FINISH;
    }
    const lzma_ret result = lzma_code(stream, action);
    // Output is passed on when the buffer is full or decoding has stopped, so bytes decoded before
    // an error are written too. With 60000 of the 65536 bytes still free, 5536 are written.
    if (result != LZMA_OK || stream->avail_out == 0) {
      const size_t size = kBufferSize - stream->avail_out;
      if (!write({reinterpret_cast<const char*>(out_buffer.data()), size})) {
        LOG(ERROR) << "Cannot write to output";
        return FstDecompressResponse::DECOMPRESS_WRITE_ERROR;
      }
      stream->next_out = out_buffer.data();
      stream->avail_out = kBufferSize;
    }
    // Comes after the write, or the last, partly filled buffer would be lost.
    if (result == LZMA_STREAM_END) return FstDecompressResponse::DECOMPRESS_SUCCESS;
    if (result != LZMA_OK) return FstDecompressResponse::DECOMPRESS_DECODER_ERROR;
  }
}

File OpenPacked(const std::string& path) {
  File in(std::fopen(path.c_str(), "rb"));
  if (in == nullptr) {
    LOG(ERROR) << "Cannot read " << path;
    LOG(ERROR) << "Frequently, this error will happen because you're trying to "
                  "make portable code read from non-local files.";
  }
  return in;
}

DecompressStatus Decompress(std::FILE* in, const std::string& in_path, Sink write) {
  lzma_stream stream = LZMA_STREAM_INIT;
  // UINT64_MAX sets no memory limit, and LZMA_CONCATENATED accepts several xz streams one after
  // another in a file.
  if (lzma_stream_decoder(&stream, UINT64_MAX, LZMA_CONCATENATED) != LZMA_OK) {
    LOG(ERROR) << "lzma_stream_decoder error";
    return FstDecompressResponse::DECOMPRESS_DECODER_INIT_ERROR;
  }
  const DecompressStatus status = Decompress(in, in_path, &stream, write);
  lzma_end(&stream);
  return status;
}

DecompressStatus Decompress(const std::string& path, FileReplacement* out) {
  const File in = OpenPacked(path);
  if (in == nullptr) return FstDecompressResponse::DECOMPRESS_CANNOT_READ_INPUT;
  if (out->failure() != FileStep::kNone) {
    LOG(ERROR) << "Cannot write to " << out->temporary_path();
    return FstDecompressResponse::DECOMPRESS_CANNOT_WRITE_OUTPUT;
  }
  return Decompress(in.get(), path, [out](std::string_view bytes) { return out->Write(bytes); });
}

}  // namespace

// The paths must differ, as opening the output empties it before anything is read. The input is
// opened first, so that a missing one leaves the output untouched. After a failure the output file
// keeps what was written so far.
DecompressStatus DecompressFile(const std::string& in_path, const std::string& out_path) {
  const File in = OpenPacked(in_path);
  if (in == nullptr) return FstDecompressResponse::DECOMPRESS_CANNOT_READ_INPUT;
  File out(std::fopen(out_path.c_str(), "wb"));
  if (out == nullptr) {
    LOG(ERROR) << "Cannot write to " << out_path;
    return FstDecompressResponse::DECOMPRESS_CANNOT_WRITE_OUTPUT;
  }
  const auto status = Decompress(in.get(), in_path, [&out](std::string_view bytes) {
    return std::fwrite(bytes.data(), 1, bytes.size(), out.get()) == bytes.size();
  });
  // The last bytes may reach the disk only now.
  if (std::fclose(out.release()) != 0 && status == FstDecompressResponse::DECOMPRESS_SUCCESS) {
    LOG(ERROR) << "Cannot write to output";
    return FstDecompressResponse::DECOMPRESS_WRITE_ERROR;
  }
  // A failure from the loop takes precedence over a failed close and is returned here.
  return status;
}

DecompressStatus DecompressFstLanguageModel(const std::string& path) {
  // Declared before `out`, so that it is destroyed after it and covers the whole replacement.
  const FileLock lock(path);
  FileReplacement out(path, FileAccess::kByUmask);
  const DecompressStatus status = Decompress(path, &out);
  if (status != FstDecompressResponse::DECOMPRESS_SUCCESS) {
    LOG(ERROR) << "Failed to decompress file " << path;
    return status;
  }
  // The packed file was closed when Decompress returned, so this function no longer has it open
  // when Finish runs.
  switch (out.Finish()) {
    case FileStep::kNone:
      return status;
    case FileStep::kRename:
      LOG(ERROR) << "Failed to move uncompressed file back to " << path;
      return FstDecompressResponse::DECOMPRESS_RENAME_FAILED;
    case FileStep::kSyncDirectory:
      LOG(ERROR) << "Failed to fsync parent directory of " << path;
      return FstDecompressResponse::DECOMPRESS_FSYNC_FAILED;
    default:
      LOG(ERROR) << "Failed to fsync " << out.temporary_path();
      return FstDecompressResponse::DECOMPRESS_FSYNC_FAILED;
  }
}

}  // namespace decoder
}  // namespace keyboard
