/*
 * Answers questions about text by the rules of a single language: its case, its kinds of
 * characters, what counts as a word, and which words are listed as bad. The constructor turns the
 * language's parameters into sorted character sets, word lists and compiled patterns, which the
 * methods then only read. Case goes through the caser and sentences through a `SentenceRules` made
 * for each call. The keyboard mode and the experiments are asked of the decoding context at each
 * call instead of being kept.
 */
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils.h"

#include <re2/re2.h>

#include <algorithm>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "absl/strings/ascii.h"
#include "absl/strings/match.h"
#include "absl/strings/str_join.h"
#include "absl/strings/str_split.h"
#include "base/logging.h"
#include "base/strings.h"
#include "i18n/utf8/char_properties.h"
#include "i18n/utf8/emoji.h"
#include "i18n/utf8/keyboard_text.h"
#include "i18n/utf8/unicode_property.h"
#include "inputmethod/keyboard/decoder/base/base-form.h"
#include "inputmethod/keyboard/decoder/base/caser.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-decoder.pb.h"
#include "inputmethod/keyboard/decoder/proto/keyboard-language-params.pb.h"
#include "inputmethod/keyboard/decoder/runtime5/language/sentence-rules.h"
#include "inputmethod/keyboard/decoder/runtime5/params/decoding-context.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace {

// Registers the properties by name before the functions below look them up. Each range stands
// between -1 and -2 with both ends included, as 0x30 to 0x39 for the ASCII digits. The last
// property has no ranges of its own and is put together from three others, of which `fraction` is
// defined here.
const CharPropertyRegisterer registerer(
    __FILE__,
    {{"decodable_digit",
      {-1, 0x30,   0x39,   -2, -1, 0x600,  0x609,  -2, -1, 0x660,  0x669,  -2, -1, 0x6F0, 0x6F9, -2,
       -1, 0x966,  0x96F,  -2, -1, 0x9E6,  0x9EF,  -2, -1, 0xA66,  0xA6F,  -2, -1, 0xAE6, 0xAEF, -2,
       -1, 0xB66,  0xB6F,  -2, -1, 0xBE6,  0xBEF,  -2, -1, 0xC66,  0xC6F,  -2, -1, 0xCE6, 0xCEF, -2,
       -1, 0xD66,  0xD6F,  -2, -1, 0xE50,  0xE59,  -2, -1, 0xED0,  0xED9,  -2, -1, 0xF20, 0xF29, -2,
       -1, 0x1040, 0x1049, -2, -1, 0x17E0, 0x17E9, -2, -1, 0xA8E0, 0xA8E9, -2}},
     {"fraction",
      {-1, 0xBC, 0xBE, -2, -1, 0xC78, 0xC7E, -2, -1, 0xD73, 0xD75, -2, -1, 0x2150, 0x215F, -2}},
     {"nondecodable_letter", {}, {"subscript_symbol", "superscript_symbol", "fraction"}}});

// ASCII is compared directly and needs no property. The lookup happens once, on the first call,
// and a property that is not registered stops the process.
bool IsDecodableDigit(int32_t c) {
  static const CharProperty& property = *CHECK_NOTNULL(CharProperty::Lookup("decodable_digit"));
  return c < 0x80 ? c >= '0' && c <= '9' : property.HoldsCharacter(c);
}

// Keeps signs such as ½ (0xBD, within the first range of `fraction`) from passing as letters in
// `IsDecodable`. ASCII is never among them.
bool IsNondecodableLetter(int32_t c) {
  static const CharProperty& property = *CHECK_NOTNULL(CharProperty::Lookup("nondecodable_letter"));
  return c >= 0x80 && property.HoldsCharacter(c);
}

// ASCII letters alone, as most words are: those need no closer look.
bool IsPlainWord(std::string_view text) {
  // The test for empty text is needed because `all_of` holds for no characters at all. Bytes of
  // longer UTF-8 characters are not ASCII letters, so they fail here and get the closer look.
  return !text.empty() && std::all_of(text.begin(), text.end(), absl::ascii_isalpha);
}

// Hangul is left out, since Korean puts spaces between words. The letters that match want no space
// on either side, whatever the language.
bool IsChineseJapaneseOrThaiLetter(int32_t c) {
  return IsChineseLetter(c) || JapaneseLetterProperty().Holds(c) || ThaiLetterProperty().Holds(c);
}

// The text must not be empty; both callers check that first.
int32_t FirstCodepoint(std::string_view text) {
  int32_t c;
  DecodeUtf8Checked(text, &c);
  return c;
}

// A few characters that a language treats alike.
class CharacterSet {
 public:
  // Takes the characters as one UTF-8 string in any order. They are sorted because `Holds`
  // searches by halves; duplicates do no harm, and an empty string makes a set that holds nothing.
  explicit CharacterSet(std::string_view text) : characters_(CodepointsFromUtf8(text)) {
    std::sort(characters_.begin(), characters_.end());
  }
  bool Holds(int32_t c) const {
    return std::binary_search(characters_.begin(), characters_.end(), c);
  }

 private:
  std::vector<int32_t> characters_;
};

// The pattern is compiled once and held by pointer, because an `RE2` cannot be copied when the
// vector of rules grows.
struct RewritingRule {
  std::unique_ptr<const RE2> pattern;
  std::string replacement;
};

using Words = std::vector<std::string>;

// The last words of both are alike.
bool EndsWithPhrase(absl::Span<const std::string> words, const Words& phrase) {
  // The sizes are compared first, or `std::equal` would run past the front of the shorter `words`.
  // With the words a, b, c the phrase b, c matches, while a, b does not.
  return words.size() >= phrase.size() &&
         std::equal(phrase.rbegin(), phrase.rend(), words.rbegin());
}

// The rules of one language. All but the rewriting of a given text only reads, on any thread.
class LanguageUtils : public LanguageUtilsInterface {
 public:
  // The parameters are copied, but the decoding context is only pointed to: it must outlive this
  // object, and null stops the process. A `max_digit_run` that is not set counts as 2, while an
  // explicit 0 is kept and makes `IsDecodable` refuse digits.
  LanguageUtils(const DecodingContext* decoding_context, const KeyboardLanguageParams& params)
      : decoding_context_(CHECK_NOTNULL(decoding_context)),
        params_(params),
        caser_(MakeCaser(params.language_code())),
        word_characters_(params.word_characters()),
        connector_characters_(params.connector_characters()),
        sentence_start_characters_(params.sentence_start_characters()),
        sentence_end_characters_(params.sentence_end_characters()),
        separator_characters_(params.separator_characters()),
        word_internal_characters_(params.word_internal_characters()),
        special_word_characters_(params.special_word_characters()),
        max_digit_run_(params.has_max_digit_run() ? params.max_digit_run() : 2),
        level_(params.provisional_decoding_rules().mode()) {
    const std::string& code = params.language_code();
    // Decides whether Chinese, Japanese and Korean characters may be parts of words in
    // `IsDecodable` or are separators in `IsSeparator`.
    uses_cjk_ = code == "zh" || code == "ja" || code == "ko";
    for (const std::string& abbreviation : params.abbreviations()) {
      if (!abbreviation.empty()) abbreviations_.insert(abbreviation);
    }
    for (const std::string& entry : params.bad_phrases()) {
      // An entry with a space becomes a list of lower-case words, so "Foo Bar" is kept as foo,
      // bar. A single word is kept as it is written, and `IsInSingleWordList` does not lower its
      // text either.
      if (ContainsSpace(entry)) {
        phrases_.push_back(ToLowerWords(Words(absl::StrSplit(entry, ' '))));
      } else {
        single_words_.insert(entry);
      }
    }
    for (const CombinationRule& rule : params.combination_rules().rules()) {
      // The order of the rules is kept, since `ApplyCombinationRules` stops at the first that
      // matches.
      combination_rules_.push_back(
          {std::make_unique<RE2>(ReplaceBackslashPlaceholder(rule.pattern())),
           ReplaceBackslashPlaceholder(rule.replacement())});
    }
  }

  // Languages

  std::string GetLanguageCodeForIndex(int) const override {
    // Numbers are given out by the delegator, and the rules of one language do not know their own.
    // The caller gets an empty code and the process goes on.
    LOG(ERROR) << "Not supported";
    return "";
  }

  std::string GetLanguageCode() const override { return params_.language_code(); }

  // Case

  std::string ToUpperCase(std::string_view text) const override { return caser_->ToUpper(text); }

  std::string ToLowerCase(std::string_view text) const override {
    // A text that lowering could not change is copied without asking the caser.
    return HasCharOtherThanLowerSpaceCjk(text) ? caser_->ToLower(text) : std::string(text);
  }

  std::string CapitalizeWords(std::string_view text) const override {
    // Splitting at each single space keeps the empty pieces between, so joining restores the
    // spacing: "a  b" gives a, an empty piece and b, then "A  B". A word that has a capital
    // already is left alone, so "eBook reader" becomes "eBook Reader".
    Words words = absl::StrSplit(Sv(text), ' ');
    for (std::string& word : words) {
      if (!word.empty() && IsLowerCase(word)) word = caser_->ToTitle(word);
    }
    return absl::StrJoin(words, " ");
  }

  std::string ToTitleCase(std::string_view text) const override {
    const size_t start = text.find_first_not_of(' ');
    if (start == text.npos) return std::string(text);
    // `find` gives `npos` when no space follows, which is cut down to the size so that
    // `substr(end)` stays valid. For "  hello world" the word runs from 2 to 7 and the result is "
    // Hello world".
    const size_t end = std::min(text.find(' ', start), text.size());
    std::string result(text.substr(0, start));
    result += CapitalizeWords(text.substr(start, end - start));
    result += text.substr(end);
    return result;
  }

  // Signs inside words go first, then each character is reduced to its base form, and case goes
  // last. Where the apostrophe is listed as such a sign, "Don't" and "dont" both become "dont".
  std::string FoldForComparison(std::string_view text) const override {
    std::string folded;
    for (const int32_t c : CodepointsFromUtf8(text)) {
      if (!IsWordInternalCharacter(c)) AppendUtf8(BaseFormFold(c), &folded);
    }
    return ToLowerCase(folded);
  }

  // Wants a capital on every word that can take one: "Hello World" holds, "Hello world" does not.
  // What `ToTitleCase` makes of several words therefore need not pass. Comparing with the
  // lower-case form turns away texts without case, such as "42".
  bool IsTitleCase(std::string_view text) const override {
    const std::string lower = ToLowerCase(text);
    return !text.empty() && text != lower && text == CapitalizeWords(lower);
  }

  // Also true of empty text and of text without case.
  bool IsLowerCase(std::string_view text) const override { return text == ToLowerCase(text); }

  // A single capital letter such as "A" is both upper case and title case, so callers that tell
  // the two apart must mind the order in which they ask.
  bool IsUpperCase(std::string_view text) const override {
    const std::string lower = ToLowerCase(text);
    return !text.empty() && text != lower && text == ToUpperCase(lower);
  }

  // Walks both texts together, one character at a time. Where `text` has a capital and `marked` a
  // marker with the small letter behind it, the step in `marked` covers both. With the marker `;`,
  // "aB" matches "a;b": a steps over a, then B over ";b", and both texts end together.
  bool MatchesMarkedCapitals(std::string_view text, std::string_view marked,
                             const std::set<int32_t>& markers) const override {
    // A text all in capitals is refused, so "B" does not match ";b".
    if (markers.empty() || IsUpperCase(text)) return false;
    bool matched = false;
    while (!text.empty() && !marked.empty()) {
      const std::string_view letter = FirstCharacter(text);
      std::string_view step = FirstCharacter(marked);
      if (IsUpperUtf8Char(letter) && markers.count(FirstCodepoint(marked)) > 0) {
        const std::string lower = caser_->ToLower(letter);
        // Every text starts with an empty one, so without the second test a letter that has no
        // small form would count as matched by the marker alone.
        if (absl::StartsWith(Sv(marked.substr(step.size())), lower) && !lower.empty()) {
          step = marked.substr(0, step.size() + lower.size());
          matched = true;
        }
      }
      // The two steps may differ in length, as each text is cut by what was taken from it.
      text.remove_prefix(letter.size());
      marked.remove_prefix(step.size());
    }
    // At least one marker must have been used, and nothing may be left over on either side: "aB"
    // does not match "a;bc".
    return matched && text.empty() && marked.empty();
  }

  // Characters

  bool IsLetterOrDigit(int32_t c) const override {
    // The two signs are ruled out first, so that the answer for them does not depend on
    // `IsAlnumCodepoint`.
    return c != '+' && c != '_' && IsAlnumCodepoint(c);
  }

  bool StartsWithWordCharacter(std::string_view text, int locale_id) const override {
    return !text.empty() && IsWordCharacter(FirstCodepoint(text), locale_id);
  }

  bool IsWordCharacter(int32_t c, int) const override {
    // A language that does not part its words wants no space before anything, even before
    // characters in its own list.
    if (!UsesWordSeparators() || IsChineseJapaneseOrThaiLetter(c)) return false;
    return IsLetterOrDigit(c) || IsEmojiCodepoint(c) || word_characters_.Holds(c);
  }

  bool EndsWithWordConnector(std::string_view text) const override {
    return !text.empty() && IsWordConnector(NthCodepointFromEnd(text, 0));
  }

  bool IsWordConnector(int32_t c) const override {
    // Emoji are refused here although `IsWordCharacter` accepts them. If both held, two emoji in a
    // row would ask for a space between them.
    if (!UsesWordSeparators() || IsChineseJapaneseOrThaiLetter(c) || IsEmojiCodepoint(c)) {
      return false;
    }
    return IsLetterOrDigit(c) || connector_characters_.Holds(c);
  }

  bool IsSeparator(int32_t c) const override {
    // Values outside Unicode are turned away before the property tests see them. Past that, an
    // emoji separates in every language, and a Chinese character does so in English but not in
    // Japanese.
    if (c < 0 || c > 0x10FFFF || !UniLib::IsValidCodepoint(c)) return false;
    return IsEmojiCodepoint(c) || separator_characters_.Holds(c) ||
           (!uses_cjk_ && IsCjkCodepoint(c));
  }

  bool IsSentenceStartCharacter(int32_t c) const override {
    return sentence_start_characters_.Holds(c);
  }
  bool IsSentenceEndCharacter(int32_t c) const override {
    return sentence_end_characters_.Holds(c);
  }
  bool IsWordInternalCharacter(int32_t c) const override {
    return word_internal_characters_.Holds(c);
  }
  bool IsSpecialWordCharacter(int32_t c) const override {
    return special_word_characters_.Holds(c);
  }

  bool IsLetterOfLanguage(int32_t c, int locale_id) const override {
    // Cased letters and signs inside words count in any mode. Digits and Korean keyboard letters
    // count only in transliteration mode, the digits in fewer languages still.
    if (IsUpperCodepoint(c) || IsLowerCodepoint(c) || IsWordInternalCharacter(c)) return true;
    return (IsDecodableDigit(c) && AllowsDigitsInWords(locale_id)) ||
           (IsKoreanKeyboardLetter(c) && HasTransliteration());
  }

  // Words

  bool IsMixedToken(std::string_view text) const override {
    const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
    const auto any = [&codepoints](const auto& test) {
      return std::any_of(codepoints.begin(), codepoints.end(), test);
    };
    // Two different characters have to meet the two tests, because the second skips special
    // characters even if they are letters. Where `@` is special, "@a" holds, but "@" and "@@" do
    // not.
    return codepoints.size() >= 2 && any([this](int32_t c) { return IsSpecialWordCharacter(c); }) &&
           any([this](int32_t c) {
             return !IsSpecialWordCharacter(c) && (IsAlnumCodepoint(c) || IsDecodableDigit(c));
           });
  }

  // Refuses at the first character that does not fit. Words of ASCII letters take the short way
  // out, and a word may contain digits but not begin with one.
  bool IsDecodable(std::string_view text) const override {
    if (IsPlainWord(text)) return true;
    const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
    if (codepoints.empty() || IsDecodableDigit(codepoints.front())) return false;
    if (!uses_cjk_ && std::any_of(codepoints.begin(), codepoints.end(), IsCjkCodepoint)) {
      return false;
    }
    int digit_run = 0;
    bool has_letter = false;
    for (const int32_t c : codepoints) {
      if (c == '_' || IsEmojiCodepoint(c)) return false;
      const bool is_blank = HorizWhitespaceProperty().Holds(c);
      // A lone blank is accepted although it has no letter. Longer runs of blanks fail at the end
      // for want of one.
      if (is_blank && codepoints.size() == 1) return true;
      // Digits are dealt with before the letter test, since `IsAlnumCodepoint` would take them for
      // letters. The limit is on each run and not on the total: with a limit of 2, "a12b34" passes
      // and "a123" does not.
      if (IsDecodableDigit(c)) {
        if (++digit_run > max_digit_run_) return false;
        continue;
      }
      const bool is_letter =
          (IsAlnumCodepoint(c) || IsBopomofoToneMark(c)) && !IsNondecodableLetter(c);
      if (!is_blank && !is_letter && !IsWordInternalCharacter(c)) return false;
      has_letter |= is_letter;
      digit_run = 0;
    }
    // Signs and blanks alone do not make a word.
    return has_letter;
  }

  bool IsShortNumberEmojiOrEmail(std::string_view text) const override {
    const auto params = decoding_context_->params();
    // The digit limit is the one that `IsDecodable` uses: at 2, "42" is short enough and "123" is
    // not. Emoji and addresses count only while their experiments are on.
    return (Utf8LengthInChars(text) <= max_digit_run_ && IsDigitString(text)) ||
           (params->experiment_values().emoji_suggestions() && TextIsSingleEmoji(text)) ||
           (params->experiment_values().learn_email_addresses() && IsEmailAddress(text));
  }

  bool IsDigitString(std::string_view text) const override {
    const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
    // Without the first test an empty text would pass, as `all_of` holds for nothing.
    return !codepoints.empty() &&
           std::all_of(codepoints.begin(), codepoints.end(), IsDecodableDigit);
  }

  bool MixesDigitsAndLetters(std::string_view text) const override {
    if (IsPlainWord(text)) return false;
    bool has_digit = false;
    bool has_letter = false;
    // Signs inside words are passed over, and any other sign met on the way ends the search with
    // false. "b2" holds at its second character, while "a-1" fails unless the hyphen is listed as
    // such a sign.
    for (const int32_t c : CodepointsFromUtf8(text)) {
      if (IsDecodableDigit(c)) {
        has_digit = true;
      } else if (!IsWordInternalCharacter(c)) {
        if (!IsLetterOrDigit(c)) return false;
        has_letter = true;
      }
      if (has_digit && has_letter) return true;
    }
    return false;
  }

  bool HasNumericHyphenPart(std::string_view text) const override {
    const std::vector<absl::string_view> pieces = absl::StrSplit(Sv(text), '-');
    // Two pieces mean that there is a hyphen at all. "top-10" holds because of its second piece,
    // "top-1st" does not, and the empty piece beside a hyphen at either end never counts.
    return pieces.size() >= 2 &&
           std::any_of(pieces.begin(), pieces.end(), [this](absl::string_view piece) {
             return StartsLikeNumber(StdSv(piece), /*allow_hyphen=*/false);
           });
  }

  bool StartsLikeNumber(std::string_view text, bool allow_hyphen) const override {
    const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
    if (codepoints.empty() || !IsDecodableDigit(codepoints[0])) return false;
    // "7" and "12th" hold and "1st" does not. "1-a" holds only with `allow_hyphen`.
    return codepoints.size() == 1 || IsDecodableDigit(codepoints[1]) ||
           (allow_hyphen && codepoints[1] == '-');
  }

  bool AllowsDigitsInWords(int) const override {
    const std::string& code = params_.language_code();
    // Greek and Arabic typed in Latin characters use digits for some letters, such as 3 for ع, so
    // in this mode a digit can belong to a word.
    return (code == "el" || code == "ar") && HasTransliteration();
  }

  // Counts the places where a word begins, so several separators in a row add nothing: "a,  b" has
  // two words if comma and space are separators. It does not use `IsSeparator`, and so a run of
  // Chinese characters counts as one word in any language that does not list them.
  int CountWords(std::string_view text) const override {
    int words = 0;
    bool in_word = false;
    for (const int32_t c : CodepointsFromUtf8(text)) {
      const bool is_separator = IsEmojiCodepoint(c) || separator_characters_.Holds(c);
      if (!is_separator && !in_word) ++words;
      in_word = !is_separator;
    }
    return words;
  }

  bool IsEmailAddress(std::string_view text) const override {
    // Compiled on the first call and never destroyed, so that threads still running at exit can
    // use it. Behind the `@` it takes one part, up to two more and a last one of two to four
    // letters. Looking for the `@` first spares most texts the match.
    static const RE2& pattern = *new RE2(
        R"(\A([a-zA-Z0-9+._%-]+)(@)([a-zA-Z0-9-]+)(\.[a-zA-Z0-9\-]+){0,2}(\.[a-zA-Z]{2,4})\z)");
    return text.find('@') != text.npos && RE2::FullMatch(text, pattern);
  }

  // Sentences

  bool IsStartOfSentence(const InputContext& context, int index) const override {
    return sentence_rules().IsStartOfSentence(context, index);
  }
  std::vector<bool> FindSentenceStarts(const InputContext& context) const override {
    return sentence_rules().FindSentenceStarts(context);
  }
  bool IsSentenceEndingPeriod(const InputContext& context, int index) const override {
    return sentence_rules().IsSentenceEndingPeriod(context, index);
  }
  bool EndsWithSentenceStartCharacter(const TextSpan& span) const override {
    return IsSentenceStartCharacter(NthCodepointFromEnd(span.text(), 0));
  }
  bool EndsSentence(const TextSpan& span) const override {
    return sentence_rules().EndsSentence(span);
  }
  void UpdateSentenceStarts(InputContext* context, int index) const override {
    sentence_rules().UpdateSentenceStarts(context, index);
  }
  bool FixPeriodsAndAbbreviations(InputContext* context) const override {
    return sentence_rules().FixPeriodsAndAbbreviations(context);
  }

  // Spaces between words: those that join all languages do the work.

  void InsertAutoSpaceBeforeComposing(int, InputContext*) const override {}
  void StartNewComposingSpan(InputContext*, bool) const override {}
  bool UsesWordSeparators() const override { return params_.uses_word_separators(); }
  bool UsesEmptyAutoSeparators() const override { return params_.uses_empty_auto_separators(); }

  // Settings

  std::vector<int32_t> GetPunctuationSuggestions() const override {
    return CodepointsFromUtf8(params_.punctuation_suggestions());
  }

  bool HasCombinationRules() const override { return !combination_rules_.empty(); }

  // One call makes at most one replacement: the first matching rule changes its first match and
  // the rest are not tried. The text stays as it is when the result is false.
  bool ApplyCombinationRules(std::string* text) const override {
    for (const RewritingRule& rule : combination_rules_) {
      if (RE2::Replace(text, *rule.pattern, rule.replacement)) {
        *text = CodepointsToUtf8(CodepointsFromUtf8(*text));
        return true;
      }
    }
    return false;
  }

  bool IsDoubleSpacePeriodEnabled() const override {
    return !params_.disable_double_space_period();
  }

  bool IsAutospaceAfterPunctuationEnabled() const override {
    return absl::StrContains(params_.language_code(), "en");
  }

  std::string GetDoubleSpacePeriodText() const override {
    // A text set in the decoding context wins over that of the language, even if it is empty.
    return decoding_context_->double_space_period_text().value_or(
        params_.double_space_period_text());
  }

  std::string GetAbbreviationMarker() const override { return params_.abbreviation_marker(); }

  // Bad words

  bool IsInSingleWordList(std::string_view text) const override {
    return single_words_.contains(text);
  }

  // Tries the phrases at the last word, then one word further back, up to `last` times. For the
  // words so, bad, thing, x and the phrase bad thing, the first try ends at x and fails and the
  // second ends at thing and matches, so `last` must be at least 2.
  bool MatchesPhraseList(absl::Span<const std::string> words, int last) const override {
    if (last <= 0 || phrases_.empty()) return false;
    const Words lower = ToLowerWords(words);
    const auto ends_with_phrase = [this](absl::Span<const std::string> text) {
      return std::any_of(phrases_.begin(), phrases_.end(),
                         [text](const Words& phrase) { return EndsWithPhrase(text, phrase); });
    };
    for (size_t end = lower.size(); end > 0 && last > 0; --end, --last) {
      if (ends_with_phrase(absl::MakeConstSpan(lower).first(end))) return true;
    }
    return false;
  }

  // To catch each phrase that ends within the last `last` words, `MatchesPhraseList` needs this
  // many words plus `last` - 1: with 3 and a `last` of 2, four words.
  int LongestListedPhrase() const override {
    size_t longest = 0;
    for (const Words& phrase : phrases_) longest = std::max(longest, phrase.size());
    return longest;
  }

  // The levels add up: at level 1 this is false and the next two are true, and at level 0 all
  // three are true.
  bool IsLanguageLevelBelow1() const override { return level_ < 1; }
  bool IsLanguageLevelBelow2() const override { return level_ < 2; }
  bool IsLanguageLevelBelow3() const override { return level_ < 3; }

 private:
  // The text must not be empty, as its first byte tells the length.
  static std::string_view FirstCharacter(std::string_view text) {
    return text.substr(0, Utf8CharLength(text.front()));
  }

  // Word by word: how a letter is written small may depend on its place in the word.
  Words ToLowerWords(absl::Span<const std::string> words) const {
    Words lower;
    for (const std::string& word : words) lower.push_back(caser_->ToLower(word));
    return lower;
  }

  // The keys that are typed and the text that they make are two things.
  bool HasTransliteration() const {
    return decoding_context_->keyboard_mode() ==
           KeyboardRuntimeParams::KEYBOARD_MODE_TRANSLITERATION;
  }

  // Made anew for each call. It is handed pointers to this object and to the abbreviations, and
  // both outlast the call.
  SentenceRules sentence_rules() const { return SentenceRules(this, &abbreviations_); }

  const DecodingContext* const decoding_context_;
  const KeyboardLanguageParams params_;
  const std::unique_ptr<const CaserInterface> caser_;
  const CharacterSet word_characters_;
  const CharacterSet connector_characters_;
  const CharacterSet sentence_start_characters_;
  const CharacterSet sentence_end_characters_;
  const CharacterSet separator_characters_;
  const CharacterSet word_internal_characters_;
  const CharacterSet special_word_characters_;
  const int max_digit_run_;
  const int level_;
  bool uses_cjk_ = false;  // and so Chinese characters, kana and Hangul make up words
  // `SentenceRules` gets a pointer to this on whichever thread asks, so it must not change once
  // the constructor is done.
  StringSet abbreviations_;
  StringSet single_words_;
  std::vector<Words> phrases_;  // lower case
  std::vector<RewritingRule> combination_rules_;
};

}  // namespace

// Gives null when the parameters name no language, so callers have to check the result before they
// use it. The decoding context must outlive what is returned.
std::unique_ptr<LanguageUtilsInterface> MakeLanguageUtils(const DecodingContext* decoding_context,
                                                          const KeyboardLanguageParams& params) {
  if (!params.has_language_code()) {
    LOG(ERROR) << "No language was specified";
    return nullptr;
  }
  return std::make_unique<LanguageUtils>(decoding_context, params);
}

}  // namespace decoder
}  // namespace keyboard
