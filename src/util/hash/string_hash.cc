/*
 * Hashes a string to 32 bits, with one method for each range of sizes: up to 4, 5 to 12, 13 to 24,
 * and longer. The middle two read a fixed number of four-byte words, which overlap when the text
 * is short, so each byte counts and none past the end is read. Long texts go through in blocks of
 * 20 bytes after their last 20 bytes have seeded the state. Murmur folds one word into a running
 * hash.
 */
#include "util/hash/string_hash.h"

#include <cstddef>
#include <cstring>

// FarmHash's 32-bit hash ("farmhashmk").

namespace {

constexpr uint32_t kC1 = 0xcc9e2d51;
constexpr uint32_t kC2 = 0x1b873593;
constexpr uint32_t kMix = 0xe6546b64;

uint32_t Load(const char* bytes) {
  uint32_t value;
  std::memcpy(&value, bytes, sizeof(value));
  return value;
}

// The count must lie from 1 to 31, as a shift by 32 is undefined.
uint32_t Rotate(uint32_t value, int bits) { return value >> bits | value << (32 - bits); }

uint32_t Scramble(uint32_t a) { return Rotate(a * kC1, 17) * kC2; }

uint32_t Step(uint32_t a, uint32_t h) { return Rotate(h ^ a, 19) * 5 + kMix; }

uint32_t Murmur(uint32_t a, uint32_t h) { return Step(Scramble(a), h); }

uint32_t Finish(uint32_t h) {
  h = (h ^ h >> 16) * 0x85ebca6b;
  h = (h ^ h >> 13) * 0xc2b2ae35;
  return h ^ h >> 16;
}

uint32_t HashUpTo4(const char* s, uint32_t size) {
  uint32_t b = 0, c = 9;
  for (uint32_t i = 0; i < size; ++i) {
    // The cast fixes the sign, which plain char leaves to the platform: byte 0xFF adds -1.
    b = b * kC1 + static_cast<signed char>(s[i]);
    c ^= b;
  }
  return Finish(Murmur(b, Murmur(size, c)));
}

uint32_t Hash5To12(const char* s, uint32_t size) {
  const uint32_t a = size + Load(s);
  const uint32_t b = size * 5 + Load(s + size - 4);
  // The offset is 0 for sizes 5 to 7 and 4 for 8 to 12. At size 12 the three loads start at 0, 8
  // and 4 and do not overlap.
  const uint32_t c = 9 + Load(s + (size >> 1 & 4));
  return Finish(Murmur(c, Murmur(b, Murmur(a, size * 5))));
}

uint32_t Hash13To24(const char* s, uint32_t size) {
  const uint32_t b = Load(s + 4);
  const uint32_t c = Load(s + size - 8);
  const uint32_t d = Load(s + (size >> 1));
  const uint32_t e = Load(s);
  const uint32_t f = Load(s + size - 4);
  // At size 24 the six loads start at 0, 4, 8, 12, 16 and 20; below that some overlap.
  uint32_t a = Rotate(Load(s + (size >> 1) - 4), 12) + f;
  uint32_t h = Murmur(c, d * kC1 + size) + a;
  a = Rotate(a, 3) + c;
  h = Murmur(e, h) + a;
  a = Rotate(a + f, 12) + d;
  return Finish(Murmur(b, h) + a);
}

uint32_t HashLong(const char* s, size_t size) {
  const char* const end = s + size;
  uint32_t h = static_cast<uint32_t>(size);
  uint32_t g = kC1 * h;
  uint32_t f = g;
  h = Step(Scramble(Load(end - 16)), Step(Scramble(Load(end - 4)), h));
  g = Step(Scramble(Load(end - 12)), Step(Scramble(Load(end - 8)), g));
  f = Rotate(f + Scramble(Load(end - 20)), 19) + 113;
  // The last 20 bytes were taken above, so a final full block is left out: 40 bytes give 1 round,
  // 41 give 2.
  for (size_t blocks = (size - 1) / 20; blocks > 0; --blocks, s += 20) {
    const uint32_t a = Load(s), b = Load(s + 4), c = Load(s + 8), d = Load(s + 12);
    const uint32_t e = Load(s + 16);
    h = Murmur(d, h + a) + e;
    g = Murmur(c, g + b) + a;
    f = Murmur(b + e * kC1, f + c) + d;
    f += g;
    g += f;
  }
  g = Rotate(Rotate(g, 11) * kC1, 17) * kC1;
  f = Rotate(Rotate(f, 11) * kC1, 17) * kC1;
  h = Rotate(Rotate(h + g, 19) * 5 + kMix, 17) * kC1;
  return Rotate(Rotate(h + f, 19) * 5 + kMix, 17) * kC1;
}

}  // namespace

uint32_t StringHash32(std::string_view text) {
  const char* const s = text.data();
  const size_t size = text.size();
  const uint32_t hash = size <= 4    ? HashUpTo4(s, size)
                        : size <= 12 ? Hash5To12(s, size)
                        : size <= 24 ? Hash13To24(s, size)
                                     : HashLong(s, size);
  return hash ^ 0x5B;
}
