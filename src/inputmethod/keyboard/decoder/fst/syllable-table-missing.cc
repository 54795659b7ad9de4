// Until the table itself is there.
#include "inputmethod/keyboard/decoder/fst/syllable-table.h"

namespace keyboard {
namespace decoder {

__attribute__((weak)) std::unique_ptr<SyllableTable> SyllableTable::Read(
    const std::string&, bool, bool, const ::fst::SymbolTable*) {
  return nullptr;
}
__attribute__((weak)) std::unique_ptr<SyllableTable> SyllableTable::Read(
    std::istream&, const std::string&, bool, bool, const ::fst::SymbolTable*) {
  return nullptr;
}
__attribute__((weak)) bool SyllableTable::Write(std::ostream&) const { return false; }

}  // namespace decoder
}  // namespace keyboard
