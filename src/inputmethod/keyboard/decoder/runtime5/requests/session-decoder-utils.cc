#include "inputmethod/keyboard/decoder/runtime5/requests/session-decoder-utils.h"

#include <algorithm>

#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/runtime5/candidates/candidate-utils.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/blacklist-assembly.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace keyboard {
namespace decoder {
namespace {

constexpr size_t kMaxBlacklistedWords = 3;

}  // namespace

int32_t SessionDecoderUtils::GetVocabularySources(std::string_view text) const {
  return vocabulary_store_->GetVocabularyMaskNormalized(text);
}

bool SessionDecoderUtils::IsBlacklisted(std::string_view text) const {
  if (blacklist_->ContainsTerm(text)) return true;
  if (text.find(' ') == std::string_view::npos) return false;
  std::vector<std::string> words = absl::StrSplit(Sv(text), ' ');
  for (std::string& word : words) word = RemoveZeroWidthSpaces(word);
  for (size_t first = 0; first < words.size(); ++first) {
    const size_t last = std::min(first + kMaxBlacklistedWords, words.size());
    for (size_t end = first + 1; end <= last; ++end) {
      if (blacklist_->ContainsTerm(
              absl::StrJoin(words.begin() + first, words.begin() + end, " "))) {
        return true;
      }
    }
  }
  return false;
}

bool SessionDecoderUtils::IsBlacklistedCandidate(const DecodedCandidate& candidate) const {
  std::string joined;
  const std::vector<std::string_view> words = JoinCandidateWords(candidate, " ", &joined);
  for (size_t first = 0; first < words.size(); ++first) {
    if (IsBlacklisted(words[first])) return true;
    const size_t last = std::min(first + kMaxBlacklistedWords, words.size());
    for (size_t end = first + 2; end <= last; ++end) {
      const char* const start = words[first].data();
      const std::string_view& last_word = words[end - 1];
      const size_t length = last_word.data() + last_word.size() - start;
      if (blacklist_->ContainsTerm({start, length})) return true;
    }
  }
  return false;
}

std::vector<std::vector<float>> SessionDecoderUtils::ScoreWithLanguageModels(
    std::string_view context_text, const std::vector<LmScoreRequest>& requests) const {
  return decoder_->ScoreWithLanguageModels(context_text, requests);
}

float SessionDecoderUtils::GetGreylistScore(std::string_view word) const {
  return blacklist_->GetGreylistWeight(word);
}

std::vector<std::string> SessionDecoderUtils::GetLanguageModelsForSource(int type) const {
  return vocabulary_store_->GetPaths(type);
}

}  // namespace decoder
}  // namespace keyboard
