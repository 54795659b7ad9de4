/*
 * Runs the file stream and the standard stream through the same reads and skips over the same
 * bytes. The expected bytes are computed from their position, so ExpectReads can check any stretch
 * by asking the stream where it stands, provided that it began at byte 0. The other tests cover
 * writing, a loader that is given a path, and a file that does not exist.
 */
#include "speech/micro/data/local_io_stream.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <fstream>
#include <functional>
#include <memory>
#include <sstream>

#include "speech/micro/data/data_loader.h"

namespace speech_data {
namespace {

// Two whole buffers and 952 bytes, so that the file does not end where a buffer does.
constexpr int kFileSize = 3000;
constexpr int kBufferSize = 1024;

// Times 7 alone would repeat every 256 bytes; the second term makes bytes 0 and 256 differ, as 0
// and 1.
char ByteAt(int64_t position) { return static_cast<char>(position * 7 + position / 256); }

std::string FileBytes() {
  std::string bytes;
  for (int i = 0; i < kFileSize; ++i) bytes += ByteAt(i);
  return bytes;
}

class StreamTest : public testing::Test {
 protected:
  StreamTest() { std::ofstream(path_, std::ios::binary) << FileBytes(); }
  ~StreamTest() override { unlink(path_.c_str()); }

  // The process id keeps apart test runs that share the directory at the same time.
  const std::string path_ = testing::TempDir() + "/stream." + std::to_string(getpid());
};

void ExpectReads(InputStream* stream, int size) {
  const int64_t start = stream->Tell();
  std::string bytes(size, '?');
  ASSERT_TRUE(stream->Read(bytes.data(), size)) << size << " at " << start;
  EXPECT_EQ(bytes, FileBytes().substr(start, size));
  EXPECT_EQ(stream->Tell(), start + size);
}

TEST_F(StreamTest, ReadsAFileInPiecesOfAnySize) {
  // Each row adds up to kFileSize, as the checks after the pieces expect the end of the input.
  const std::vector<std::vector<int>> kPieces = {
      {10, 2000, 1, 989},           // across the buffer, then on
      {1024, 1024, 952},            // buffers drained exactly, the last at the end of the file
      {1000, 24, 1, 1023, 951, 1},  // the same in two steps
      {1, 0, 1023, 1976},
  };
  for (const std::vector<int>& pieces : kPieces) {
    std::istringstream text(FileBytes());
    StdInputStream standard(&text);
    LocalInputStream file(path_, kBufferSize);
    for (InputStream* stream : std::initializer_list<InputStream*>{&file, &standard}) {
      for (int size : pieces) {
        EXPECT_EQ(stream->Peek(), static_cast<uint8_t>(ByteAt(stream->Tell())));
        ExpectReads(stream, size);
      }
      char byte;
      // Comes before the failing read, after which the standard stream would refuse even an empty
      // one.
      EXPECT_TRUE(stream->Read(&byte, 0));
      EXPECT_FALSE(stream->Read(&byte, 1));
      EXPECT_EQ(stream->Peek(), 255);
    }
  }
}

TEST_F(StreamTest, Skips) {
  std::istringstream text(FileBytes());
  StdInputStream standard(&text);
  LocalInputStream file(path_, kBufferSize);
  for (InputStream* stream : std::initializer_list<InputStream*>{&file, &standard}) {
    ExpectReads(stream, 4);
    EXPECT_TRUE(stream->Skip(100));
    EXPECT_EQ(stream->Peek(), static_cast<uint8_t>(ByteAt(104)));
    EXPECT_TRUE(stream->Skip(2000));
    ExpectReads(stream, 1);
    EXPECT_EQ(stream->Tell(), 2105);
  }
  EXPECT_FALSE(standard.Skip(1000));  // 895 are left
}

TEST_F(StreamTest, WritesAndCountsFromWhereItStarted) {
  std::ostringstream text;
  text << "head";
  StdOutputStream stream(&text);
  EXPECT_TRUE(stream.Write("abc", 3));
  // 4 bytes were there before, so position 7 counts as 3.
  EXPECT_EQ(stream.Tell(), 3);
  EXPECT_EQ(text.str(), "headabc");

  text.setstate(std::ios::badbit);
  EXPECT_FALSE(StdOutputStream(&text).Write("abc", 3));
}

TEST_F(StreamTest, ALoaderOpensAFileItself) {
  class FirstByteLoader : public DataLoader {
   public:
    using DataLoader::Load;
    // The using declaration is needed because this override would otherwise hide the overload that
    // takes a path.
    int Load(InputStream* stream) override { return stream->Skip(9) ? stream->Peek() : -1; }
  };
  EXPECT_EQ(FirstByteLoader().Load(path_), static_cast<uint8_t>(ByteAt(9)));
}

TEST(LocalInputStreamTest, AMissingFileEndsTheProcess) {
  EXPECT_DEATH(LocalInputStream("/no/file", kBufferSize),
               "fp_ != nullptr Failed to open /no/file for read: Error 2");
}

}  // namespace
}  // namespace speech_data
