#ifndef TESTING_KEYBOARD_MODEL_H_
#define TESTING_KEYBOARD_MODEL_H_

#include <fst/const-fst.h>
#include <fst/symbol-table.h>
#include <fst/vector-fst.h>

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "speech/portable/fst/compact_olabel_lookahead_fst.h"
#include "testing/files.h"
#include "testing/word-counts.h"
#include "testing/word-keys.h"

namespace keyboard::decoder::fst {
class FstModel;
class FstModelParams;
}  // namespace keyboard::decoder::fst

namespace fixtures {

// A small keyboard model in memory: a lexicon from key pairs to words, made for lookahead,
// and a back-off bigram language model over the lexicon's word labels.
struct KeyboardModel {
  fst::SymbolTable key_symbols;   // those of WordKeys
  fst::SymbolTable word_symbols;  // "<epsilon>", the words, "</S>", "<UNK>", "<S>"
  std::shared_ptr<const speech::CompactOLabelLookAheadFst> lexicon;
  std::shared_ptr<const fst::StdConstFst> lm;                // state 0: no history, state 1: "<S>"
  std::shared_ptr<const fst::StdConstFst> literals;          // null without them
  std::shared_ptr<const fst::StdConstFst> result_transform;  // null without one
  std::string syllables;                                     // the bytes of "syllables.bin"

  int32_t Label(std::string_view word) const;  // -1 for an unknown word
  std::string Word(int32_t label) const;
};

// What a model can hold beside its words.
struct ModelExtras {
  bool literals = false;    // text that is kept as typed, sooner if it looks like a word
  bool user_words = false;  // the characters that words added at run time are spelled with
};

// Words that are not made of letters, and pairs with unknown words, are left out; so are words and
// pairs without a positive count. WordKeys tells how words are typed.
KeyboardModel BuildKeyboardModel(const std::vector<WordCount>& words,
                                 const std::vector<PairCount>& pairs,
                                 const ModelExtras& extras = {});

// A model that spells words: the lexicon puts out a letter for each key and `kWordTerminator` at
// the end of a word, the language model knows the letters of the words, which are "a" to "z". Its
// parameters want to name both, as CHAR_LM and `word_terminator_symbol`.
inline constexpr char kWordTerminator[] = "_";
KeyboardModel BuildCharacterModel(const std::vector<WordCount>& words);

// A model that builds words of segments, with a transform that puts `kWordTerminator` behind each
// word. Its parameters want to name both, as BISE_LM and `word_terminator_symbol`.
struct SegmentedWord {
  std::vector<std::string> segments;
  double count = 0;
};
KeyboardModel BuildSegmentModel(const std::vector<SegmentedWord>& words,
                                const ModelExtras& extras = {});

// A model of words that are written otherwise than typed. Those of one syllable stand in its table
// of syllables.
struct SpokenWord {
  std::vector<std::string> syllables;  // as typed
  std::string text;
  double count = 0;
};
KeyboardModel BuildSyllableModel(const std::vector<SpokenWord>& words);

// The parameters of the fixture's models. What the user has typed once is expected again: the
// engine's own settings want to see it about ten times.
keyboard::decoder::fst::FstModelParams SmallModelParams();

// Those of models with the vocabulary of a language. The beam is one that keeps typing quick. What
// each kind of slip costs was tried on sentences and misspelled words: cheaper ones mend more of
// these and spoil more words that were meant as typed. `extras` are those of the model.
keyboard::decoder::fst::FstModelParams LargeModelParams(const ModelExtras& extras = {});

// Writes a model directory as the engine loads it, and makes the directory if need be. What an
// earlier model left there goes. False after an ERROR line.
bool WriteKeyboardModel(const KeyboardModel& model,
                        const keyboard::decoder::fst::FstModelParams& params,
                        const std::string& directory);
bool WriteKeyboardModel(const KeyboardModel& model, const std::string& directory);

// The same as the engine holds it, with networks for touches, phrases and punctuation marks. The
// one for touches reads taps alone when the model also keeps text as typed.
std::unique_ptr<keyboard::decoder::fst::FstModel> AddNetworks(
    const KeyboardModel& model, const keyboard::decoder::fst::FstModelParams& params);

}  // namespace fixtures

#endif  // TESTING_KEYBOARD_MODEL_H_
