/*
 * Tells whether a word is spelled correctly and, if not, suggests others. Lookups that need no
 * decoding come first, and the decoder runs when they all fail. Its results serve twice: to accept
 * names written in capitals, then as suggestions.
 */
#include <algorithm>
#include <string>
#include <vector>

#include "i18n/utf8/keyboard_text.h"
#include "inputmethod/keyboard/decoder/runtime5/android-decoder-wrapper.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-delegator.h"
#include "inputmethod/keyboard/decoder/runtime5/learning/vocabulary-store.h"
#include "inputmethod/keyboard/decoder/runtime5/streaming/android-decoder-interface.h"

namespace keyboard {
namespace decoder {

CheckSpellingResponse AndroidDecoderWrapper::CheckSpelling(const CheckSpellingRequest& request) {
  const LanguageUtilsInterface& language_utils = *parts_.language_utils;
  const std::string& word = request.word();
  const std::string lower_case = language_utils.ToLowerCase(word);
  const std::string capitalized = language_utils.CapitalizeWords(word);
  const auto is_known = [&](const std::string& text) {
    return parts_.vocabulary_store->IsPersonalWordNormalized(text);
  };
  CheckSpellingResponse response;
  // A word that can't be decoded passes as correct. The other two forms let "Hello" pass where
  // "hello" is known, and "paris" where "Paris" is.
  response.set_correct(ContainsChineseOrJapanese(word) || !language_utils.IsDecodable(word) ||
                       is_known(word) || is_known(lower_case) || is_known(capitalized));
  if (response.correct()) return response;

  Candidates results;
  parts_.decoder->DecodeLiteral(lower_case, "", /*without_phrases=*/false,
                                request.max_suggestions(), &results);
  // "PARIS" and "MCDONALD" are names in capitals. Any letters can be a result as they are.
  response.set_correct(language_utils.IsUpperCase(word) &&
                       std::any_of(results.begin(), results.end(), [&](const auto& result) {
                         // Without this test "XQZ" could vouch for itself through a result "xqz".
                         // "Paris" differs from "paris" and gives "PARIS" in capitals, so it
                         // counts.
                         return result.text() != lower_case &&
                                language_utils.ToUpperCase(result.text()) == word;
                       }));
  if (response.correct()) return response;
  const int count = std::min<int>(request.max_suggestions(), results.size());
  for (int i = 0; i < count; ++i) {
    const std::string& text = results[i].text();
    // A skipped result isn't made up for by a later one, so there can be fewer suggestions than
    // `count`.
    if (text == word || text == lower_case || text == capitalized) continue;
    response.add_suggestions(word == capitalized ? language_utils.CapitalizeWords(text) : text);
  }
  return response;
}

}  // namespace decoder
}  // namespace keyboard
