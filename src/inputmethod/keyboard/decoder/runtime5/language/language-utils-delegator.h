#ifndef INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_DELEGATOR_H_
#define INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_DELEGATOR_H_

#include <map>
#include <memory>
#include <string>
#include <string_view>
#include <vector>

#include "base/mutex.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"

namespace keyboard {
namespace decoder {

// The rules of all languages of a session in one object.
//
// The main language answers, except where an operation asks for a language by its number, and for
// bad words, which any language may know. Numbers come from the decoders, which add their languages
// as they are loaded, maybe while others ask. The rules themselves change only while a session is
// being put together.
class LanguageUtilsDelegator : public LanguageUtilsInterface {
 public:
  // Takes the rules of the main language.
  explicit LanguageUtilsDelegator(std::unique_ptr<LanguageUtilsInterface> primary);

  // Drops all rules, then takes these for the main language. Numbers stay.
  void Reset(std::unique_ptr<LanguageUtilsInterface> primary);
  // Replaces the rules for the same language.
  void SetPrimary(std::unique_ptr<LanguageUtilsInterface> primary);
  // A language that is there already keeps its rules.
  void AddDelegate(std::unique_ptr<LanguageUtilsInterface> delegate);

  // Gives the language the next number. One that two decoders speak has two.
  void AddLanguage(std::string_view name);
  std::vector<std::string> GetLanguages() const;
  // Counts each language once.
  int NumLanguages() const;

  // The main language for an unknown number. Never null.
  const LanguageUtilsInterface* LanguageUtilsForIndex(int locale_id) const;
  bool IsLanguageLevelBelow2ForIndex(int locale_id) const;
  bool IsLanguageLevelBelow3ForIndex(int locale_id) const;

  // Splits the word with the cursor before each separator that was typed into it ahead of the
  // cursor.
  void SplitCursorSpanIntoWords(InputContext* context) const;

  std::string GetLanguageCodeForIndex(int locale_id) const override;
  std::string GetLanguageCode() const override;
  std::string ToUpperCase(std::string_view text) const override;
  std::string ToLowerCase(std::string_view text) const override;
  std::string CapitalizeWords(std::string_view text) const override;
  std::string ToTitleCase(std::string_view text) const override;
  std::string FoldForComparison(std::string_view text) const override;
  bool IsTitleCase(std::string_view text) const override;
  bool IsLowerCase(std::string_view text) const override;
  bool IsUpperCase(std::string_view text) const override;
  bool MatchesMarkedCapitals(std::string_view text, std::string_view marked,
                             const std::set<int32_t>& markers) const override;
  bool IsLetterOrDigit(int32_t codepoint) const override;
  bool StartsWithWordCharacter(std::string_view text, int locale_id) const override;
  bool IsWordCharacter(int32_t codepoint, int locale_id) const override;
  bool EndsWithWordConnector(std::string_view text) const override;
  bool IsWordConnector(int32_t codepoint) const override;
  bool IsSeparator(int32_t codepoint) const override;
  bool IsSentenceStartCharacter(int32_t codepoint) const override;
  bool IsSentenceEndCharacter(int32_t codepoint) const override;
  bool IsWordInternalCharacter(int32_t codepoint) const override;
  bool IsSpecialWordCharacter(int32_t codepoint) const override;
  bool IsLetterOfLanguage(int32_t codepoint, int locale_id) const override;
  bool IsMixedToken(std::string_view text) const override;
  bool IsDecodable(std::string_view text) const override;
  bool IsShortNumberEmojiOrEmail(std::string_view text) const override;
  bool IsDigitString(std::string_view text) const override;
  bool MixesDigitsAndLetters(std::string_view text) const override;
  bool HasNumericHyphenPart(std::string_view text) const override;
  bool StartsLikeNumber(std::string_view text, bool allow_hyphen) const override;
  bool AllowsDigitsInWords(int locale_id) const override;
  int CountWords(std::string_view text) const override;
  bool IsEmailAddress(std::string_view text) const override;
  bool IsStartOfSentence(const InputContext& context, int index) const override;
  std::vector<bool> FindSentenceStarts(const InputContext& context) const override;
  bool IsSentenceEndingPeriod(const InputContext& context, int index) const override;
  bool EndsWithSentenceStartCharacter(const TextSpan& span) const override;
  bool EndsSentence(const TextSpan& span) const override;
  void UpdateSentenceStarts(InputContext* context, int index) const override;
  bool FixPeriodsAndAbbreviations(InputContext* context) const override;
  void InsertAutoSpaceBeforeComposing(int index, InputContext* context) const override;
  void StartNewComposingSpan(InputContext* context, bool add_separator) const override;
  bool UsesWordSeparators() const override;
  bool UsesEmptyAutoSeparators() const override;
  std::vector<int32_t> GetPunctuationSuggestions() const override;
  bool HasCombinationRules() const override;
  bool ApplyCombinationRules(std::string* text) const override;
  bool IsDoubleSpacePeriodEnabled() const override;
  bool IsAutospaceAfterPunctuationEnabled() const override;
  std::string GetDoubleSpacePeriodText() const override;
  std::string GetAbbreviationMarker() const override;
  bool IsInSingleWordList(std::string_view text) const override;
  bool MatchesPhraseList(absl::Span<const std::string> words, int last) const override;
  int LongestListedPhrase() const override;
  bool IsLanguageLevelBelow1() const override;
  bool IsLanguageLevelBelow2() const override;
  bool IsLanguageLevelBelow3() const override;

 private:
  bool NeedsAutoSpace(const InputContext& context, int start) const;
  bool NeedsSeparatorAt(const InputContext& context, int end) const;
  void InsertAutoSeparator(int index, InputContext* context) const;

  mutable Mutex mutex_;
  // The number of each is its place, counted from 1.
  std::vector<std::string> languages_ ABSL_GUARDED_BY(mutex_);
  std::map<std::string, std::unique_ptr<LanguageUtilsInterface>, std::less<>> delegates_;
  const LanguageUtilsInterface* primary_ = nullptr;  // one of the delegates
};

// A separator without a character, as in Thai.
bool IsSeparatorWithEmptyText(const TextSpan& span);

}  // namespace decoder
}  // namespace keyboard

#endif  // INPUTMETHOD_KEYBOARD_DECODER_RUNTIME5_LANGUAGE_LANGUAGE_UTILS_DELEGATOR_H_
