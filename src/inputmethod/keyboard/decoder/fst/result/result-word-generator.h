#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_WORD_GENERATOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_WORD_GENERATOR_H_

#include <fst/symbol-table.h>

#include <memory>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/result/fst-decoder-hypothesis.h"
#include "inputmethod/keyboard/decoder/fst/words/bise-symbols.h"
#include "inputmethod/keyboard/decoder/fst/words/char-to-word-fst.h"
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"
#include "speech/portable/fst/lattice_arc.h"

namespace keyboard {
namespace decoder {
namespace fst {

// Knows one way in which output symbols make up words.
class ResultWordBuilderInterface {
 public:
  virtual ~ResultWordBuilderInterface() = default;

  // Forgets the word in progress.
  virtual void Reset() = 0;
  // No word is in progress.
  virtual bool IsComplete() const = 0;
  // The path may end in the middle of the word in progress.
  virtual bool CanFinish() const = 0;
  virtual void Finish(std::vector<HypothesisAlignment>* words) = 0;
  // False when the arc is none of this builder's or, in the middle of a word, makes no sense.
  virtual bool AddArc(const ::fst::StdLatticeArc& arc, std::string_view text,
                      std::vector<HypothesisAlignment>* words) = 0;
};

// Turns a path of the search into words: whole ones, pieces glued together, characters, or text
// kept as typed. One path at a time.
class ResultWordGenerator {
 public:
  // All tables must outlive the generator; `bise_symbols` and `char_symbols` may be null. With key
  // symbols, which may be null too, words come with the keys typed for them.
  ResultWordGenerator(const ::fst::SymbolTable& word_symbols, const LiteralSymbols* literal_symbols,
                      const BiseSymbols* bise_symbols, const FstModelParams& params,
                      const ::fst::SymbolTable* key_symbols, const CharSymbols* char_symbols);

  // Empty when the path makes no words.
  std::vector<HypothesisAlignment> GenerateWords(const ::fst::SymbolTable& output_symbols,
                                                 const std::vector<::fst::StdLatticeArc>& path);

 private:
  std::string OutputText(const ::fst::SymbolTable& output_symbols, int32_t label) const;
  ResultWordBuilderInterface* Offer(const ::fst::StdLatticeArc& arc, std::string_view text,
                                    std::vector<HypothesisAlignment>* words);

  const CharSymbols* const char_symbols_;
  std::vector<std::unique_ptr<ResultWordBuilderInterface>> builders_;
  const BiseSymbols* const bise_symbols_;
};

}  // namespace fst
}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_RESULT_RESULT_WORD_GENERATOR_H_
