#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_INTERFACE_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_INTERFACE_H_

#include <cstdint>
#include <set>
#include <string>
#include <string_view>
#include <vector>

#include "absl/types/span.h"

namespace keyboard {
namespace decoder {

class InputContext;
class TextSpan;

// The text rules of the keyboard's languages: what makes up words, what parts them, where sentences
// start and end, how words are capitalised.
//
// Implemented by the rules of one language and, over all languages of a session, by
// `LanguageUtilsDelegator`, which is what everybody in the session holds. It picks the language by
// the `locale_id` of a span or candidate, counted from 1; the main language answers for unknown
// ones. All but the operations that change a context may run on several threads at once.
class LanguageUtilsInterface {
 public:
  virtual ~LanguageUtilsInterface() = default;

  // Languages

  virtual std::string GetLanguageCodeForIndex(int locale_id) const = 0;  // only of all languages
  virtual std::string GetLanguageCode() const = 0;                       // only of one language

  // Case

  virtual std::string ToUpperCase(std::string_view text) const = 0;
  virtual std::string ToLowerCase(std::string_view text) const = 0;
  // Every word that is all lower case gets a capital; spacing stays.
  virtual std::string CapitalizeWords(std::string_view text) const = 0;
  // The first word gets a capital if it is all lower case.
  virtual std::string ToTitleCase(std::string_view text) const = 0;
  // Without case, accents and the signs inside words: for comparing texts.
  virtual std::string FoldForComparison(std::string_view text) const = 0;
  // A text without any letter that has a case is lower case, and neither of the others.
  virtual bool IsTitleCase(std::string_view text) const = 0;
  virtual bool IsLowerCase(std::string_view text) const = 0;
  virtual bool IsUpperCase(std::string_view text) const = 0;
  // `marked` spells `text` with a marker before the small letter for each of its capitals.
  virtual bool MatchesMarkedCapitals(std::string_view text, std::string_view marked,
                                     const std::set<int32_t>& markers) const = 0;

  // Characters

  virtual bool IsLetterOrDigit(int32_t codepoint) const = 0;
  // A word that starts with this character wants a space before it.
  virtual bool StartsWithWordCharacter(std::string_view text, int locale_id) const = 0;
  virtual bool IsWordCharacter(int32_t codepoint, int locale_id) const = 0;
  // A word that follows this character wants a space between.
  virtual bool EndsWithWordConnector(std::string_view text) const = 0;
  virtual bool IsWordConnector(int32_t codepoint) const = 0;
  // Never part of a word.
  virtual bool IsSeparator(int32_t codepoint) const = 0;
  virtual bool IsSentenceStartCharacter(int32_t codepoint) const = 0;
  virtual bool IsSentenceEndCharacter(int32_t codepoint) const = 0;
  // Such as an apostrophe.
  virtual bool IsWordInternalCharacter(int32_t codepoint) const = 0;
  virtual bool IsSpecialWordCharacter(int32_t codepoint) const = 0;
  // Typed into the transliteration where the keyboard's mode has one.
  virtual bool IsLetterOfLanguage(int32_t codepoint, int locale_id) const = 0;

  // Words

  // Letters or digits together with a special word character.
  virtual bool IsMixedToken(std::string_view text) const = 0;
  // The decoder can produce this as a word.
  virtual bool IsDecodable(std::string_view text) const = 0;
  // Worth learning although it is no word.
  virtual bool IsShortNumberEmojiOrEmail(std::string_view text) const = 0;
  virtual bool IsDigitString(std::string_view text) const = 0;
  virtual bool MixesDigitsAndLetters(std::string_view text) const = 0;
  virtual bool HasNumericHyphenPart(std::string_view text) const = 0;
  // Two digits, or a lone one; with `allow_hyphen` also a digit and a hyphen.
  virtual bool StartsLikeNumber(std::string_view text, bool allow_hyphen) const = 0;
  virtual bool AllowsDigitsInWords(int locale_id) const = 0;
  virtual int CountWords(std::string_view text) const = 0;
  virtual bool IsEmailAddress(std::string_view text) const = 0;

  // Sentences. Span indexes are those of existing spans.

  virtual bool IsStartOfSentence(const InputContext& context, int index) const = 0;
  // Which spans begin a sentence, in one pass.
  virtual std::vector<bool> FindSentenceStarts(const InputContext& context) const = 0;
  // False for the full stop of an abbreviation or a number; true for all other texts.
  virtual bool IsSentenceEndingPeriod(const InputContext& context, int index) const = 0;
  virtual bool EndsWithSentenceStartCharacter(const TextSpan& span) const = 0;
  virtual bool EndsSentence(const TextSpan& span) const = 0;
  // Sets `starts_sentence` of the spans behind this one, as far as it changes.
  virtual void UpdateSentenceStarts(InputContext* context, int index) const = 0;
  // Joins abbreviations, numbers and addresses to one span each, and parts a sentence end from the
  // word before it. True when a text was joined across a full stop or parted.
  virtual bool FixPeriodsAndAbbreviations(InputContext* context) const = 0;

  // Spaces between words. The two operations work on all languages together only.

  // Parts the word at `index`, which is being composed, from the one before, where they would run
  // together.
  virtual void InsertAutoSpaceBeforeComposing(int index, InputContext* context) const = 0;
  // Ends the composing region and puts the cursor into an empty one behind it, on request with a
  // space between where words need one.
  virtual void StartNewComposingSpan(InputContext* context, bool add_separator) const = 0;
  virtual bool UsesWordSeparators() const = 0;
  // Words are parted, but not by any character: the separator spans that the engine inserts are
  // empty.
  virtual bool UsesEmptyAutoSeparators() const = 0;

  // Settings

  virtual std::vector<int32_t> GetPunctuationSuggestions() const = 0;
  virtual bool HasCombinationRules() const = 0;
  // Rewrites the text by the first rule that matches; false when none does.
  virtual bool ApplyCombinationRules(std::string* text) const = 0;
  virtual bool IsDoubleSpacePeriodEnabled() const = 0;
  virtual bool IsAutospaceAfterPunctuationEnabled() const = 0;
  // What two spaces in a row become.
  virtual std::string GetDoubleSpacePeriodText() const = 0;
  virtual std::string GetAbbreviationMarker() const = 0;

  // Bad words

  virtual bool IsInSingleWordList(std::string_view text) const = 0;
  // A listed phrase ends at one of the last `last` words.
  virtual bool MatchesPhraseList(absl::Span<const std::string> words, int last) const = 0;
  // The words of the longest listed phrase, 0 when there is none.
  virtual int LongestListedPhrase() const = 0;

  // How provisional the support of the language is: the rules of each level hold below it.
  virtual bool IsLanguageLevelBelow1() const = 0;
  virtual bool IsLanguageLevelBelow2() const = 0;
  virtual bool IsLanguageLevelBelow3() const = 0;
};

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_INTERFACE_H_
