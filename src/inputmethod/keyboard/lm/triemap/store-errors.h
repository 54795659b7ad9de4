#ifndef INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_
#define INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_

namespace keyboard::lm::triemap {

// What went wrong with a user's language model, as the host counts it: models of the trie-map kind
// and of the mutable kind have codes of their own.
enum class StoreError : int {
  kNone = 0,
  kTrieMapInvalid = 1,  // so that it is not written
  kTrieMapCorrupted = 2,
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
  kMutableInvalid = 17,
  kMutableCorrupted = 18,
  kTrieMapNotConverted = 19,  // to the mutable kind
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
  kTrieMapConverted = 38,  // no error
  // What became of a corrupted model.
  kTrieMapReloaded = 39,
  kTrieMapNotReloaded = 40,
  kTrieMapCorruptedAgain = 41,
  // Writing a file.
  kTrieMapSync = 42,
  kTrieMapRename = 43,
  kTrieMapSyncDirectory = 44,
  kTrieMapRemoveTemporary = 45,
  // Reading a file: whatever is wrong with its parts, counted beside the codes above.
  kTrieMapLexiconContent = 46,
  kTrieMapLexicon = 47,
  kTrieMapNgramsContent = 48,
  kTrieMapNgrams = 49,
  kTrieMapChecksum = 50,
  kTrieMapFileSize = 51,
  // The same for the mutable kind.
  kMutableReloaded = 52,
  kMutableNotReloaded = 53,
  kMutableCorruptedAgain = 54,
  kMutableSync = 55,
  kMutableRename = 56,
  kMutableSyncDirectory = 57,
  kMutableRemoveTemporary = 58,
  kMutableLexicon = 60,
  kMutableNgramsContent = 61,
  kMutableNgrams = 62,
};

// Counts the error in the metrics.
void RecordStoreError(StoreError error);

}  // namespace keyboard::lm::triemap

#endif  // INPUTMETHOD_KEYBOARD_LM_TRIEMAP_STORE_ERRORS_H_
