#include "speech/portable/fst/symbol_files.h"

#include <algorithm>
#include <cstdint>
#include <fstream>
#include <limits>
#include <utility>
#include <vector>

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

// The library knows at once where the keys 0, 1, 2 and so on are when they were added in order, and
// searches for all others.
std::unique_ptr<fst::SymbolTable> Sort(const fst::SymbolTable& symbols) {
  std::vector<int64_t> keys;
  for (const auto& entry : symbols) keys.push_back(entry.Label());
  std::sort(keys.begin(), keys.end());
  auto sorted = std::make_unique<fst::SymbolTable>(symbols.Name());
  for (const int64_t key : keys) sorted->AddSymbol(symbols.Find(key), key);
  return sorted;
}

}  // namespace

std::unique_ptr<fst::SymbolTable> ReadTextSymbols(const std::string& path) {
  std::ifstream stream(path);
  auto symbols = CheckSymbols(stream ? fst::SymbolTable::ReadText(stream, path) : nullptr, path);
  if (symbols == nullptr) return nullptr;
  auto sorted = Sort(*symbols);
  // Of symbols with the same key it has only one.
  return sorted->NumSymbols() < symbols->NumSymbols() ? std::move(symbols) : std::move(sorted);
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
