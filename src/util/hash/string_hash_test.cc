/*
 * Pins the hash to fixed values for texts of 0, 1, 3, 5 and 12 bytes, as stored hashes must keep
 * matching.
 */
#include "util/hash/string_hash.h"

#include <gtest/gtest.h>

namespace {

TEST(StringHashTest, KeepsItsValues) {
  const struct {
    std::string_view text;
    uint32_t hash;
  } kCases[] = {
      {"", 0xDC56D121},
      {"a", 0x3C973D16},
      {"abc", 0x2F635E9C},
      {"hello", 0x7996933D},
      {"hello world!", 0x3D6B1978},
  };
  for (const auto& c : kCases) EXPECT_EQ(StringHash32(c.text), c.hash) << c.text;
}

}  // namespace
