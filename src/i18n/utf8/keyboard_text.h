#ifndef I18N_UTF8_KEYBOARD_TEXT_H_
#define I18N_UTF8_KEYBOARD_TEXT_H_

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Small tests and changes of typed text that the keyboard needs all over.

// Zero width spaces (U+200B), which part words in scripts written without spaces

bool ContainsZeroWidthSpace(std::string_view text);
bool EndsWithZeroWidthSpace(std::string_view text);
bool ContainsSpace(std::string_view text);
std::string RemoveZeroWidthSpaces(std::string_view text);
int CountZeroWidthSpaceSegments(std::string_view text);
std::vector<std::string> SplitOnSpacesStrippingZeroWidthSpaces(std::string_view text);

// Scripts

// Chinese, Japanese, Thai, Lao, Tibetan, Myanmar, Khmer and Yi.
bool IsNoSpaceScriptChar(int32_t codepoint);
bool IsCombiningOrVariationMark(int32_t codepoint);
bool IsBopomofoToneMark(int32_t codepoint);
// The jamo on the keys of a Korean keyboard.
bool IsKoreanKeyboardLetter(int32_t codepoint);
bool IsHebrewPoint(int32_t codepoint);

bool ContainsChineseLetter(std::string_view text);
bool ContainsChineseOrJapanese(std::string_view text);
bool StartsWithChineseOrJapanese(std::string_view text);
bool HasCharOtherThanLowerSpaceCjk(std::string_view text);
// What stands between this word and the next: nothing in Chinese and Japanese, else a space.
std::string_view WordSeparatorFor(std::string_view text);

// Characters

// Whether the last character that is no white space is a letter or digit; true when there is none.
bool EndsWithAlnumIgnoringSpaces(std::string_view text);
// The code point k places before the last one, or 0.
int32_t NthCodepointFromEnd(std::string_view text, int k);
std::string StripPrivateUseCodepoints(std::string_view text);
// Pinyin initials of two letters, and syllables without an initial; false for a single letter.
bool StartsWithChShZh(std::string_view text);
bool StartsWithVowelLetter(std::string_view text);
// Russian stress marks: an acute accent (U+0301) on a vowel.
bool HasCombiningAcuteOnListedChar(std::string_view text);
std::string RemoveStressMarks(std::string_view text);
// Drops the Hebrew points.
std::string StripCodepointsMatching(std::string_view text);
// U+EE5C stands for a backslash.
std::string ReplaceBackslashPlaceholder(std::string_view text);
// What follows the last "<S>", or the whole text.
std::string_view TextAfterLastSentenceStart(std::string_view text, bool* found);

#endif  // I18N_UTF8_KEYBOARD_TEXT_H_
