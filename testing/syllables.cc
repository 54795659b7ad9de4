/*
 * Packs syllable sets into one byte string: a short header, the serialized sets in the order of
 * their keys' ids in a trie, then that trie, aligned to 16 bytes within the larger file.
 */
#include "testing/syllables.h"

#include <marisa/iostream.h>
#include <marisa/keyset.h>
#include <marisa/trie.h>

#include <cstdint>
#include <sstream>
#include <vector>

namespace fixtures {
namespace {

template <typename T>
void Append(T value, std::string* bytes) {
  bytes->append(reinterpret_cast<const char*>(&value), sizeof value);
}

}  // namespace

std::string SyllableFile(
    const std::map<std::string, keyboard::decoder::fst::SyllableSet>& sets_by_keys, int offset) {
  marisa::Keyset keys;
  for (const auto& [key, set] : sets_by_keys) keys.push_back(key.data(), key.size());
  marisa::Trie trie;
  trie.build(keys);
  std::vector<std::string> sets(keys.size());
  for (size_t i = 0; i < keys.size(); ++i) {
    const std::string key(keys[i].ptr(), keys[i].length());
    // build() has stored each key's id in the keyset.
    sets[keys[i].id()] = sets_by_keys.at(key).SerializeAsString();
  }
  std::ostringstream image;
  marisa::write(image, trie);

  std::string bytes;
  Append<int32_t>(1, &bytes);
  Append<int32_t>(sets.size(), &bytes);
  for (const std::string& set : sets) {
    Append<int32_t>(set.size(), &bytes);
    bytes += set;
  }
  // The size leaves out the padding. One set of 5 bytes makes 25 bytes up to here, so 7 zeros
  // follow when `offset` is 0.
  Append<int64_t>(image.str().size(), &bytes);
  while ((bytes.size() + offset) % 16 != 0) bytes += '\0';
  return bytes + image.str();
}

}  // namespace fixtures
