#include "inputmethod/keyboard/decoder/base/decompression.h"

#include <gtest/gtest.h>
#include <lzma.h>

#include <filesystem>
#include <fstream>

#include "testing/files.h"

namespace keyboard {
namespace decoder {
namespace {

std::string Compress(const std::string& text) {
  std::string bytes(lzma_stream_buffer_bound(text.size()), '\0');
  size_t size = 0;
  EXPECT_EQ(lzma_easy_buffer_encode(6, LZMA_CHECK_CRC64, nullptr,
                                    reinterpret_cast<const uint8_t*>(text.data()), text.size(),
                                    reinterpret_cast<uint8_t*>(bytes.data()), &size, bytes.size()),
            LZMA_OK);
  bytes.resize(size);
  return bytes;
}

TEST(DecompressionTest, UnpacksInPlaceOrLeavesTheFile) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/model.dict";
  std::string text(200000, 'x');
  for (size_t i = 0; i < text.size(); i += 7) text[i] = i * i % 251;
  const std::string packed = Compress(text);
  const struct {
    std::string file;
    FstDecompressResponse::DecompressStatus status;
    std::string left;
  } kCases[] = {
      {packed, FstDecompressResponse::DECOMPRESS_SUCCESS, text},
      {packed + Compress("more"), FstDecompressResponse::DECOMPRESS_SUCCESS, text + "more"},
      {packed.substr(0, packed.size() - 1), FstDecompressResponse::DECOMPRESS_DECODER_ERROR, ""},
      {"no xz file", FstDecompressResponse::DECOMPRESS_DECODER_ERROR, ""},
      {"", FstDecompressResponse::DECOMPRESS_DECODER_ERROR, ""},
  };
  for (const auto& c : kCases) {
    std::ofstream(path, std::ios::binary) << c.file;
    EXPECT_EQ(DecompressFstLanguageModel(path), c.status) << c.file.size();
    EXPECT_EQ(fixtures::ReadFile(path), c.left.empty() ? c.file : c.left) << c.file.size();
  }
}

TEST(DecompressionTest, ReportsWhatFailed) {
  const fixtures::TemporaryDirectory directory;
  const std::string path = directory.path() + "/packed";
  std::ofstream(path, std::ios::binary) << Compress("a few bytes");
  EXPECT_EQ(DecompressFile(path + "?", path + ".out"),
            FstDecompressResponse::DECOMPRESS_CANNOT_READ_INPUT);
  EXPECT_EQ(DecompressFile(path, directory.path()),
            FstDecompressResponse::DECOMPRESS_CANNOT_WRITE_OUTPUT);
  EXPECT_EQ(DecompressFile(directory.path(), path + ".out"),
            FstDecompressResponse::DECOMPRESS_READ_ERROR);
  // Only closing the file shows that the disk is full.
  EXPECT_EQ(DecompressFile(path, "/dev/full"), FstDecompressResponse::DECOMPRESS_WRITE_ERROR);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
