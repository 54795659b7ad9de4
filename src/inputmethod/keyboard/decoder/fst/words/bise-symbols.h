#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_BISE_SYMBOLS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_BISE_SYMBOLS_H_

#include <fst/mapped-file.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <istream>
#include <memory>
#include <ostream>
#include <string>

#include "speech/portable/marisa/marisa_bit_vector.h"
#include "speech/portable/marisa/marisa_vector.h"

namespace keyboard {
namespace decoder {
namespace fst {

class FstModelParams;

// What the segments that a subword model builds its words of stand for: their texts, and whether
// they begin a word, end it, both, or lie inside. Read-only.
class BiseSymbols {
 public:
  // True when the four prefixes that tell the roles are of one length, as they have to be.
  static bool HasValidPrefixes(const FstModelParams& params);

  // `symbols` must outlive this object.
  BiseSymbols(const ::fst::SymbolTable* symbols, const FstModelParams& params);

  // Null after an ERROR line. `source` names the stream; when it is the path of a file, the file is
  // mapped.
  static std::unique_ptr<BiseSymbols> Read(const ::fst::SymbolTable* symbols, int32_t prefix_length,
                                           std::istream& stream, const std::string& source);
  bool Write(std::ostream& stream) const;

  // The parts are of the sizes that they should have.
  bool IsValid() const;

  bool InRange(int32_t label) const;
  bool IsSegment(int32_t label) const;
  // These require a label in range. A segment of a whole word is both.
  bool IsBegin(int32_t label) const;
  bool IsEnd(int32_t label) const;

  // Without the prefix.
  std::string SubwordText(int32_t label) const;

 private:
  BiseSymbols(const ::fst::SymbolTable* symbols, int32_t prefix_length);

  const ::fst::SymbolTable* const symbols_;
  const int32_t prefix_length_;
  std::unique_ptr<::fst::MappedFile> region_;  // holds the vectors of an object that was read
  speech::MarisaVector<char> texts_;  // `max_length_` bytes for each label, padded with zeros
  speech::MarisaBitVector begin_bits_;
  speech::MarisaBitVector end_bits_;
  speech::MarisaBitVector inside_bits_;
  int32_t max_label_ = -1;
  int32_t max_length_ = 0;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_BISE_SYMBOLS_H_
