/*
 * Compares the ids with those of a plain map over many random keys, then checks the log lines for
 * repeated keys.
 */
#include "util/gtl/compacttrie.h"

#include <gtest/gtest.h>

#include <map>
#include <random>

#include "base/logging.h"
#include "platform/android-log.h"

namespace gtl {
namespace {

TEST(CompactTrieTest, NumbersKeysInOrderOfFirstUse) {
  CompactTrie trie;
  std::map<std::string, int> model;
  std::mt19937 random(1);
  for (int i = 0; i < 20000; ++i) {
    // Short keys over four byte values repeat often and contain zero bytes and bytes above 127.
    std::string key(random() % 6, '\0');
    for (char& c : key) c = static_cast<char>(random() % 4 * 85);  // 0, 85, 170, 255
    if (random() % 8 == 0) key += std::string(200, 'x');
    const int next = static_cast<int>(model.size());
    // For a known key `emplace` changes nothing and returns the entry with its first id.
    ASSERT_EQ(trie.AddKeyValue(key), model.emplace(key, next).first->second);
  }
  std::string key;
  for (const auto& [text, id] : model) {
    ASSERT_TRUE(trie.GetKey(id, &key));
    ASSERT_EQ(key, text);
  }
  EXPECT_FALSE(trie.GetKey(-1, &key));
  EXPECT_FALSE(trie.GetKey(model.size(), &key));
}

TEST(CompactTrieTest, TellsOfDuplicatesWhenAsked) {
  base_logging::SetVLogLevel("compacttrie", 3);
  CompactTrie trie;
  for (const char* key : {"", "abc", "ab"}) trie.AddKeyValue(key);
  // Drops what was logged so far, so that only the second pass is compared.
  platform::TakeLogEntries();
  for (const char* key : {"", "abc", "ab"}) trie.AddKeyValue(key);
  base_logging::SetVLogLevel("compacttrie", 0);

  std::string texts;
  for (const platform::LogEntry& entry : platform::TakeLogEntries()) {
    // Cuts off everything up to the first space, leaving the message.
    texts += entry.text.substr(entry.text.find(' ') + 1);
  }
  EXPECT_EQ(
      texts,
      "empty key already present\nduplicated key: \"abc\"\nduplicated key (prefix): \"ab\"\n");
}

}  // namespace
}  // namespace gtl
