#ifndef SPEECH_PORTABLE_FST_AUGMENTED_SYMBOL_TABLE_H_
#define SPEECH_PORTABLE_FST_AUGMENTED_SYMBOL_TABLE_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <memory>
#include <ostream>
#include <string>

namespace speech {

// A fixed symbol table together with symbols that are added at run time, whose labels begin where
// those of the fixed table end. The owner can mark labels; a label loses its mark when it is added
// again or removed.
//
// Written are the added symbols alone, and the name is theirs.
class AugmentedSymbolTable : public fst::SymbolTable {
 public:
  explicit AugmentedSymbolTable(const fst::SymbolTable& base);

  // Without the marks.
  AugmentedSymbolTable* Copy() const override;

  const fst::SymbolTable& GetBaseSymbols() const;
  const fst::SymbolTable& GetAddedSymbols() const;

  void SetAugmentedKey(int64_t label);
  // Requires label < AvailableKey().
  bool IsAugmentedKey(int64_t label) const;

  bool WriteText(std::ostream& stream,
                 const fst::SymbolTableTextOptions& options = fst::SymbolTableTextOptions()) const {
    return GetAddedSymbols().WriteText(stream, options);
  }
  bool WriteText(const std::string& filename) const {
    return GetAddedSymbols().WriteText(filename);
  }

 private:
  class AugmentedImpl;

  explicit AugmentedSymbolTable(std::shared_ptr<AugmentedImpl> impl);
  AugmentedSymbolTable(const AugmentedSymbolTable&) = delete;
};

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_AUGMENTED_SYMBOL_TABLE_H_
