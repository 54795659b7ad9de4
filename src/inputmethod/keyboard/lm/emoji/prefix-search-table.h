#ifndef INPUTMETHOD_KEYBOARD_LM_EMOJI_PREFIX_SEARCH_TABLE_H_
#define INPUTMETHOD_KEYBOARD_LM_EMOJI_PREFIX_SEARCH_TABLE_H_

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>
#include <vector>

#include "speech/portable/marisa/marisa_trie.h"

namespace keyboard {
namespace lm {
namespace emoji {

// A trie of keys that lead over metadata ids to entries. The engine keeps it for its host and asks
// it nothing.
class PrefixSearchTable {
 public:
  using EntryIds = std::vector<int32_t>;

  PrefixSearchTable() = default;
  PrefixSearchTable(speech::MarisaTrie trie, std::vector<EntryIds> metadata_id_to_entry_id_map,
                    std::vector<std::string> entries);

  // Null after an ERROR line.
  static std::unique_ptr<PrefixSearchTable> ReadFromFile(const std::string& path);
  // Leaves the stream behind the table.
  static std::unique_ptr<PrefixSearchTable> Read(std::istream& stream);

  const speech::MarisaTrie& trie() const { return trie_; }
  const std::vector<EntryIds>& metadata_id_to_entry_id_map() const {
    return metadata_id_to_entry_id_map_;
  }
  const std::vector<std::string>& entries() const { return entries_; }

 private:
  bool ReadParts(std::istream& stream);
  bool ReadTrie(std::istream& stream);

  std::string trie_image_;  // holds a trie that was read
  speech::MarisaTrie trie_;
  std::vector<EntryIds> metadata_id_to_entry_id_map_;
  std::vector<std::string> entries_;
};

// False after an ERROR line, also for entries of more than 255 bytes.
bool Write(const PrefixSearchTable& table, std::ostream& stream);

}  // namespace emoji
}  // namespace lm
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_LM_EMOJI_PREFIX_SEARCH_TABLE_H_
