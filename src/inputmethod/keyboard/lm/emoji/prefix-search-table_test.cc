/*
 * Sends tables through Write and Read, and checks that Read gives null for a file that is cut
 * short or damaged. One test sets two tables between other text, so each Read must start where the
 * stream stands and stop right behind its table. The other cuts one small file at every length and
 * changes single bytes.
 */
#include "inputmethod/keyboard/lm/emoji/prefix-search-table.h"

#include <gtest/gtest.h>

#include <sstream>

namespace keyboard {
namespace lm {
namespace emoji {
namespace {

std::unique_ptr<PrefixSearchTable> Read(const std::string& file) {
  std::istringstream stream(file);
  return PrefixSearchTable::Read(stream);
}

TEST(PrefixSearchTableTest, ReadsFromTheMiddleOfAFile) {
  // The longest entry that Write takes; the next test has one byte more.
  const std::string long_entry(255, 'x');
  std::stringstream stream;
  stream << "before";
  ASSERT_TRUE(Write(PrefixSearchTable({}, {{}, {1, 0}}, {"", long_entry}), stream));
  ASSERT_TRUE(Write(PrefixSearchTable(), stream));
  stream << "after";
  stream.seekg(6);
  const auto first = PrefixSearchTable::Read(stream);
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(first->entries(), (std::vector<std::string>{"", long_entry}));
  EXPECT_EQ(first->metadata_id_to_entry_id_map(),
            (std::vector<PrefixSearchTable::EntryIds>{{}, {1, 0}}));
  // Works only if the first Read took exactly its own bytes, for the second table follows without
  // a gap.
  EXPECT_NE(PrefixSearchTable::Read(stream), nullptr);
  std::string rest;
  stream >> rest;
  EXPECT_EQ(rest, "after");
}

TEST(PrefixSearchTableTest, RefusesWhatItCannotReadBack) {
  std::ostringstream stream;
  EXPECT_FALSE(Write(PrefixSearchTable({}, {}, {std::string(256, 'x')}), stream));
  // The refusal must come before a byte is written: the next table goes into the same stream.
  EXPECT_EQ(stream.str(), "");

  ASSERT_TRUE(Write(PrefixSearchTable({}, {{5}}, {"abc"}), stream));
  const std::string file = stream.str();
  for (size_t size = 0; size < file.size(); ++size) {
    EXPECT_EQ(Read(file.substr(0, size)), nullptr) << size;
  }
  // From the end: the entry, its length, the size of the entries, their number, the map.
  for (const size_t place : {file.size() - 8, file.size() - 16, file.size() - 24, file.size() - 40,
                             size_t{8}, size_t{0}}) {
    std::string damaged = file;
    ++damaged[place];
    EXPECT_EQ(Read(damaged), nullptr) << place;
  }
}

}  // namespace
}  // namespace emoji
}  // namespace lm
}  // namespace keyboard
