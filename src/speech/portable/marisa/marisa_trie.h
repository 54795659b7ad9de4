#ifndef SPEECH_PORTABLE_MARISA_MARISA_TRIE_H_
#define SPEECH_PORTABLE_MARISA_MARISA_TRIE_H_

#include <marisa/keyset.h>
#include <marisa/trie.h>

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <ostream>
#include <string>
#include <string_view>
#include <vector>

#include "speech/portable/marisa/legacy_trie.h"
#include "util/task/status.h"
#include "util/task/statusor.h"

namespace speech {

// An immutable set of byte strings, each with an id below num_keys(), in little memory. Keeps the
// trie library and its exceptions to itself. Threads may share it.
class MarisaTrie {
 public:
  // The keys of a trie that is to be built.
  class Keyset {
   private:
    friend class MarisaTrie;
    marisa::Keyset keys_;
    std::vector<int32_t> built_ids_;
  };

  struct Match {
    size_t length;  // in bytes
    int32_t key_id;
  };

  // Empty.
  MarisaTrie() = default;

  static std::unique_ptr<Keyset> NewKeyset();
  static void AddKey(Keyset* keyset, std::string_view key, float weight);
  static size_t KeysetSize(const Keyset& keyset);
  // The id that the last Build gave to the i-th key; -1 for none.
  static int32_t KeysetKeyId(const Keyset& keyset, size_t i);

  // Takes the keys out of the set. `config` holds flags of the trie library, 0 its defaults.
  static util::StatusOr<MarisaTrie> Build(Keyset* keyset, int config);

  // Uses an image in place, also one of the older generation; it must outlive the trie. A damaged
  // image is refused or holds other keys: who has a checksum compares it first.
  static util::StatusOr<MarisaTrie> Map(const void* data, size_t size);

  // In the generation that the trie was read in.
  bool Write(std::ostream& stream) const;
  // What Write writes. A mapped trie may have had other data behind it.
  size_t ImageSize() const;

  int32_t Lookup(std::string_view key) const;  // -1: absent
  std::string Restore(size_t key_id) const;    // "" for an id out of range
  size_t num_keys() const;

  // The keys that `text` begins with, the shortest first.
  std::vector<Match> FindPrefixes(std::string_view text) const;

  // Hands out the keys that begin with `prefix`, until `visit` answers false.
  using Visitor = std::function<bool(std::string_view key, int32_t key_id)>;
  void Predict(std::string_view prefix, const Visitor& visit) const;

 private:
  const marisa::Trie& trie() const;

  // When both are null, the trie is the empty one that all share.
  std::unique_ptr<marisa::Trie> trie_;
  std::unique_ptr<LegacyTrie> legacy_trie_;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_MARISA_MARISA_TRIE_H_
