#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FILTER_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FILTER_H_

#include <fst/mapped-file.h>
#include <fst/symbol-table.h>

#include <istream>
#include <memory>
#include <ostream>
#include <string>

#include "inputmethod/keyboard/lm/louds/louds-trie.h"

namespace keyboard {
namespace decoder {

struct EmptyValue {};

// A set of texts that belongs to a model, to be walked byte by byte. Threads may share it.
class WordFilter {
 public:
  using Trie = ::keyboard::lm::louds::LoudsTrie<char, EmptyValue>;

  // All symbols of the table, which is not kept.
  explicit WordFilter(const ::fst::SymbolTable& symbols);

  // Null after an ERROR line. `source` names the stream; when it is the path of a file, the file
  // can be mapped.
  static std::unique_ptr<WordFilter> Read(std::istream& stream, bool memory_map,
                                          const std::string& source);
  bool Write(std::ostream& stream) const;
  bool Write(const std::string& path) const;

  const Trie& trie() const { return trie_; }

 private:
  WordFilter() = default;

  std::unique_ptr<const ::fst::MappedFile> region_;  // holds a trie that was read
  Trie trie_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FILTER_H_
