/*
 * Checks the tries against plain maps and sets that hold the same keys. The usual path is to build
 * a trie, write it to a string with Image, map or read that string, and ask the built and the
 * mapped trie the same questions. Random keys come from fixed seeds, so each run sees the same
 * ones. Small key sets written out by hand pin down the numbering of nodes and the bits of the
 * shape, and damaged records test what Read refuses.
 */
#include "inputmethod/keyboard/lm/louds/louds-trie.h"

#include <gtest/gtest.h>

#include <map>
#include <random>
#include <set>
#include <sstream>
#include <string>

#include "inputmethod/keyboard/lm/louds/louds-ngram-trie.h"

namespace keyboard::lm {
namespace {

using louds::LoudsKeySet;
using louds::LoudsTrie;
using triemap::LoudsNgramTrie;
using triemap::NgramEntry;

// Works for whatever has a Write that takes a MarisaWriter. Mapped tries point into the string
// returned here, so the tests keep it in a variable that outlives them.
template <typename T>
std::string Image(const T& object) {
  std::ostringstream stream;
  speech::MarisaWriter writer(&stream);
  object.Write(&writer);
  return stream.str();
}

std::map<std::string, uint8_t> RandomWords() {
  std::mt19937 random(1);
  // Bytes above 127 are negative where char is signed, so these keys fail if labels are not
  // compared as unsigned numbers. "a" is a key and also a prefix of another, which gives a
  // terminal with children.
  std::map<std::string, uint8_t> words = {{"\xc3\xa4", 1}, {"a\xff", 2}, {"a", 3}};
  while (words.size() < 2000) {
    std::string word;
    for (int length = random() % 7 + 1; length > 0; --length) word += "abcdefgh"[random() % 8];
    words[word] = random();
  }
  return words;
}

TEST(LoudsTrieTest, MapsKeysToValues) {
  const auto words = RandomWords();
  LoudsTrie<char, uint8_t> built;
  built.Build(words);
  const std::string image = Image(built);
  LoudsTrie<char, uint8_t> mapped;
  speech::MarisaMapper mapper(image);
  ASSERT_TRUE(mapped.Map(&mapper));
  EXPECT_EQ(mapper.bytes_left(), 0u);

  // Each distinct prefix is one node, and the empty one stands for the root, so the size of this
  // set is the number of nodes.
  std::set<std::string> prefixes = {""};
  for (const auto& entry : words) {
    for (size_t length = 1; length <= entry.first.size(); ++length) {
      prefixes.insert(entry.first.substr(0, length));
    }
  }
  for (const auto* trie : {&built, &mapped}) {
    EXPECT_EQ(trie->num_nodes(), prefixes.size());
    for (const std::string& prefix : prefixes) {
      const int32_t node = trie->FindNode(prefix);
      ASSERT_GE(node, 0) << prefix;
      const auto word = words.find(prefix);
      const int32_t index = trie->TerminalIndex(node);
      ASSERT_EQ(index >= 0, word != words.end()) << prefix;
      if (index >= 0) {
        ASSERT_EQ(trie->Value(index), word->second);
      }

      int num_children = 0;
      auto children = trie->GetChildIterator(node);
      for (; !children->Done(); children->Next(), ++num_children) {
        const auto [label, child] = children->Value();
        ASSERT_EQ(trie->FindNode(prefix + label), child);
      }
      // The loop has used up the iterator, so Value() logs an error and returns no child.
      EXPECT_EQ(children->Value().second, -1);
      EXPECT_EQ(trie->HasChildren(node), num_children > 0);
      // No key contains a 'z', so the search among the children must end without a match.
      EXPECT_EQ(trie->FindChild(node, 'z'), -1);
    }
  }
  EXPECT_FALSE(built.GetChildIterator(-1).has_value());
}

TEST(LoudsTrieTest, MayBeEmpty) {
  LoudsTrie<char, louds::NoValue> trie;
  trie.Build(std::map<std::string, louds::NoValue>());
  const std::string image = Image(trie);
  speech::MarisaMapper mapper(image);
  // The image is a copy, so the trie that wrote it can be mapped onto it.
  ASSERT_TRUE(trie.Map(&mapper));
  EXPECT_EQ(trie.num_nodes(), 1u);
  EXPECT_FALSE(trie.HasChildren(0));
  EXPECT_EQ(trie.FindNode(std::string("a")), -1);
}

// The nodes are 1 for {5}, 2 for {9} and 3 for {5, 7}. After "10" the root adds "110", node 1
// "10", and nodes 2 and 3 a "0" each: nine bits, which is 2 * 4 + 1 for four nodes.
TEST(LoudsKeySetTest, HasItsShapeInTheImage) {
  LoudsKeySet<uint16_t> keys;
  ASSERT_TRUE(keys.Build({{5}, {9}, {5, 7}}));
  const std::string image = Image(keys);
  EXPECT_EQ(image[8], 0b00101101);  // 101101000, from the lowest bit
  EXPECT_EQ(image[16], 9);
  EXPECT_EQ(keys.FindNode(std::vector<int>{5, 7}), 3);
  EXPECT_EQ(keys.FindNode(std::vector<int>{9}), 2);
  EXPECT_EQ(keys.FindChild(0, 7), -1);
  EXPECT_EQ(keys.TerminalIndex(0), -1);
  EXPECT_EQ(keys.TerminalIndex(3), 2);

  // {5, 7} finds no parent {5}, and Build gives up once it has tried every key before it.
  EXPECT_FALSE(keys.Build({{9}, {5, 7}}));
}

std::vector<NgramEntry> RandomNgrams() {
  std::mt19937 random(2);
  std::set<std::vector<uint16_t>> ngrams;
  for (int i = 0; i < 1000; ++i) {
    std::vector<uint16_t> ngram;
    for (int length = random() % 3 + 1; length > 0; --length) {
      ngram.push_back(random() % 40 * 1600);
      // Inserting after each term makes every prefix an entry, as Build demands. The set orders
      // {0, 1600} before {1600}, so Build has to sort by length itself.
      ngrams.insert(ngram);
    }
  }
  std::vector<NgramEntry> entries;
  for (const auto& ngram : ngrams) {
    entries.push_back({ngram,
                       {static_cast<uint32_t>(7 + random() % 1000),
                        static_cast<uint16_t>(18000 + random() % 500)}});
  }
  return entries;
}

TEST(LoudsNgramTrieTest, KeepsCountsAndTimes) {
  for (const auto& entries : {RandomNgrams(), std::vector<NgramEntry>()}) {
    const auto built = LoudsNgramTrie::Build(entries);
    ASSERT_NE(built, nullptr);
    const std::string record = Image(*built);
    EXPECT_EQ(record.size() % 16, 0u);
    speech::MarisaMapper mapper(record);
    const auto read = LoudsNgramTrie::Read(&mapper);
    ASSERT_NE(read, nullptr);
    EXPECT_EQ(mapper.bytes_left(), 0u);
    // A trie that was read writes its mapped bytes out again, so the records must be equal.
    EXPECT_TRUE(Image(*read) == record);
    for (const auto* trie : {built.get(), read.get()}) {
      for (const NgramEntry& entry : entries) {
        const auto value = trie->GetValue(trie->FindNode(entry.term_ids));
        ASSERT_EQ(value.count, entry.value.count);
        ASSERT_EQ(value.time, entry.value.time);
      }
      EXPECT_EQ(trie->HasChildren(0), !entries.empty());
      // The root is no n-gram, so it gives zeros even when there are entries.
      EXPECT_EQ(trie->GetValue(0).count, 0u);
    }
  }
  EXPECT_EQ(LoudsNgramTrie::Build({{{5, 7}, {}}}), nullptr);
}

TEST(LoudsNgramTrieTest, RefusesDamagedRecords) {
  auto entries = RandomNgrams();
  const std::string record = Image(*LoudsNgramTrie::Build(entries));
  // The parts are padded to 16 bytes, so these cuts include each boundary between them.
  for (size_t size = 0; size < record.size(); size += 16) {
    speech::MarisaMapper mapper(record.data(), size);
    EXPECT_EQ(LoudsNgramTrie::Read(&mapper), nullptr) << size;
  }
  for (size_t i = 0; i < record.size(); i += 3) {  // no lookup may leave the record
    std::string damaged = record;
    // Steps of 3 go through all eight bits in turn: bit 0, 3, 6, 1 and so on.
    damaged[i] ^= 1 << i % 8;
    speech::MarisaMapper mapper(damaged);
    const auto trie = LoudsNgramTrie::Read(&mapper);
    // Some damage, such as another label, can still leave a well-formed trie. That is allowed, as
    // long as lookups stay inside the record.
    if (trie == nullptr) continue;
    for (size_t k = 0; k < entries.size(); k += 50) {
      // A key that is no longer found gives -1, which would end GetValue before it reads the
      // arrays; node 1 is asked for instead.
      trie->GetValue(std::max(trie->FindNode(entries[k].term_ids), 1));
    }
  }
}

}  // namespace
}  // namespace keyboard::lm
