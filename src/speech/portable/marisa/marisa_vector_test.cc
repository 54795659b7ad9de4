/*
 * Checks the bit vector and the integer table against their serialised form. Image writes an
 * object to a string, a MarisaMapper reads it back, and ExpectCounts compares a bit vector with a
 * plain vector<bool>, before and after that round trip. Other tests compare with the bytes of a
 * real trie or feed cut and altered images, which must be refused or at least be searched without
 * a crash.
 */
#include <gtest/gtest.h>
#include <marisa.h>

#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "speech/portable/marisa/marisa_bit_vector.h"
#include "speech/portable/marisa/marisa_int_vector.h"

namespace speech {
namespace {

template <typename T>
std::string Image(const T& object) {
  std::ostringstream stream;
  MarisaWriter writer(&stream);
  object.Write(&writer);
  return stream.str();
}

void ExpectCounts(const MarisaBitVector& bits, const std::vector<bool>& model) {
  ASSERT_EQ(bits.size(), model.size());
  std::vector<size_t> positions[2];
  for (size_t i = 0; i < model.size(); ++i) {
    ASSERT_EQ(bits[i], model[i]);
    // Position i is not in the list yet, so Rank1(i) must count the ones before bit i without the
    // bit itself.
    ASSERT_EQ(bits.Rank1(i), positions[1].size()) << i;
    positions[model[i]].push_back(i);
  }
  ASSERT_EQ(bits.Rank1(model.size()), positions[1].size());
  // A search for one bit more than there are must answer size(): for the bits 1, 0, 1 the list of
  // ones becomes 0, 2, 3, and Select1(2) is 3.
  for (auto& list : positions) list.push_back(model.size());  // for one too many
  for (size_t i = 0; i < positions[0].size(); ++i) ASSERT_EQ(bits.Select0(i), positions[0][i]) << i;
  for (size_t i = 0; i < positions[1].size(); ++i) ASSERT_EQ(bits.Select1(i), positions[1][i]) << i;
}

TEST(MarisaBitVectorTest, CountsAndFindsBits) {
  std::mt19937 random(1);
  for (const size_t size : {0, 1, 64, 65, 511, 512, 513, 5000, 20480}) {
    for (const int percent : {0, 3, 50, 100}) {
      SCOPED_TRACE(testing::Message() << size << " bits, " << percent << "% ones");
      std::vector<bool> model(size);
      MarisaBitVector bits;
      for (size_t i = 0; i < size; ++i) {
        // The remainder lies between 0 and 99, so 0 percent gives no ones and 100 percent gives
        // nothing else.
        model[i] = random() % 100 < static_cast<unsigned>(percent);
        bits.push_back(model[i]);
      }
      // The first flag is off for odd sizes, and the answers must not depend on it.
      bits.Build(size % 2 == 0, true);
      ExpectCounts(bits, model);

      const std::string image = Image(bits);
      MarisaBitVector mapped;
      MarisaMapper mapper(image);
      ASSERT_TRUE(mapped.Map(&mapper));
      // A byte left over would mean that Write and Map disagree about the length.
      EXPECT_EQ(mapper.bytes_left(), 0u);
      ExpectCounts(mapped, model);
    }
  }
}

// After its header of 16 bytes, a trie of the library begins with a bit vector.
TEST(MarisaBitVectorTest, HasTheImageOfTheTrieLibrary) {
  marisa::Keyset keys;
  for (int i = 0; i < 3000; ++i) keys.push_back(std::to_string(i * 7919).c_str());
  marisa::Trie trie;
  trie.build(keys);
  std::ostringstream stream;
  stream << trie;
  const std::string image = stream.str().substr(16);

  MarisaBitVector mapped;
  MarisaMapper mapper(image);
  ASSERT_TRUE(mapped.Map(&mapper));
  ASSERT_GT(mapped.size(), 2000u);
  MarisaBitVector built;
  for (size_t i = 0; i < mapped.size(); ++i) built.push_back(mapped[i]);
  built.Build(true, true);
  // The mapper now stands behind the bit vector, so the bytes it has used are the vector's image.
  // EXPECT_TRUE keeps the binary strings out of a failure message.
  EXPECT_TRUE(Image(built) == image.substr(0, image.size() - mapper.bytes_left()));
}

TEST(MarisaBitVectorTest, ReadsImagesWithoutIndexes) {
  MarisaBitVector bits;
  for (const bool bit : {true, false, true}) bits.push_back(bit);
  // Build was not called, so the lookups after mapping must work without its indexes.
  const std::string image = Image(bits);
  MarisaBitVector mapped;
  MarisaMapper mapper(image);
  ASSERT_TRUE(mapped.Map(&mapper));
  ExpectCounts(mapped, {true, false, true});
}

TEST(MarisaBitVectorTest, RefusesDamagedImages) {
  MarisaBitVector bits;
  for (int i = 0; i < 700; ++i) bits.push_back(i % 3 == 0);
  bits.Build(true, true);
  const std::string image = Image(bits);
  for (size_t size = 0; size < image.size(); ++size) {
    MarisaMapper mapper(image.data(), size);
    EXPECT_FALSE(MarisaBitVector().Map(&mapper)) << size;
  }
  for (size_t i = 0; i < image.size(); ++i) {  // no lookup may leave the image
    std::string damaged = image;
    damaged[i] ^= 0x10;
    MarisaMapper mapper(damaged);
    MarisaBitVector mapped;
    if (!mapped.Map(&mapper)) continue;
    for (size_t k = 0; k <= mapped.size(); ++k) mapped.Select0(k), mapped.Select1(k);
  }
}

TEST(ByteWidthIntTableTest, StoresValuesInTheirWidth) {
  ByteWidthIntTable table(2);
  const std::vector<int32_t> values = {-1, 0, 254, 255, 65534};
  for (int32_t value : values) table.Push(value);
  const std::string image = Image(table);
  EXPECT_EQ(image.size(), 8u + 8 + 10 + 6);
  // Values are stored plus 1, low byte first: -1 as 00 00, 254 as ff 00, 255 as 00 01, and 65534
  // as ff ff, the largest that two bytes hold.
  EXPECT_EQ(image.substr(16, 10), std::string("\0\0\1\0\xff\0\0\1\xff\xff", 10));

  ByteWidthIntTable mapped;
  MarisaMapper mapper(image);
  ASSERT_TRUE(mapped.Map(&mapper));
  ASSERT_EQ(mapped.Size(), values.size());
  for (size_t i = 0; i < values.size(); ++i) EXPECT_EQ(mapped.Get(i), values[i]);
  MarisaMapper cut(image.data(), image.size() - 1);
  EXPECT_FALSE(mapped.Map(&cut));
  std::string too_large = image;
  too_large[12] = 1;  // 4 GB more, which 32 bits would not notice
  MarisaMapper mapper_of_less(too_large);
  EXPECT_FALSE(mapped.Map(&mapper_of_less));

  // 65535 would be stored as 65536, which needs a third byte.
  EXPECT_DEATH(table.Push(65535), "value too large");
  EXPECT_EQ(BytesRequiredForValue(65535), 3);
  EXPECT_EQ(BytesRequiredForValue(0x7fffffff), 4);
}

}  // namespace
}  // namespace speech
