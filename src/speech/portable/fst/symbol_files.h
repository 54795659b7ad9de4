#ifndef SPEECH_PORTABLE_FST_SYMBOL_FILES_H_
#define SPEECH_PORTABLE_FST_SYMBOL_FILES_H_

#include <fst/symbol-table.h>

#include <istream>
#include <memory>
#include <string>

namespace speech {

// Read a table of symbols whose keys can be labels of an FST, from a text file or from the current
// position of a binary file. Null after an ERROR line, also for a file that is cut or damaged.
std::unique_ptr<fst::SymbolTable> ReadTextSymbols(const std::string& path);
std::unique_ptr<fst::SymbolTable> ReadBinarySymbols(std::istream& stream, const std::string& path);

}  // namespace speech

#endif  // SPEECH_PORTABLE_FST_SYMBOL_FILES_H_
