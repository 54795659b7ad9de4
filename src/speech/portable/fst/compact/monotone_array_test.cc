/*
 * Checks both packed arrays by building them, writing them to memory or to a temporary file,
 * reading them back and comparing value by value. The non-decreasing array also gets shortened
 * files, flipped bits and an input that goes down. The other one is read plainly and mapped, cut
 * short, and fed bytes laid out by hand in its older layout. The random inputs come from
 * generators with fixed seeds, so a failing round can be repeated.
 */
#include "speech/portable/fst/compact/monotone_array.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <fstream>
#include <random>
#include <sstream>

#include "speech/portable/fst/compact/monotone_shrunk_store.h"

namespace fst {
namespace {

std::string Written(const MonotoneArray& array) {
  std::ostringstream out;
  EXPECT_TRUE(array.Write(out));
  return out.str();
}

bool ReadFrom(const std::string& bytes, MonotoneArray* array) {
  std::istringstream in(bytes);
  return array->Read(in, FstReadOptions("test"));
}

void ExpectValues(const MonotoneArray& array, const std::vector<uint64_t>& values) {
  // The length is compared first, so the loop stays below count(), as Get requires.
  ASSERT_EQ(array.count(), values.size());
  for (size_t i = 0; i < values.size(); ++i) ASSERT_EQ(array.Get(i), values[i]) << i;
}

TEST(MonotoneArrayTest, HoldsWhatItWasBuiltFrom) {
  std::mt19937_64 random(11);
  for (int round = 0; round < 400; ++round) {
    const int max_step_width = random() % 40;
    const bool strict = random() % 2;
    std::vector<uint64_t> values(random() % 400);
    uint64_t value = random() % 3;
    for (uint64_t& v : values) {
      // Mostly small steps, now and then one that fits no slot.
      const int width = random() % 8 == 0 ? max_step_width : max_step_width / 4;
      // The mask keeps the low `width` bits: a width of 3 gives steps of 0 to 7, or 1 to 8 when
      // `strict` is set. With width 0 the value repeats, or rises by exactly 1.
      v = value += (random() & ((uint64_t{1} << width) - 1)) + strict;
    }
    const MonotoneArray built(values);
    ExpectValues(built, values);

    const std::string bytes = Written(built);
    MonotoneArray read;
    ASSERT_TRUE(ReadFrom(bytes, &read));
    ExpectValues(read, values);
    // The prefix is at least one byte short and may be empty. Even an empty array writes 48 bytes,
    // so the modulus is not zero.
    EXPECT_FALSE(ReadFrom(bytes.substr(0, random() % bytes.size()), &read)) << round;
  }
}

TEST(MonotoneArrayTest, FileForms) {
  const auto int32_at = [](const std::string& bytes, size_t offset) {
    int32_t value = 0;
    bytes.copy(reinterpret_cast<char*>(&value), 4, offset);
    return value;
  };
  const std::string empty = Written(MonotoneArray(std::vector<uint64_t>()));
  EXPECT_EQ(empty, std::string(48, '\0'));

  // One repeated value changes the form of the file: {5, 5, 9} begins with a marker and version 1,
  // while {5, 6, 9}, which rises at each step, begins with its count.
  std::string repeated = Written(MonotoneArray({5, 5, 9}));
  EXPECT_EQ(int32_at(repeated, 0), 0x409c48ae);
  EXPECT_EQ(int32_at(repeated, 4), 1);
  EXPECT_EQ(int32_at(Written(MonotoneArray({5, 6, 9})), 0), 3);  // the count
  MonotoneArray read;
  // On a little-endian machine this is the low byte of the version, which becomes 2.
  repeated[4] = 2;
  EXPECT_FALSE(ReadFrom(repeated, &read));

  const MonotoneArray decreasing({7, 3});
  EXPECT_FALSE(decreasing.valid());
  std::ostringstream out;
  EXPECT_FALSE(decreasing.Write(out));
  EXPECT_FALSE(ReadFrom(out.str(), &read));
}

TEST(MonotoneArrayTest, DamagedDataStayInBounds) {
  std::mt19937_64 random(12);
  std::vector<uint64_t> values;
  // Multiples of 7 give their square and the others 0. Sorted, that is 258 zeros, then 49, 196 and
  // so on up to 86436.
  for (uint64_t i = 0; i < 300; ++i) values.push_back(i * i * (i % 7 == 0));
  std::sort(values.begin(), values.end());
  const std::string intact = Written(MonotoneArray(values));
  for (int round = 0; round < 3000; ++round) {
    std::string bytes = intact;
    bytes[random() % (round % 2 ? 64 : bytes.size())] ^= 1 << random() % 8;
    MonotoneArray read;
    if (!ReadFrom(bytes, &read)) continue;
    // Values are not compared, since some flipped bits may pass the reading; what counts is where
    // Get looks. A damaged count can be huge, hence the limit and the separate call for the last
    // index.
    for (int64_t i = 0; i < std::min<int64_t>(read.count(), 10000); ++i) read.Get(i);
    if (read.count() > 0) read.Get(read.count() - 1);
  }
}

TEST(ShrunkDataAndReaderTest, ReadsAndMapsFiles) {
  std::vector<uint64_t> values;
  for (uint64_t i = 0; i < 500; ++i) values.push_back(i % 7 == 0 ? i * 1000 : i % 3);
  const ShrunkDataAndReader built(values, 3);
  const std::string path = testing::TempDir() + "/shrunk_data";
  // Three bytes in front put the array at an offset that is no multiple of 16, so its padding has
  // to follow the position in the file.
  std::ofstream(path, std::ios::binary) << "odd";
  std::ofstream out(path, std::ios::binary | std::ios::app);
  ASSERT_TRUE(built.Write(out));
  const int64_t size = out.tellp();
  out.close();

  for (auto mode : {FstReadOptions::READ, FstReadOptions::MAP}) {
    FstReadOptions options(path);
    options.mode = mode;
    std::ifstream in(path, std::ios::binary);
    in.seekg(3);
    ShrunkDataAndReader read;
    ASSERT_TRUE(read.Read(in, options, false));
    EXPECT_EQ(in.tellg(), size);
    ASSERT_TRUE(read.Holds(values.size()));
    EXPECT_FALSE(read.Holds(values.size() + 64));
    for (size_t i = 0; i < values.size(); ++i) ASSERT_EQ(read.Get(i), values[i]) << i;

    // A shorter file: mapping alone would not notice.
    std::ofstream(path + "_cut", std::ios::binary) << std::ifstream(path).rdbuf();
    // The lengths must go down, because each truncate shortens the same copy and growing it again
    // would fill it with zeros.
    for (int64_t cut = size - 1; cut > 3; cut -= 37) {
      ASSERT_EQ(truncate((path + "_cut").c_str(), cut), 0);
      std::ifstream shorter(path + "_cut", std::ios::binary);
      shorter.seekg(3);
      options.source = path + "_cut";
      EXPECT_FALSE(read.Read(shorter, options, false)) << cut;
    }
    std::remove((path + "_cut").c_str());
  }
  std::remove(path.c_str());
}

// Size, header words and data, each after padding when aligned.
TEST(ShrunkDataAndReaderTest, ReadsTheOlderLayout) {
  for (bool aligned : {false, true}) {
    std::ostringstream out;
    const uint64_t word = 0x54321;
    WriteType(out, int32_t{1});
    if (aligned) AlignOutput(out);
    WriteType(out, int64_t{8});
    if (aligned) AlignOutput(out);
    WriteType(out, uint64_t{4});  // flat, four bits each
    WriteType(out, uint64_t{0});
    if (aligned) AlignOutput(out);
    WriteType(out, word);

    std::istringstream in(out.str());
    in.seekg(4);
    ShrunkDataAndReader read;
    ASSERT_TRUE(read.Read(in, FstReadOptions("test"), aligned));
    EXPECT_TRUE(read.Holds(16));
    // The lowest bits come first, so 0x54321 reads as 1, 2, 3, 4, 5. The one word has 64 / 4 = 16
    // slots, which is what Holds(16) relies on.
    for (int i = 0; i < 5; ++i) EXPECT_EQ(read.Get(i), i + 1);
  }
}

}  // namespace
}  // namespace fst
