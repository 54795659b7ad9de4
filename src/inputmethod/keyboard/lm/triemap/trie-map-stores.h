#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_STORES_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_STORES_H_

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

#include "inputmethod/keyboard/lm/triemap/mutable-lexicon.h"
#include "inputmethod/keyboard/lm/triemap/mutable-lm.h"

namespace keyboard::lm::triemap {

// The words and the n-grams in files of the trie-map kind. Each is a trie map behind its size, a
// big-endian number of 4 bytes.

// What fits into a lexicon for such a file, in a model with up to `max_terms` words.
MutableLexicon::Limits TrieMapLexiconLimits(int32_t max_terms);

// The keys are the characters of the words, one below the other. The value of the last one is the
// id; that of others is kUnknownId.
//
// Reading takes the words off the front of `bytes`. Null after an ERROR line.
std::unique_ptr<MutableLexicon> ReadTrieMapLexicon(const MutableLexicon::Limits& limits,
                                                   std::string_view* bytes);
std::optional<std::string> WriteTrieMapLexicon(const MutableLexicon& lexicon);

// The keys are term ids. A value is a count, then the time in 32 bits.
std::unique_ptr<MutableLm> ReadTrieMapLm(std::string_view* bytes);
std::optional<std::string> WriteTrieMapLm(const MutableLm& lm);

// The checksum of what was written, as it is stored behind both: the value of older files, which
// readers accept as well, or the one that is written.
enum class ChecksumForm { kPlain, kScrambled };
uint32_t TrieMapChecksum(std::string_view written, ChecksumForm form);

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_TRIE_MAP_STORES_H_
