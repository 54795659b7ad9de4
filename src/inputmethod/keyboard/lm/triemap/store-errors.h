#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_

namespace keyboard::lm::triemap {

// What went wrong in a user's language model, as the host counts it.
enum class StoreError : int {
  kNone = 0,
  // The lexicon and the n-grams of the trie-map kind.
  kTrieMapTermTooLong = 4,
  kTrieMapReservedIdFreed = 5,
  kTrieMapTermId = 6,
  kTrieMapLexiconDepth = 7,
  kTrieMapLexiconSize = 8,
  kTrieMapTerms = 9,
  kTrieMapTermPath = 10,
  kTrieMapRemoveDepth = 11,
  kTrieMapNgramDepth = 12,
  kTrieMapRemoveVisits = 13,
  kTrieMapNgramSize = 14,
  kTrieMapNgramTermId = 15,
  kTrieMapNgramCount = 16,
  // The lexicon of the mutable kind.
  kLexiconRecord = 20,
  kLexiconTrie = 21,
  kLexiconTable = 22,
  kLexiconChanges = 23,
  kLexiconKey = 24,
  kLexiconTerm = 25,
  // The n-grams of the mutable kind.
  kNgramRecord = 26,
  kNgramTermTooLarge = 27,
  kNgramRemoveDepth = 28,
  kNgramRemoveVisits = 29,
  kNgramSize = 30,
  kNgramTermId = 31,
  kNgramCount = 32,
  kNgramDepth = 33,
  kNgramChildren = 34,
  kNgramTrie = 35,
  kNgramChanges = 36,
};

// Counts the error in the metrics.
void RecordStoreError(StoreError error);

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_
