/*
 * Checks the trie in both formats: sets are built, written and mapped again, and sample images of
 * the older format come from the test data. ReadSample and BuildTrie supply the tries; several
 * tests then loop over pointers to two tries, which must meet the same expectations. The last test
 * feeds cut images, which must be refused, and altered ones, which may map but must not crash or
 * hang.
 */
#include "speech/portable/marisa/marisa_trie.h"

#include <gtest/gtest.h>

#include <set>
#include <sstream>
#include <string>
#include <vector>

#include "absl/strings/escaping.h"
#include "testing/files.h"

namespace speech {
namespace {

std::string ReadSample(const std::string& name) {
  return fixtures::ReadFile(TEST_DATA "/marisa-0.1.5/" + name);
}

MarisaTrie BuildTrie(const std::vector<std::string>& keys) {
  auto keyset = MarisaTrie::NewKeyset();
  for (const std::string& key : keys) MarisaTrie::AddKey(keyset.get(), key, 1);
  return MarisaTrie::Build(keyset.get(), 0).value();
}

TEST(MarisaTrieTest, FindsWhatItWasBuiltFrom) {
  // Seven entries but six different keys: "be" comes twice, and there is an empty key, one with a
  // zero byte inside and one outside ASCII.
  const std::vector<std::string> keys = {"be", "b", std::string("a\0b", 3), "", "bee", "be", "ä"};
  auto keyset = MarisaTrie::NewKeyset();
  for (const std::string& key : keys) MarisaTrie::AddKey(keyset.get(), key, 1);
  EXPECT_EQ(MarisaTrie::KeysetSize(*keyset), 7u);
  const MarisaTrie built = MarisaTrie::Build(keyset.get(), 0).value();
  EXPECT_EQ(MarisaTrie::KeysetSize(*keyset), 0u);
  EXPECT_EQ(MarisaTrie::KeysetKeyId(*keyset, 7), -1);

  std::ostringstream stream;
  ASSERT_TRUE(built.Write(stream));
  // The extra bytes show that ImageSize comes from the image and not from the size given to Map.
  const std::string image = stream.str() + "other data";
  const MarisaTrie mapped = MarisaTrie::Map(image.data(), image.size()).value();
  EXPECT_EQ(mapped.ImageSize(), stream.str().size());
  for (const MarisaTrie* trie : {&built, &mapped}) {
    EXPECT_EQ(trie->num_keys(), 6u);
    for (size_t i = 0; i < keys.size(); ++i) {
      // Build has emptied the set, but the ids it saved still answer here; entries 0 and 5 are
      // both "be" and must share one.
      EXPECT_EQ(trie->Lookup(keys[i]), MarisaTrie::KeysetKeyId(*keyset, i));
      EXPECT_EQ(trie->Restore(trie->Lookup(keys[i])), keys[i]);
    }
    EXPECT_EQ(trie->Lookup("a"), -1);
    EXPECT_EQ(trie->Restore(6), "");
  }
}

TEST(MarisaTrieTest, SearchesByPrefix) {
  const std::string image = ReadSample("words.img");
  std::vector<std::string> words;
  const MarisaTrie legacy = MarisaTrie::Map(image.data(), image.size()).value();
  for (size_t i = 0; i < legacy.num_keys(); ++i) words.push_back(legacy.Restore(i));
  // The same words may get other ids in the current format, so the checks below compare restored
  // keys rather than ids.
  const MarisaTrie current = BuildTrie(words);
  for (const MarisaTrie* trie : {&legacy, &current}) {
    std::vector<std::string> prefixes;
    for (const auto& match : trie->FindPrefixes("players!")) {
      prefixes.push_back(trie->Restore(match.key_id));
      EXPECT_EQ(prefixes.back().size(), match.length);
    }
    EXPECT_EQ(prefixes, (std::vector<std::string>{"play", "player", "players"}));

    std::set<std::string> completions;
    trie->Predict("play", [&](std::string_view key, int32_t key_id) {
      EXPECT_EQ(trie->Lookup(key), key_id);
      // A key that comes twice makes emplace answer false, which ends the walk and would leave
      // later words out of the set.
      return completions.emplace(key).second;
    });
    EXPECT_EQ(completions,
              (std::set<std::string>{"play", "played", "player", "players", "playing"}));
    int visited = 0;
    // Answers true for the first two keys and false for the third, so the count must stop at 3.
    trie->Predict("", [&](std::string_view, int32_t) { return ++visited < 3; });
    EXPECT_EQ(visited, 3);
  }
}

TEST(MarisaTrieTest, IsEmptyByDefaultAndAfterAMove) {
  MarisaTrie moved = BuildTrie({"a"});
  // The move leaves both pointers of `moved` null, and such a trie answers as the shared empty
  // one.
  const MarisaTrie other = std::move(moved);
  EXPECT_EQ(other.Lookup("a"), 0);
  const MarisaTrie fresh;
  for (const MarisaTrie* trie : {&fresh, const_cast<const MarisaTrie*>(&moved)}) {
    EXPECT_EQ(trie->num_keys(), 0u);
    EXPECT_EQ(trie->Lookup("a"), -1);
    EXPECT_EQ(trie->Restore(0), "");
    std::ostringstream stream;
    EXPECT_TRUE(trie->Write(stream));
  }
}

TEST(MarisaTrieTest, ReadsImagesOfTheOlderGeneration) {
  for (const std::string name : {"words", "binary500", "empty"}) {
    SCOPED_TRACE(name);
    const std::string image = ReadSample(name + ".img");
    testing::internal::CaptureStderr();
    const auto trie = MarisaTrie::Map(image.data(), image.size());
    // Ends the capture before the assertion below can leave the test.
    const std::string log = testing::internal::GetCapturedStderr();
    ASSERT_TRUE(trie.ok()) << trie.status();
    EXPECT_NE(log.find("deprecated v0.1.5 format"), std::string::npos);

    std::istringstream lines(ReadSample(name + ".txt"));
    // Counts the lines and serves as the expected id: line n must describe key n. The hex column
    // holds the bytes, so a key may contain a tab or a line break.
    size_t num_keys = 0;
    for (std::string id, hex, text; std::getline(lines, id, '\t') &&
                                    std::getline(lines, hex, '\t') && std::getline(lines, text);
         ++num_keys) {
      const std::string key = absl::HexStringToBytes(hex);
      EXPECT_EQ(trie.value().Restore(num_keys), key);
      EXPECT_EQ(trie.value().Lookup(key), static_cast<int32_t>(num_keys));
      EXPECT_EQ(trie.value().Lookup(key + "\x01"), -1);
    }
    EXPECT_EQ(trie.value().num_keys(), num_keys);
    std::ostringstream stream;
    EXPECT_TRUE(trie.value().Write(stream));
    EXPECT_EQ(stream.str(), image);
    EXPECT_EQ(trie.value().ImageSize(), image.size());
  }
  const std::string never_built(92, '\0');
  EXPECT_EQ(MarisaTrie::Map(never_built.data(), 92).value().num_keys(), 0u);
}

TEST(MarisaTrieTest, RefusesDamagedImages) {
  const auto status = MarisaTrie::Map("no trie", 7).status();
  EXPECT_EQ(status.code(), util::kUnknown);
  EXPECT_NE(status.message().find(": failed to read from stream (v0.2.x and v0.1.5)"),
            std::string::npos);

  // Almost two billion nodes and keys, for which callers would make room.
  std::ostringstream stream;
  ASSERT_TRUE(BuildTrie({"a", "b", "c"}).Write(stream));
  // Starts behind the 16 bytes of the header and overwrites two neighbouring 32-bit numbers at a
  // time. The bytes 00 00 00 70, low byte first, are 0x70000000 or 1,879,048,192. A trie that
  // still maps must report fewer keys than its image has bits.
  for (size_t place = 16; place + 8 <= stream.str().size(); place += 4) {
    std::string lying = stream.str();
    lying.replace(place, 8, std::string("\0\0\0\x70\0\0\0\x70", 8));
    const auto trie = MarisaTrie::Map(lying.data(), lying.size());
    EXPECT_LT(trie.ok() ? trie.value().num_keys() : 0, 8 * lying.size()) << place;
  }

  for (const char* name : {"words.img", "binary500.img"}) {
    const std::string image = ReadSample(name);
    for (size_t size = 0; size < image.size(); ++size) {
      const std::string cut = image.substr(0, size);
      EXPECT_FALSE(LegacyTrie().Map(cut.data(), size)) << size;
    }
    for (size_t i = 0; i < image.size(); ++i) {  // no lookup may leave the image or hang
      std::string damaged = image;
      // `%` binds tighter than `<<`, so one bit changes per round: in byte 10 it is bit 2.
      damaged[i] ^= 1 << i % 8;
      LegacyTrie trie;
      if (!trie.Map(damaged.data(), damaged.size())) continue;
      for (size_t id = 0; id < trie.num_keys(); id += 5) trie.Lookup(trie.Restore(id));
    }
  }
}

}  // namespace
}  // namespace speech
