#ifndef SPEECH_PORTABLE_FST_COMPACT_COMPACT_SYMBOL_TABLE_H_
#define SPEECH_PORTABLE_FST_COMPACT_COMPACT_SYMBOL_TABLE_H_

#include <fst/symbol-table.h>

#include <istream>
#include <memory>
#include <ostream>
#include <string>

namespace speech {

// A symbol table for large vocabularies that cannot be changed: the symbols lie in a trie and the
// labels in a packed table, both used in place in the file. Copies share them, and so may threads.
class CompactSymbolTable : public fst::SymbolTable {
 public:
  // Holds the same symbols and labels.
  explicit CompactSymbolTable(const fst::SymbolTable& table);

  // Null after an ERROR line. `source` names the stream in messages; when it is the file's path,
  // the file is mapped.
  static std::unique_ptr<CompactSymbolTable> Read(const std::string& filename);
  static std::unique_ptr<CompactSymbolTable> Read(std::istream& stream, const std::string& source);

  CompactSymbolTable* Copy() const override { return new CompactSymbolTable(*this); }

  using fst::SymbolTable::Write;
  bool Write(const std::string& filename) const;

 private:
  class Impl;

  CompactSymbolTable(const CompactSymbolTable&) = default;
  explicit CompactSymbolTable(std::shared_ptr<Impl> impl);
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_COMPACT_COMPACT_SYMBOL_TABLE_H_
