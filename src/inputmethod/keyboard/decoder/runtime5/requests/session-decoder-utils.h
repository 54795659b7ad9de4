#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SESSION_DECODER_UTILS_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SESSION_DECODER_UTILS_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "inputmethod/keyboard/decoder/runtime5/reply/decoder-results-response-updater.h"

namespace keyboard {
namespace decoder {

class AndroidDecoderInterface;
class BlacklistInterface;
class VocabularyStoreInterface;

// What the candidates of a session are judged by.
class SessionDecoderUtils : public DecoderResultsResponseUpdater::DecoderUtils {
 public:
  SessionDecoderUtils(AndroidDecoderInterface* decoder, BlacklistInterface* blacklist,
                      const VocabularyStoreInterface* vocabulary_store)
      : decoder_(decoder), blacklist_(blacklist), vocabulary_store_(vocabulary_store) {}

  int32_t GetVocabularySources(std::string_view text) const override;
  // The text, or up to three of its words in a row.
  bool IsBlacklisted(std::string_view text) const override;
  bool IsBlacklistedCandidate(const DecodedCandidate& candidate) const override;
  std::vector<std::vector<float>> ScoreWithLanguageModels(
      std::string_view context_text, const std::vector<LmScoreRequest>& requests) const override;
  float GetGreylistScore(std::string_view word) const override;
  std::vector<std::string> GetLanguageModelsForSource(int type) const override;

 private:
  AndroidDecoderInterface* const decoder_;
  BlacklistInterface* const blacklist_;
  const VocabularyStoreInterface* const vocabulary_store_;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_REQUESTS_SESSION_DECODER_UTILS_H_
