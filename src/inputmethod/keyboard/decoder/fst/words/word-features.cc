/*
 * Cuts a word into overlapping runs of characters and asks a reader whether each is known; a
 * single unknown run marks the word. The extractor puts the markers around the lowered word first,
 * so runs at its edges differ from those inside. The cache can stand before any other reader and
 * gives the same answers as long as that reader's don't change.
 */
#include "inputmethod/keyboard/decoder/fst/words/word-features.h"

#include <algorithm>
#include <utility>

#include "absl/types/span.h"
#include "i18n/utf8/char_properties.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kMaxCachedAnswers = 100;

}  // namespace

WordFeatureExtractor::WordFeatureExtractor(const fst::TypoDetectorParams& params)
    : ngram_size_(params.ngram_size()),
      begin_marker_(CodepointsFromUtf8(params.word_start_padding())),
      end_marker_(CodepointsFromUtf8(params.word_end_padding())) {}

std::vector<std::string> WordFeatureExtractor::Extract(std::string_view word) const {
  // Also keeps a negative size from becoming a huge size_t below.
  if (ngram_size_ < 1) return {};
  for (const int32_t c : CodepointsFromUtf8(word)) {
    if (IsDigitCodepoint(c) || IsPunctuationCodepoint(c)) return {};
  }
  std::vector<int32_t> text = begin_marker_;
  const std::vector<int32_t> letters = ToLowerBaseFormCodepoints(word);
  text.insert(text.end(), letters.begin(), letters.end());
  text.insert(text.end(), end_marker_.begin(), end_marker_.end());

  const size_t n = ngram_size_;
  // A text of exactly n characters has none either: "^ab$" with n = 4 gives nothing, and with n =
  // 3 it gives "^ab" and "ab$".
  if (text.size() <= n) return {};
  std::vector<std::string> features;
  for (size_t i = 0; i + n <= text.size(); ++i) {
    features.push_back(CodepointsToUtf8(absl::MakeConstSpan(text).subspan(i, n)));
  }
  return features;
}

bool TrieWordFeatureReader::Contains(std::string_view text) {
  // The run must be an entry itself; being the beginning of a longer one doesn't count.
  return trie_->TerminalIndex(trie_->FindNode(text)) >= 0;
}

CachedWordFeatureReader::CachedWordFeatureReader(std::unique_ptr<WordFeatureReaderInterface> reader)
    : reader_(std::move(reader)) {
  answers_.reserve(kMaxCachedAnswers);
}

// Changes answers_ even though it only asks, so threads must not share a reader without a lock.
bool CachedWordFeatureReader::Contains(std::string_view text) {
  const auto cached = answers_.find(text);
  if (cached != answers_.end()) return cached->second;
  const bool answer = reader_->Contains(text);
  // With 99 answers held, a new one first drops them all, not just the oldest. The map thus never
  // outgrows what was reserved.
  if (answers_.size() + 1 >= kMaxCachedAnswers) answers_.clear();
  answers_.emplace(text, answer);
  return answer;
}

// Stops at the first unknown run. A word without runs, such as one with a digit, gives false and
// so never counts as an error.
bool WordFeatureLookup(const WordFeatureExtractorInterface& extractor,
                       WordFeatureReaderInterface* reader, std::string_view word) {
  const std::vector<std::string> features = extractor.Extract(word);
  return std::any_of(features.begin(), features.end(),
                     [reader](const std::string& feature) { return !reader->Contains(feature); });
}

}  // namespace decoder
}  // namespace keyboard
