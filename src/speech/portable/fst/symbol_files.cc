#include "speech/portable/fst/symbol_files.h"

#include <cstdint>
#include <fstream>
#include <limits>

#include "base/logging.h"
#include "speech/portable/fst/fst_file.h"

namespace speech {
namespace {

std::unique_ptr<fst::SymbolTable> CheckSymbols(fst::SymbolTable* symbols, const std::string& path) {
  std::unique_ptr<fst::SymbolTable> checked(symbols);
  if (symbols != nullptr && symbols->AvailableKey() <= std::numeric_limits<int32_t>::max()) {
    return checked;
  }
  LOG(ERROR) << "Can't read SymbolTable from file " << path;
  return nullptr;
}

}  // namespace

std::unique_ptr<fst::SymbolTable> ReadTextSymbols(const std::string& path) {
  std::ifstream stream(path);
  return CheckSymbols(stream ? fst::SymbolTable::ReadText(stream, path) : nullptr, path);
}

// The library allocates by the sizes that it finds.
std::unique_ptr<fst::SymbolTable> ReadBinarySymbols(std::istream& stream, const std::string& path) {
  fst::FstHeader header;
  header.SetFlags(fst::FstHeader::HAS_ISYMBOLS);
  FstScanner scanner(stream);
  const bool complete = scanner.SkipSymbols(header);
  scanner.Rewind();
  return CheckSymbols(complete ? fst::SymbolTable::Read(stream, path) : nullptr, path);
}

}  // namespace speech
