#ifndef INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FEATURES_H_
#define INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FEATURES_H_

#include <cstdint>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/strings.h"
#include "inputmethod/keyboard/decoder/fst/proto/fst-model-params.pb.h"
#include "inputmethod/keyboard/decoder/fst/words/word-filter.h"

namespace keyboard {
namespace decoder {

// How typing errors are told from words that are just not known: an error makes pieces that no word
// has.

// Takes the pieces from a word.
class WordFeatureExtractorInterface {
 public:
  virtual ~WordFeatureExtractorInterface() = default;
  virtual std::vector<std::string> Extract(std::string_view word) const = 0;
};

// Knows the pieces that words have.
class WordFeatureReaderInterface {
 public:
  virtual ~WordFeatureReaderInterface() = default;
  virtual bool Contains(std::string_view text) = 0;
};

// All runs of n characters of a word and the markers around it, without case and accents. Words
// with digits or punctuation have none.
class WordFeatureExtractor : public WordFeatureExtractorInterface {
 public:
  explicit WordFeatureExtractor(const fst::TypoDetectorParams& params);

  std::vector<std::string> Extract(std::string_view word) const override;

 private:
  const int32_t ngram_size_;
  const std::vector<int32_t> begin_marker_;
  const std::vector<int32_t> end_marker_;
};

class TrieWordFeatureReader : public WordFeatureReaderInterface {
 public:
  // The trie must outlive the reader.
  explicit TrieWordFeatureReader(const WordFilter::Trie* trie) : trie_(trie) {}

  bool Contains(std::string_view text) override;

 private:
  const WordFilter::Trie* const trie_;
};

// Remembers the last answers of another reader.
class CachedWordFeatureReader : public WordFeatureReaderInterface {
 public:
  explicit CachedWordFeatureReader(std::unique_ptr<WordFeatureReaderInterface> reader);

  bool Contains(std::string_view text) override;

 private:
  const std::unique_ptr<WordFeatureReaderInterface> reader_;
  StringMap<bool> answers_;
};

// Whether some piece of the word is in no word.
bool WordFeatureLookup(const WordFeatureExtractorInterface& extractor,
                       WordFeatureReaderInterface* reader, std::string_view word);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_FST_WORDS_WORD_FEATURES_H_
