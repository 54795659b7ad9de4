/*
 * Cuts a text into marked words in one pass, character by character, and puts them into lowercase
 * on request.
 */
#include "nlp/vask/lang-id-text.h"

#include <cstdint>

#include "absl/strings/ascii.h"
#include "i18n/utf8/case_mapping.h"
#include "util/utf8/utf8.h"

namespace nlp_vask::mobile::lang_id {
namespace {

// What cannot be read stays as it is.
void AppendLowercase(std::string_view character, std::string* word) {
  // One byte is always an ASCII letter here, as the caller passes nothing else of that length.
  if (character.size() == 1) {
    *word += absl::ascii_tolower(character[0]);
    return;
  }
  int32_t codepoint;
  DecodeUtf8Checked(character, &codepoint);
  if (codepoint == kReplacementCodepoint) {
    word->append(character);
    return;
  }
  char bytes[4];
  word->append(bytes, EncodeUtf8(ToLowerCodepoint(codepoint), bytes));
}

}  // namespace

std::vector<std::string> LangIdPreprocessText(std::string_view text, bool lowercase) {
  std::vector<std::string> words;
  bool in_word = false;
  while (!text.empty() && text[0] != '\0') {
    const size_t length = Utf8CharLength(text[0]);
    // A character cut off by the end of the text is dropped; the word before it still gets its "$"
    // below.
    if (length > text.size()) break;
    const std::string_view character = text.substr(0, length);
    text.remove_prefix(length);
    const bool is_letter = length > 1 || absl::ascii_isalpha(character[0]);
    if (is_letter) {
      if (!in_word) words.push_back("^");
      if (lowercase) {
        AppendLowercase(character, &words.back());
      } else {
        words.back().append(character);
      }
    } else if (in_word) {
      // in_word still tells about the previous character, so a row of separators closes a word
      // only once.
      words.back() += '$';
    }
    in_word = is_letter;
  }
  if (in_word) words.back() += '$';
  return words;
}

}  // namespace nlp_vask::mobile::lang_id
