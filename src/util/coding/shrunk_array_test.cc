/*
 * Checks the packed arrays from both ends: the exact words that `Build` puts out, and what a
 * reader makes of them. Two tests compare headers and words with fixed expectations, because
 * containers keep images in files. The others draw random arrays from fixed seeds, so a failing
 * round comes back on the next run, and read them whole or after deliberate damage.
 */
#include "util/coding/shrunk_array.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>
#include <random>
#include <vector>

#include "util/hash/crc64.h"

namespace {

struct Image {
  ShrunkArray::Header header;
  std::vector<uint64_t> words;
};

Image Build(const std::vector<uint64_t>& values, int complexity, std::vector<uint64_t> front = {}) {
  Image image;
  image.words = std::move(front);
  ShrunkArray::Build(values.data(), values.size(), complexity, &image.header, &image.words);
  return image;
}

TEST(ShrunkArrayTest, WritesExactImages) {
  // Seven zeros give the same empty image as no values at all. The number of elements is not
  // stored, so the caller has to keep it.
  const struct {
    std::vector<uint64_t> values;
    int complexity;
    ShrunkArray::Header header;
    std::vector<uint64_t> words;
  } kCases[] = {
      {{}, 3, {0, 0}, {}},
      {{7}, 3, {0x3, 0}, {7}},
      {{1, 1}, 3, {0x2000, 0x40000000000}, {1}},
      {{12345, 12345, 12345, 12345, 12345}, 2, {0x1C680, 0x69A380000000000}, {0x3039}},
      {{0, 0, 0, 0, 0, 0, 0}, 2, {0, 0}, {}},
  };
  for (const auto& c : kCases) {
    const Image image = Build(c.values, c.complexity);
    EXPECT_EQ(image.header, c.header);
    EXPECT_EQ(image.words, c.words);
  }
}

// The choice of the coding decides these; a wrong one would still read back.
TEST(ShrunkArrayTest, ChoosesTheSmallestCoding) {
  // The inputs favour different codings: small values with every tenth one wide, one value in two
  // thirds of the places, ten distinct values of which the first fills half the places, and 49
  // distinct ones, the squares modulo 97. The checksum stands in for a list of up to 185 words.
  const struct {
    std::function<uint64_t(uint64_t)> value;
    int complexity;
    ShrunkArray::Header header;
    size_t num_words;
    uint64_t crc;
  } kCases[] = {
      {[](uint64_t i) { return i % 10 == 0 ? i * 1000003 : i % 4; },
       2,
       {0x1E, 0x8000000020004000},
       104,
       0xC3D8304536920119},
      {[](uint64_t i) { return i % 3 ? 7 : i * i * i; },
       3,
       {0x80100, 0x81040C01E006C017},
       185,
       0x45E60F6129E4C3B3},
      {[](uint64_t i) { return 1000003u * (1 + __builtin_ctzll(i + 1)); },
       3,
       {0x200B83, 0x8BAC5CB012A00A00},
       50,
       0xC62225210F33871D},
      {[](uint64_t i) { return i * i % 97 * 65537; },
       3,
       {0x882B06, 0xB2A540000000000},
       111,
       0x97A655036F682EDE},
  };
  for (const auto& c : kCases) {
    std::vector<uint64_t> values;
    for (uint64_t i = 0; i < 1000; ++i) values.push_back(c.value(i));
    const Image image = Build(values, c.complexity);
    EXPECT_EQ(image.header, c.header);
    EXPECT_EQ(image.words.size(), c.num_words);
    const auto* const bytes = reinterpret_cast<const char*>(image.words.data());
    EXPECT_EQ(Crc64({bytes, 8 * image.words.size()}), c.crc);
  }
}

// Values of mixed widths, some of them frequent, so that all codings get their turn.
std::vector<uint64_t> RandomValues(std::mt19937_64* random) {
  const auto below = [random](uint64_t n) { return (*random)() % n; };
  std::vector<uint64_t> frequent(1 + below(40));
  const int max_width = below(65);
  const auto value = [&]() -> uint64_t {
    const int width = below(max_width + 1);
    // Width 0 is handled apart, as a shift by 64 bits is undefined.
    return width == 0 ? 0 : (*random)() >> (64 - width);
  };
  for (uint64_t& v : frequent) v = value();
  const uint64_t singles = below(8);
  std::vector<uint64_t> values(below(3) == 0 ? below(5000) : below(300));
  for (uint64_t& v : values) {
    // The nested draw favours low indexes: of 40 values, the last is reached only if the inner
    // draw gives 39 and the outer one too, once in 1600.
    v = below(8) < singles ? value() : frequent[below(below(frequent.size()) + 1)];
  }
  return values;
}

TEST(ShrunkArrayTest, ReadsBack) {
  std::mt19937_64 random(3);
  std::unique_ptr<ShrunkArray::Reader> slot;
  const ShrunkArray::Reader* first_reader = nullptr;
  for (int round = 0; round < 600; ++round) {
    const std::vector<uint64_t> values = RandomValues(&random);
    // Up to two words of ones go in front, so positions that ignored the earlier words would read
    // wrong values.
    const Image image =
        Build(values, 1 + round % 3, std::vector<uint64_t>(random() % 3, ~uint64_t{0}));
    ASSERT_TRUE(ShrunkArray::ImageFits(image.header, image.words.data(), image.words.size(),
                                       values.size()));
    // The reader still points to the words of the previous round, which are gone; it must be bound
    // anew before any read.
    ShrunkArrayLazyRead(&slot, image.words.data(), image.header);
    if (round == 0) first_reader = slot.get();
    ASSERT_EQ(slot.get(), first_reader);  // one serves all images
    ShrunkArray::Reader& reader = *slot;
    for (size_t i = 0; i < values.size(); ++i) {
      ASSERT_EQ(reader.Get(i), values[i]) << round << " " << i;
      ASSERT_EQ(reader.GetMonotone(i), values[i]) << round << " " << i;
    }
    // Jumps leave the cached next element behind, which the pass in order above does not.
    for (int k = 0; k < 100 && !values.empty(); ++k) {
      const size_t i = random() % values.size();
      ASSERT_EQ(reader.Get(i), values[i]) << round << " " << i;
    }
  }
}

// What passes the check can be read without leaving the words; the sanitizer watches.
TEST(ShrunkArrayTest, RefusesDamagedImages) {
  std::mt19937_64 random(5);
  int refused = 0;
  for (int round = 0; round < 3000; ++round) {
    const std::vector<uint64_t> values = RandomValues(&random);
    Image image = Build(values, 1 + round % 3);
    if (image.words.empty()) continue;
    if (round % 2 == 0) {
      image.header[random() % 2] ^= uint64_t{1} << random() % 64;
    } else if (round % 4 == 1) {
      image.words.resize(random() % image.words.size());
    } else {
      image.words[random() % std::min<size_t>(image.words.size(), 20)] ^= uint64_t{1}
                                                                          << random() % 64;
    }
    // Shrinking a vector keeps its old block, where a read past the end would go unnoticed.
    const std::vector<uint64_t> words(image.words);  // without spare capacity
    if (!ShrunkArray::ImageFits(image.header, words.data(), words.size(), values.size())) {
      ++refused;
      continue;
    }
    ShrunkArray::Reader reader;
    reader.Init(words.data(), image.header);
    for (size_t i = 0; i < values.size(); ++i) {
      // A flipped bit may leave a readable image with other values, so the two ways of reading are
      // compared with each other and not with `values`.
      EXPECT_EQ(reader.Get(i), reader.GetMonotone(i));
    }
  }
  // Without this, a check that accepted everything might pass unnoticed.
  EXPECT_GT(refused, 1000);

  const Image image = Build({1, 2, 3, 4}, 1);
  // The value 4 needs 3 bits. A word of 64 holds 21 such codes in 63 bits; a 22nd would end at bit
  // 66.
  EXPECT_TRUE(ShrunkArray::ImageFits(image.header, image.words.data(), 1, 21));
  EXPECT_FALSE(ShrunkArray::ImageFits(image.header, image.words.data(), 1, 22));
}

}  // namespace
