/*
 * Builds the text rules of a language from its code alone, by setting fields on one message step
 * by step. The codes th, zh, ja and ko return early with a short set of rules. The others share a
 * base, parts of which are then replaced for fr, hi and si; an unknown code gets the base as it
 * is.
 */
#ifndef TESTING_LANGUAGES_H_
#define TESTING_LANGUAGES_H_

#include <string>
#include <string_view>

#include "inputmethod/keyboard/decoder/proto/keyboard-language-params.pb.h"

namespace keyboard {
namespace decoder {

// Text rules as a host might send them, small enough to reason about: "en", "fr", "hi", "si", "ko",
// "th", "zh" or "ja".
inline KeyboardLanguageParams LanguageParams(std::string_view code) {
  KeyboardLanguageParams params;
  params.set_language_code(std::string(code));
  params.set_sentence_end_characters(".!?");
  if (code == "th" || code == "zh" || code == "ja" || code == "ko") {
    params.set_separator_characters(" .,!?");
    params.set_uses_word_separators(code == "ko");
    params.set_uses_empty_auto_separators(code == "th" || code == "zh");
    if (code == "zh") params.set_separator_characters(" .,!?。，");
    if (code == "ja") params.set_separator_characters(" .,!?。、");
    if (code == "zh" || code == "ja") params.set_sentence_end_characters(".!?。");
    return params;
  }
  params.set_separator_characters(" .,!?;:\"()\n");
  params.set_sentence_start_characters("\n");
  params.set_connector_characters(".,!?;:)'-%");
  params.set_word_internal_characters("'-");
  params.set_uses_word_separators(true);
  for (const char* word : {"mr", "dr", "etc", "e.g"}) params.add_abbreviations(word);
  if (code == "fr") {
    params.set_word_characters("!?;:»");
    // A setter replaces the whole string, so the shared characters are repeated here with the new
    // one behind them.
    params.set_connector_characters(".,!?;:)'-%»");
    params.set_word_internal_characters("'-’");
  }
  if (code == "hi" || code == "si") {
    // Adds the zero width non-joiner and joiner, which occur inside words of these scripts.
    params.set_word_internal_characters("'-\u200C\u200D");
  }
  return params;
}

}  // namespace decoder
}  // namespace keyboard

#endif  // TESTING_LANGUAGES_H_
