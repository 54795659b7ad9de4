#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_LITERAL_SYMBOLS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_LITERAL_SYMBOLS_H_

#include <fst/symbol-table.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Key symbols below this label carry no character.
constexpr int64_t kFirstKeySymbol = 10;

// How the word symbols of a model write a literal, text that is kept as typed: a begin marker, a
// symbol for each key, an end marker. Labels that the model lacks are -1.
//
//            begin    key c        end
//   now      0x86     0x9A c       0x87
//   legacy   <OOV>    ___c         </OOV>
class LiteralSymbols {
 public:
  // Reads both tables and keeps neither.
  LiteralSymbols(const ::fst::SymbolTable& key_symbols, const ::fst::SymbolTable& word_symbols);

  bool legacy() const { return legacy_; }
  int32_t begin_label() const { return begin_label_; }
  int32_t end_label() const { return end_label_; }
  // The symbols of all keys; never holds -1.
  const absl::flat_hash_set<int32_t>& labels() const { return labels_; }

  std::string MakeLiteralSymbol(std::string_view text) const;
  // What the symbol of a key stands for.
  std::string LiteralText(std::string_view symbol) const;
  // False for legacy symbols.
  static bool IsLiteralChar(std::string_view symbol);
  // The texts of labels() in a table.
  std::vector<std::string> LiteralCharSymbols(const ::fst::SymbolTable& symbols) const;

 private:
  std::string_view prefix() const;

  const bool legacy_;
  const int32_t begin_label_;
  const int32_t end_label_;
  absl::flat_hash_set<int32_t> labels_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_LITERAL_SYMBOLS_H_
