#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_CHAR_TO_WORD_FST_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_CHAR_TO_WORD_FST_H_

#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <functional>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/container/flat_hash_set.h"
#include "inputmethod/keyboard/decoder/fst/words/literal-symbols.h"
#include "speech/decoder2/key_pair_labels.h"

namespace keyboard {
namespace decoder {

// The character symbols among the word symbols of a model: the byte 0x99 and a character, "sil" for
// the space, or "[[closure]]" for the end of a word.
class CharSymbols {
 public:
  // `word_symbols` must outlive this object. With key symbols, which may be null, only the
  // characters of the keys count, if the model has them all.
  CharSymbols(const ::fst::SymbolTable* word_symbols, const ::fst::SymbolTable* key_symbols);

  bool IsCharSymbol(int32_t label) const;
  std::string CharText(int32_t label) const;
  // -1 when the model lacks it.
  int64_t FindCharLabel(std::string_view text) const;
  int64_t SilLabel() const { return FindCharLabel(speech_decoder::keyboard::kSilenceSymbol); }
  int64_t ClosureLabel() const;
  bool HasClosureSymbol() const { return ClosureLabel() != ::fst::kNoSymbol; }

  static std::string MakeCharSymbol(std::string_view text);
  static bool IsClosureSymbol(std::string_view symbol);

 private:
  const ::fst::SymbolTable* const word_symbols_;
  absl::flat_hash_set<int32_t> labels_;  // when empty, the first byte decides
};

// A transducer in the shape of a trie that grows and shrinks path by path. Paths share beginnings,
// the arcs of every state stay sorted by input label, and the states of removed paths are reused.
class CharTrieFst {
 public:
  using Arc = ::fst::StdArc;

  // Every path costs `start_cost` at its first arc; callers give end_offset() back at its last.
  // Optional labels may be left out by whoever walks a path, but not at its start.
  CharTrieFst(float start_cost, absl::flat_hash_set<int32_t> optional_labels);

  // Reads `chars`, then writes `outputs`, then takes the final arc. False, without a change, when
  // nothing but optional labels would have to be read.
  bool AddPath(const std::vector<int32_t>& chars, const std::vector<int32_t>& outputs,
               const Arc& final_arc);
  // False, without a change, when there is no such path.
  bool RemovePath(const std::vector<int32_t>& chars, const std::vector<int32_t>& outputs,
                  int32_t final_ilabel, int32_t final_olabel);

  // A state that no path uses, final and with arcs of the owner's.
  int32_t AddFixedState(const std::vector<Arc>& arcs);

  float end_offset() const { return end_offset_; }
  int32_t exit_state() const { return exit_state_; }
  const ::fst::StdVectorFst& fst() const { return fst_; }

 private:
  int32_t NewState();
  int32_t FindArc(int32_t state, int32_t ilabel) const;
  int32_t FindOutputArc(int32_t state, int32_t olabel) const;
  int32_t FindOptionalTwin(int32_t state, int32_t arc_index) const;
  void InsertArcSorted(int32_t state, const Arc& arc);
  void DeleteArcAt(int32_t state, int32_t arc_pos);
  void SetSorted();

  const float start_cost_;
  const float end_offset_;
  const absl::flat_hash_set<int32_t> optional_labels_;
  ::fst::StdVectorFst fst_;
  std::vector<int32_t> free_states_;
  const int32_t exit_state_ = 1;
};

// The ways to type a word.
using SpellingLookupFn = std::function<std::set<std::string>(std::string_view)>;

// From characters to the words that a user adds at run time. Not thread-safe: no word may come or
// go while the FST is read.
class CharToWordFst {
 public:
  // The symbol tables must outlive this object. `literal_symbols` may be null, and `lookup` empty:
  // a word is then typed as it is written. Optional characters may be left out in typing.
  CharToWordFst(const ::fst::SymbolTable* word_symbols, const fst::LiteralSymbols* literal_symbols,
                SpellingLookupFn lookup, float start_cost,
                const std::vector<std::string>& optional_chars);

  // Gives the text itself.
  static SpellingLookupFn GetDefaultLookupFn();

  // True when any spelling was added, or removed. A word added twice has to be removed twice.
  bool AddWord(int32_t label);
  bool RemoveWord(int32_t label);

  const ::fst::StdVectorFst& fst() const { return trie_.fst(); }

 private:
  int64_t FindCharLabel(std::string_view text) const;
  std::vector<int32_t> SpellingLabels(std::string_view word, std::string_view spelling) const;

  const ::fst::SymbolTable* const word_symbols_;
  const CharSymbols char_symbols_;
  const fst::LiteralSymbols* const literal_symbols_;
  const SpellingLookupFn lookup_;
  const bool legacy_;  // characters are written as those of literals
  CharTrieFst trie_;
  int32_t word_end_state_;
};

// From folded characters to the same words in characters as written, for models that know words
// only letter by letter. Not thread-safe either.
class CharToSubwordsFst {
 public:
  // `char_symbols`, whose symbols are the characters themselves, must outlive this object.
  CharToSubwordsFst(const ::fst::SymbolTable* char_symbols, int32_t word_end_label,
                    float start_cost, float end_cost,
                    const std::vector<std::string>& optional_chars);

  bool AddWord(std::string_view spelling);
  bool RemoveWord(std::string_view spelling);

  const ::fst::StdVectorFst& fst() const { return trie_.fst(); }

 private:
  bool FindLabels(std::string_view spelling, std::vector<int32_t>* folded,
                  std::vector<int32_t>* written) const;

  const ::fst::SymbolTable* const char_symbols_;
  const int32_t word_end_label_;
  const float end_cost_;
  CharTrieFst trie_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_CHAR_TO_WORD_FST_H_
