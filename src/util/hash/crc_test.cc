/*
 * Tests the CRC engines against fixed values and against one another's operations. Values are
 * pairs of 64-bit halves that the engine updates in place; the helpers wrap those calls so that
 * whole values can be compared. Extending byte by byte is the reference for bulk extension and for
 * joining two pieces, while bulk extension is in turn the reference for runs of zeroes and for
 * rolling.
 */
#include "util/hash/crc.h"

#include <gtest/gtest.h>

#include <random>
#include <string>
#include <string_view>
#include <utility>

namespace {

using Value = std::pair<uint64_t, uint64_t>;  // lo, hi

// Takes the value by copy, so one start value can serve several extensions.
Value Extended(const CRC& crc, Value value, std::string_view bytes) {
  crc.Extend(&value.first, &value.second, bytes.data(), bytes.size());
  return value;
}

Value Empty(const CRC& crc) {
  Value value;
  crc.Empty(&value.first, &value.second);
  return value;
}

TEST(CrcTest, KnownValues) {
  const struct {
    int degree;
    uint64_t empty, abc, scrambled;
  } kCases[] = {
      {32, 0xB9E50C1D, 0x546208AA, 0x7662C16C},
      {64, 0xAB0547580DAAC74E, 0xFB954136021648AB, 0x184696637AB1D0B3},
  };
  // Up to degree 64 the high half is expected to stay 0, and Unscramble must lead back to the
  // value before Scramble.
  for (const auto& c : kCases) {
    const CRC& crc = *CRC::Default(c.degree, 0);
    EXPECT_EQ(Empty(crc), Value(c.empty, 0));
    Value value = Extended(crc, Empty(crc), "abc");
    EXPECT_EQ(value, Value(c.abc, 0));
    crc.Scramble(&value.first, &value.second);
    EXPECT_EQ(value, Value(c.scrambled, 0));
    crc.Unscramble(&value.first, &value.second);
    EXPECT_EQ(value, Value(c.abc, 0));
  }
}

// A long input equals the same bytes one by one, however it is split, aligned or put together.
TEST(CrcTest, OperationsAgree) {
  std::mt19937 random(1);
  std::string bytes(700, 0);
  for (char& byte : bytes) byte = random();
  // The degrees lie on both sides of 32 and 64 bits, where a value outgrows a word or one half.
  for (int degree : {8, 17, 32, 33, 64, 65, 128}) {
    const CRC& crc = *CRC::Default(degree, 5);
    for (size_t length = 0; length <= 600; ++length) {
      // The start moves through offsets 0 to 7 with the length. The furthest index read is 605,
      // for length 599 at offset 7.
      const std::string_view input = std::string_view(bytes).substr(length % 8, length);
      Value expected = Empty(crc);
      for (size_t i = 0; i < length; ++i) expected = Extended(crc, expected, input.substr(i, 1));
      ASSERT_EQ(Extended(crc, Empty(crc), input), expected) << degree << " " << length;

      const size_t split = length / 3;
      Value joined = Extended(crc, Empty(crc), input.substr(0, split));
      const Value rest = Extended(crc, Empty(crc), input.substr(split));
      // For length 10 the pieces have 3 and 7 bytes; Concat is told the length of the second.
      crc.Concat(&joined.first, &joined.second, rest.first, rest.second, length - split);
      ASSERT_EQ(joined, expected) << degree << " " << length;

      Value scrambled = expected;
      crc.Scramble(&scrambled.first, &scrambled.second);
      crc.Unscramble(&scrambled.first, &scrambled.second);
      ASSERT_EQ(scrambled, expected) << degree << " " << length;
    }

    for (size_t length : {0, 255, 256, 257, 100000}) {
      Value value = Extended(crc, Empty(crc), "x");
      const Value expected = Extended(crc, value, std::string(length, '\0'));
      crc.ExtendByZeroes(&value.first, &value.second, length);
      EXPECT_EQ(value, expected) << degree << " " << length;
    }

    Value window = Extended(crc, Empty(crc), bytes.substr(0, 5));
    for (int i = 0; i < 20; ++i) {
      // Step i drops bytes[i] and takes in bytes[i + 5], so after step 0 the window covers bytes 1
      // to 5.
      crc.Roll(&window.first, &window.second, bytes[i], bytes[i + 5]);
      ASSERT_EQ(window, Extended(crc, Empty(crc), bytes.substr(i + 1, 5))) << degree;
    }
  }
}

TEST(CrcTest, SharesDefaultEngines) {
  // Equal arguments give the same shared engine, which its users must not delete.
  EXPECT_EQ(CRC::Default(32, 0), CRC::Default(32, 0));
  EXPECT_NE(CRC::Default(32, 0), CRC::Default(32, 4));
  EXPECT_DEATH(CRC::Default(129, 0), "Check 8 <= degree && degree <= 128 failed: precondition");
  EXPECT_DEATH(delete CRC::Default(32, 0), "Check !this->is_default_ failed");
}

}  // namespace
