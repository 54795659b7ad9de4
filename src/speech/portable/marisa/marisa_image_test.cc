/*
 * Checks the image test from both sides: images built from generated keys must pass, and images
 * with one flipped bit must either be refused or be usable without leaving the memory. Keys makes
 * the strings and ImageOf turns them into an image through MarisaTrie. The generators have fixed
 * seeds, so each run sees the same keys and the same damage.
 */
#include "speech/portable/marisa/marisa_image.h"

#include <gtest/gtest.h>
#include <marisa/base.h>

#include <random>
#include <sstream>
#include <string>
#include <vector>

#include "speech/portable/marisa/marisa_trie.h"

namespace speech {
namespace {

// Lengths run from 0 to 11 before the suffix, so empty and repeated keys can occur. Every third
// key shares an ending, and without `is_text` the bytes take any value, 0 included.
std::vector<std::string> Keys(int count, bool is_text) {
  std::mt19937 random(count);
  std::vector<std::string> keys;
  for (int i = 0; i < count; ++i) {
    std::string& key = keys.emplace_back();
    for (int length = random() % 12; length > 0; --length) {
      key += is_text ? 'a' + random() % 5 : random();
    }
    if (i % 3 == 0) key += "ending";
  }
  return keys;
}

std::string ImageOf(const std::vector<std::string>& keys, int config) {
  const auto keyset = MarisaTrie::NewKeyset();
  for (const std::string& key : keys) MarisaTrie::AddKey(keyset.get(), key, 1);
  std::ostringstream stream;
  EXPECT_TRUE(MarisaTrie::Build(keyset.get(), config)->Write(stream));
  return stream.str();
}

TEST(MarisaImageTest, AcceptsWhatTheLibraryWrites) {
  for (const int num_tries : {1, 2, 3, 7}) {
    for (const int tail : {MARISA_TEXT_TAIL, MARISA_BINARY_TAIL}) {
      for (const int count : {0, 1, 2, 10, 1000, 20000}) {
        for (const bool is_text : {true, false}) {
          const std::string image = ImageOf(Keys(count, is_text), num_tries | tail);
          EXPECT_TRUE(IsSoundMarisaImage(image.data(), image.size()))
              << num_tries << " " << tail << " " << count << " " << is_text;
        }
      }
    }
  }
}

// What is accepted may hold other keys, but looking them up must stay within the image.
TEST(MarisaImageTest, RefusesImagesThatLeadOutOfThem) {
  std::mt19937 random(1);
  for (const int tail : {MARISA_TEXT_TAIL, MARISA_BINARY_TAIL}) {
    const std::vector<std::string> keys = Keys(300, true);
    const std::string image = ImageOf(keys, 3 | tail);
    int num_refused = 0;
    for (int i = 0; i < 1000; ++i) {
      std::string damaged = image;
      damaged[random() % image.size()] ^= 1 << random() % 8;
      const auto trie = MarisaTrie::Map(damaged.data(), damaged.size());
      if (!trie.ok()) {
        ++num_refused;
        continue;
      }
      for (const std::string& key : keys) trie->Lookup(key);
      for (size_t id = 0; id < trie->num_keys(); ++id) trie->Restore(id);
      trie->Predict("a", [](std::string_view, int32_t) { return true; });
    }
    // A flip may leave a sound image, for instance when it only changes a letter, so the bound
    // asks for more than half of the 1000 rounds and not for all.
    EXPECT_GT(num_refused, 500);
  }
}

}  // namespace
}  // namespace speech
