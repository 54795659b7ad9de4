/*
 * Checks that discounts give the same sums whether they were just built, read from the present
 * form or read from the old one. It also checks that files cut short or of an unknown version are
 * refused.
 */
#include "inputmethod/keyboard/decoder/fst/words/weight-discounter.h"

#include <gtest/gtest.h>

#include <cmath>
#include <sstream>

namespace keyboard {
namespace decoder {
namespace {

std::unique_ptr<WeightDiscounter> Read(const std::string& file) {
  std::istringstream stream(file);
  return WeightDiscounter::Read(stream, ::fst::FstReadOptions("test"));
}

TEST(WeightDiscounterTest, AddsTheDiscountsOfAWord) {
  // At scale 0.5 these cost 1, 127.5 and infinity.
  const WeightDiscounter built(0.5, {{"a", 2}, {"abc", 255}, {"x", 254}});
  std::ostringstream stream;
  ASSERT_TRUE(built.Write(stream, ::fst::FstWriteOptions("test")));
  // The header takes bytes 0 to 11, zeros fill 12 to 15 and the trie starts at 16. The old form is
  // made from this by changing the first byte and leaving out the zeros.
  const std::string file = stream.str();
  const auto read = Read(file);
  ASSERT_NE(read, nullptr);
  // The old form has its trie right behind the header.
  const auto read_old = Read(std::string("\1", 1) + file.substr(1, 11) + file.substr(16));
  ASSERT_NE(read_old, nullptr);
  // "aXbc" stops at the "X" and keeps the 1 of "a"; its "bc" isn't looked at.
  const struct {
    std::string_view units;
    float sum;
  } kCases[] = {{"", 0}, {"ab", 1}, {"abc", 128.5}, {"aXbc", 1}, {"x", INFINITY}, {"b", 0}};
  for (const auto& c : kCases) {
    for (const WeightDiscounter* discounter :
         std::initializer_list<const WeightDiscounter*>{&built, read.get(), read_old.get()}) {
      // Exact comparison works because all the sums are exact in binary.
      EXPECT_EQ(discounter->Discount(c.units), c.sum) << c.units;
    }
  }
  WeightDiscounter::Cursor none(nullptr);
  EXPECT_FALSE(none.Descend('a'));
  EXPECT_EQ(none.Value(), 0);
}

TEST(WeightDiscounterTest, RefusesDamagedFiles) {
  std::ostringstream stream;
  WeightDiscounter(1, {{"a", 2}}).Write(stream, ::fst::FstWriteOptions("test"));
  const std::string file = stream.str();
  for (size_t size = 0; size < file.size(); ++size) {
    EXPECT_EQ(Read(file.substr(0, size)), nullptr) << size;
  }
  // Only the version differs here, so the refusal can't come from a damaged trie.
  EXPECT_EQ(Read("\3" + file.substr(1)), nullptr);
}

}  // namespace
}  // namespace decoder
}  // namespace keyboard
