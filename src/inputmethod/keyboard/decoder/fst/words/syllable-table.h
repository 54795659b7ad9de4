#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SYLLABLE_TABLE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SYLLABLE_TABLE_H_

#include <fst/mapped-file.h>
#include <fst/symbol-table.h>

#include <cstdint>
#include <functional>
#include <istream>
#include <memory>
#include <ostream>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"
#include "inputmethod/keyboard/decoder/base/touch-point-range.h"
#include "inputmethod/keyboard/decoder/fst/proto/partial-selection.pb.h"
#include "inputmethod/keyboard/decoder/fst/proto/syllable-set.pb.h"
#include "speech/portable/marisa/marisa_trie.h"

namespace keyboard {
namespace decoder {

// The syllables of a language that is typed by them, such as pinyin: what each string of keys
// ("zhong") can be written as. Optionally also finds the keys of what is written.
//
// Belongs to a keyboard model, is only read once loaded, and serves any number of threads.
class SyllableTable {
 public:
  struct SyllableMatch {
    int length = 0;  // of the keys, in bytes
    const fst::SyllableSet* syllables = nullptr;
  };

  struct ScoredSyllable {
    std::string text;
    float score = 0;  // sum over its characters; higher is better
    fst::SyllableSet::Kind kind = fst::SyllableSet::KIND_SYLLABLE;
    bool reading_only = false;  // never offered itself
  };

  // How well a key fits a touch; higher is better.
  using KeyScoreFn = std::function<float(int32_t code, float x, float y)>;
  // All spellings under which a text may be looked up.
  using LookupSpellingFn = std::function<std::set<std::string>(std::string_view)>;

  // Null after an ERROR line for a table that does not read. The reverse lookup needs the symbols
  // of the language model.
  static std::unique_ptr<SyllableTable> Read(const std::string& path, bool map,
                                             bool build_reverse_lookup,
                                             const ::fst::SymbolTable* symbols);
  static std::unique_ptr<SyllableTable> Read(std::istream& stream, const std::string& source,
                                             bool map, bool build_reverse_lookup,
                                             const ::fst::SymbolTable* symbols);

  // The form that Read reads.
  bool Write(std::ostream& stream) const;
  bool Write(const std::string& path) const;
  // A listing for people, with symbols when they are given.
  bool WriteText(std::ostream& stream, const ::fst::SymbolTable* symbols) const;
  bool WriteText(const std::string& path, const ::fst::SymbolTable* symbols) const;

  bool Contains(std::string_view keys) const { return FindSyllableSet(keys) != nullptr; }
  // Null when the keys spell no syllable.
  const fst::SyllableSet* FindSyllableSet(std::string_view keys) const;
  // The syllables that the text begins with, the shortest first, and the one that is all of it.
  std::vector<SyllableMatch> FindPrefixSyllableSets(std::string_view text) const;
  std::vector<SyllableMatch> FindExactSyllableSets(std::string_view text) const;
  // In characters; 0 when no syllable begins the text.
  int LongestSyllablePrefixLength(absl::Span<const int32_t> codepoints) const;
  // The syllables that begin with the text and have at most that many characters more.
  std::vector<std::string> PredictiveSearch(std::string_view text, int max_extra_characters) const;

  // The syllables that the touches may stand for, one touch for each character, the shortest first.
  // `codes` are the keys of the layout.
  std::vector<ScoredSyllable> FindSyllables(
      const TouchPointRange& range, absl::Span<const int32_t> codes, const KeyScoreFn& key_score,
      const fst::ReadingTextPartialSelectionParams& params) const;

  bool HasReverseLookup() const { return !reverse_ids_.empty(); }
  // The keys of the syllable that may be written so, "" when there is none.
  std::string ReverseLookup(std::string_view text) const;
  // Must not outlive the table.
  LookupSpellingFn GetLookupSpellingFn() const;

 private:
  SyllableTable() = default;
  bool ReadTrie(std::istream& stream, const std::string& source, bool map);
  bool IsBeginning(std::string_view text) const;  // of a syllable's keys
  void BuildReverseLookup(const ::fst::SymbolTable* symbols);

  std::vector<fst::SyllableSet> syllable_sets_;     // by the id of their keys in the trie
  std::unique_ptr<::fst::MappedFile> trie_region_;  // what the trie looks at
  speech::MarisaTrie trie_;

  speech::MarisaTrie reverse_trie_;
  std::vector<uint16_t> reverse_ids_;  // from ids of that trie to syllable sets
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_SYLLABLE_TABLE_H_
