/*
 * Cuts text into words, composes accents, and spells pinyin syllables in full or by initials. The
 * three public functions do not call each other and share no state.
 */
#include "inputmethod/keyboard/lm/base/text-helpers.h"

#include <unicode/bytestream.h>
#include <unicode/normalizer2.h>

#include <algorithm>

#include "absl/strings/ascii.h"
#include "absl/strings/str_join.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace lm {
namespace {

void AppendComposed(std::string_view text, std::string* out) {
  UErrorCode error = U_ZERO_ERROR;
  static const icu::Normalizer2* const nfc = icu::Normalizer2::getNFCInstance(error);
  std::string composed;
  icu::StringByteSink<std::string> sink(&composed);
  if (nfc != nullptr) {
    nfc->normalizeUTF8(0, icu::StringPiece(text.data(), static_cast<int32_t>(text.size())), sink,
                       nullptr, error);
  }
  // Without a normaliser, or when it fails, the text goes in as it came. The separate buffer keeps
  // a half-written result out of `out`.
  out->append(nfc == nullptr || U_FAILURE(error) ? text : composed);
}

// What is typed for a syllable when it is abbreviated.
std::string Initial(const std::string& syllable, bool keep_double_initials) {
  if (StartsWithVowelLetter(syllable)) return syllable;
  // "zhong" gives "zh" when double initials are kept and "z" otherwise; a syllable that starts
  // with a vowel, such as "an", was returned whole above.
  return syllable.substr(0, keep_double_initials && StartsWithChShZh(syllable) ? 2 : 1);
}

// "ni", "hao" gives "ni Hao".
std::string JoinCapitalised(std::vector<std::string> syllables) {
  for (size_t i = 1; i < syllables.size(); ++i) {
    if (!syllables[i].empty()) syllables[i][0] = absl::ascii_toupper(syllables[i][0]);
  }
  return absl::StrJoin(syllables, " ");
}

}  // namespace

std::vector<std::string> SplitWords(std::string_view text, bool split_chinese) {
  std::vector<std::string> words;
  std::string word;
  const auto end_word = [&words, &word] {
    if (!word.empty()) words.push_back(word);
    word.clear();
  };
  bool after_chinese = false;
  for (const int32_t c : CodepointsFromUtf8(text)) {
    if (c == ' ') {
      end_word();
      continue;
    }
    const bool is_chinese = IsChineseLetter(c);
    // In "abc你好def" a word ends before "你" and before "def", where the kind of letter changes, and
    // with split_chinese before "好" too.
    if (is_chinese != after_chinese || (is_chinese && split_chinese)) end_word();
    AppendUtf8(c, &word);
    after_chinese = is_chinese;
  }
  end_word();
  return words;
}

std::string NormalizeText(std::string_view text) {
  // "<" and ">" would merge with a following overlay.
  std::string normalized;
  // Each round composes the stretch before the next bracket and copies the bracket unchanged. An
  // overlay after "<" thus begins a new stretch and finds nothing to merge with, while "=" and the
  // overlay become "≠".
  while (true) {
    const size_t length = std::min(text.find_first_of("<>"), text.size());
    AppendComposed(text.substr(0, length), &normalized);
    if (length == text.size()) return normalized;
    normalized.push_back(text[length]);
    text.remove_prefix(length + 1);
  }
}

std::set<std::string> BuildSyllableSpellings(absl::Span<const std::string> syllables) {
  const std::vector<std::string> full(syllables.begin(), syllables.end());
  std::set<std::string> spellings = {JoinCapitalised(full)};
  // A lone syllable is not abbreviated.
  if (full.size() < 2) return spellings;

  std::vector<std::string> single_initials;
  std::vector<std::string> initials;
  for (const std::string& syllable : full) {
    single_initials.push_back(Initial(syllable, false));
    initials.push_back(Initial(syllable, true));
  }
  std::vector<std::string> first_full = initials;
  first_full[0] = full[0];
  std::vector<std::string> first_initial = full;
  first_initial[0] = initials[0];
  // The set drops what comes out twice: for "ni", "hao" both kinds of initials give "n H", so the
  // five spellings leave four.
  for (const auto& variant : {single_initials, initials, first_full, first_initial}) {
    spellings.insert(JoinCapitalised(variant));
  }
  return spellings;
}

}  // namespace lm
}  // namespace keyboard
