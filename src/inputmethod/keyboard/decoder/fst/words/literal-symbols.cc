/*
 * Finds out which of two ways a word symbol table writes literals, then collects the labels of the
 * begin marker, the end marker and the keys under that one way. The choice comes first in the
 * constructor, because the marker lookups and prefix() depend on it, and it never changes
 * afterwards. MakeLiteralSymbol and LiteralText undo each other when called on the same object.
 */
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"

#include "base/logging.h"
#include "speech/decoder2/key_pair_labels.h"

namespace keyboard {
namespace decoder {
namespace fst {
namespace {

constexpr std::string_view kBegin = "\x86";
constexpr std::string_view kEnd = "\x87";
constexpr std::string_view kCharPrefix = "\x9a";
constexpr std::string_view kLegacyBegin = "<OOV>";
constexpr std::string_view kLegacyEnd = "</OOV>";
constexpr std::string_view kLegacyCharPrefix = "___";

// The newer begin marker wins when a table has both. A table with neither counts as not legacy,
// and its begin label is then -1.
bool IsLegacy(const ::fst::SymbolTable& word_symbols) {
  return word_symbols.Find(kBegin) == ::fst::kNoSymbol &&
         word_symbols.Find(kLegacyBegin) != ::fst::kNoSymbol;
}

}  // namespace

LiteralSymbols::LiteralSymbols(const ::fst::SymbolTable& key_symbols,
                               const ::fst::SymbolTable& word_symbols)
    : legacy_(IsLegacy(word_symbols)),
      begin_label_(word_symbols.Find(legacy_ ? kLegacyBegin : kBegin)),
      end_label_(word_symbols.Find(legacy_ ? kLegacyEnd : kEnd)) {
  labels_.reserve(key_symbols.NumSymbols());
  for (const auto& key : key_symbols) {
    const std::string text = key.Symbol();
    if (key.Label() < kFirstKeySymbol || text == speech_decoder::keyboard::kSilenceSymbol) continue;
    labels_.insert(word_symbols.Find(MakeLiteralSymbol(text)));
  }
  // Each key that the word table lacks was inserted as kNoSymbol, so one erase drops them all.
  labels_.erase(::fst::kNoSymbol);
  if (legacy_) LOG(WARNING) << "LiteralSymbols uses legacy symbols";
}

std::string_view LiteralSymbols::prefix() const {
  return legacy_ ? kLegacyCharPrefix : kCharPrefix;
}

std::string LiteralSymbols::MakeLiteralSymbol(std::string_view text) const {
  return std::string(prefix()).append(text);
}

std::string LiteralSymbols::LiteralText(std::string_view symbol) const {
  // The size test keeps substr from throwing for a symbol shorter than the prefix. The prefix is
  // cut off by length and not compared.
  return symbol.size() < prefix().size() ? std::string()
                                         : std::string(symbol.substr(prefix().size()));
}

bool LiteralSymbols::IsLiteralChar(std::string_view symbol) {
  return symbol.substr(0, kCharPrefix.size()) == kCharPrefix;
}

std::vector<std::string> LiteralSymbols::LiteralCharSymbols(
    const ::fst::SymbolTable& symbols) const {
  std::vector<std::string> texts;
  texts.reserve(labels_.size());
  // Follows the hash set, so the order of the texts is not fixed.
  for (const int32_t label : labels_) texts.push_back(symbols.Find(label));
  return texts;
}

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard
