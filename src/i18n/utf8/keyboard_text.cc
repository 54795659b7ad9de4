/*
 * Answers small questions about typed UTF-8 text and makes small edits to it, keeping no state
 * between calls. The per-character tests compare a code point with fixed ranges, tables or the
 * sets of unicode_property.h, and the text functions run such tests over decoded text. Several of
 * them share two templates that skip decoding when the text is printable ASCII. Functions that
 * return a string build a new one, while a returned view points into the argument or at a literal.
 */
#include "i18n/utf8/keyboard_text.h"

#include <algorithm>

#include "absl/strings/ascii.h"
#include "absl/strings/match.h"
#include "absl/strings/str_replace.h"
#include "absl/strings/str_split.h"
#include "base/strings.h"
#include "i18n/utf8/codepoint_table.h"
#include "i18n/utf8/unicode_property.h"
#include "util/utf8/unicodetext.h"
#include "util/utf8/utf8.h"

namespace {

constexpr char kZeroWidthSpace[] = "\u200B";
constexpr int32_t kCombiningAcute = 0x301;

constexpr CodepointRange kCombiningOrVariationMarks[] = {
    {0x300, 0x36F},   {0x180B, 0x180D}, {0x1AB0, 0x1AFF},   {0x1DC0, 0x1DFF},  {0x20D0, 0x20FF},
    {0xFE00, 0xFE0F}, {0xFE20, 0xFE2F}, {0x1F3FB, 0x1F3FF}, {0xE0100, 0xE01EF}};

constexpr CodepointRange kKoreanKeyboardLetters[] = {
    {0x3131, 0x3132}, {0x3134, 0x3134}, {0x3137, 0x3139}, {0x3141, 0x3143},
    {0x3145, 0x3157}, {0x315B, 0x315C}, {0x3160, 0x3161}, {0x3163, 0x3163}};

// The letter ё is not in the list, so an accent after it is neither found nor removed as a stress
// mark.
bool IsStressableVowel(int32_t c) {
  constexpr std::u32string_view kVowels = U"аеиоуыэюяАЕИОУЫЭЮЯ";
  return kVowels.find(static_cast<char32_t>(c)) != kVowels.npos;
}

bool IsChineseOrJapanese(int32_t c) {
  return IsChineseLetter(c) || JapaneseLetterProperty().Holds(c);
}

// Control characters are not printable, so a text with a tab takes the slower decoding path of the
// callers. An empty text is plain.
bool IsPlainAscii(std::string_view text) {
  return std::all_of(text.begin(), text.end(), absl::ascii_isprint);
}

// These two are for what no ASCII character is: most texts need no decoding then.
template <typename Predicate>
bool AnyBeyondAscii(std::string_view text, Predicate predicate) {
  if (IsPlainAscii(text)) return false;
  const UnicodeText unicode = UTF8ToUnicodeText(text);
  return std::any_of(unicode.begin(), unicode.end(), predicate);
}

// The predicate must reject printable ASCII, because such a text is returned before the predicate
// sees it.
template <typename Predicate>
std::string WithoutCodepoints(std::string_view text, Predicate predicate) {
  if (IsPlainAscii(text)) return std::string(text);
  std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  codepoints.erase(std::remove_if(codepoints.begin(), codepoints.end(), predicate),
                   codepoints.end());
  return CodepointsToUtf8(codepoints);
}

}  // namespace

bool ContainsZeroWidthSpace(std::string_view text) {
  return text.find(kZeroWidthSpace) != text.npos;
}

bool EndsWithZeroWidthSpace(std::string_view text) {
  return absl::EndsWith(Sv(text), kZeroWidthSpace);
}

bool ContainsSpace(std::string_view text) { return text.find(' ') != text.npos; }

std::string RemoveZeroWidthSpaces(std::string_view text) {
  return absl::StrReplaceAll(Sv(text), {{kZeroWidthSpace, ""}});
}

int CountZeroWidthSpaceSegments(std::string_view text) {
  // An empty text still splits into one empty piece, so end() - 1 below is valid and the count is
  // 1. "a", two separators, "b" and a separator give "a", "", "b", "": last is 0 and two pieces
  // count.
  std::vector<absl::string_view> pieces = absl::StrSplit(Sv(text), kZeroWidthSpace);
  // The last piece counts whatever it holds, unless the text ends with the separator.
  const int last = EndsWithZeroWidthSpace(text) ? 0 : 1;
  return last + std::count_if(pieces.begin(), pieces.end() - 1, [](absl::string_view piece) {
           return !piece.empty() && piece != " ";
         });
}

std::vector<std::string> SplitOnSpacesStrippingZeroWidthSpaces(std::string_view text) {
  std::vector<std::string> pieces;
  // Pieces between neighbouring spaces are kept as empty strings, so there is one piece more than
  // there are spaces.
  for (const absl::string_view piece : absl::StrSplit(Sv(text), ' ')) {
    pieces.push_back(RemoveZeroWidthSpaces(StdSv(piece)));
  }
  return pieces;
}

bool IsNoSpaceScriptChar(int32_t c) {
  return IsChineseOrJapanese(c) || (c >= 0x0E00 && c <= 0x0EFF) ||  // Thai, Lao
         (c >= 0x0F00 && c <= 0x0FFF) ||                            // Tibetan
         (c >= 0x1000 && c <= 0x109F) ||                            // Myanmar
         (c >= 0x1780 && c <= 0x17FF) ||                            // Khmer
         (c >= 0xA000 && c <= 0xA48F);                              // Yi
}

bool IsCombiningOrVariationMark(int32_t c) {
  return FindCodepoint(kCombiningOrVariationMarks, c) != nullptr;
}

bool IsBopomofoToneMark(int32_t c) {
  return c == 0x2C7 || (c >= 0x2C9 && c <= 0x2CB) || c == 0x2D9;
}

bool IsKoreanKeyboardLetter(int32_t c) {
  return FindCodepoint(kKoreanKeyboardLetters, c) != nullptr;
}

bool IsHebrewPoint(int32_t c) {
  return (c >= 0x5B0 && c <= 0x5B9) || c == 0x5BB || c == 0x5BC || c == 0x5C1 || c == 0x5C2;
}

bool ContainsChineseLetter(std::string_view text) { return AnyBeyondAscii(text, IsChineseLetter); }

bool ContainsChineseOrJapanese(std::string_view text) {
  return AnyBeyondAscii(text, IsChineseOrJapanese);
}

bool StartsWithChineseOrJapanese(std::string_view text) {
  // The result of decoding is not looked at, so the decoder has to set c for empty or cut-off text
  // too.
  int32_t c;
  DecodeUtf8Checked(text, &c);
  return IsChineseOrJapanese(c);
}

bool HasCharOtherThanLowerSpaceCjk(std::string_view text) {
  // This looks at bytes: a byte of a longer character fails it, and the text is then judged by
  // code points, where é or a tab is still accepted.
  const auto is_plain = [](char c) { return absl::ascii_islower(c) || c == ' '; };
  if (std::all_of(text.begin(), text.end(), is_plain)) return false;  // most texts
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  return std::any_of(codepoints.begin(), codepoints.end(), [](int32_t c) {
    return !IsLowerCodepoint(c) && !IsWhitespaceCodepoint(c) && !IsCjkCodepoint(c);
  });
}

std::string_view WordSeparatorFor(std::string_view text) {
  // One such character anywhere is enough, so "ab中" gets no space. Hangul is in neither set and
  // gets one.
  return ContainsChineseOrJapanese(text) ? "" : " ";
}

bool EndsWithAlnumIgnoringSpaces(std::string_view text) {
  if (text.empty()) return false;
  // Empty text has already returned false, whereas text that becomes empty here held nothing but
  // white space and returns true.
  text.remove_suffix(WhitespaceProperty().SpanBackwards(text));
  if (text.empty()) return true;
  const char* end = text.data() + text.size();
  const char* last = Utf8PrevCharStart(text.data(), end);
  int32_t c;
  DecodeUtf8Checked({last, static_cast<size_t>(end - last)}, &c);
  return IsAlnumCodepoint(c);
}

int32_t NthCodepointFromEnd(std::string_view text, int k) {
  if (k < 0) return 0;
  // Every span of a text is asked for its end with each key: decode no more than that takes.
  if (k == 0 && !text.empty() && absl::ascii_isascii(text.back())) return text.back();
  constexpr size_t kMaxLength = 4;
  // A character takes at most four bytes, so the last 4 * (k + 1) bytes hold at least k + 1 code
  // points: 8 bytes for k = 1. The cast comes before the addition so that the largest int does not
  // overflow.
  const size_t needed = kMaxLength * (static_cast<size_t>(k) + 1);
  // The cut may fall inside a character, so the start moves back over continuation bytes;
  // otherwise the tail of that character would be decoded as broken text.
  size_t begin = text.size() > needed ? text.size() - needed : 0;
  while (begin > 0 && IsUtf8Continuation(text[begin])) --begin;
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text.substr(begin));
  if (static_cast<size_t>(k) >= codepoints.size()) return 0;
  return codepoints[codepoints.size() - 1 - k];
}

std::string StripPrivateUseCodepoints(std::string_view text) {
  if (IsPlainAscii(text)) return std::string(text);
  UnicodeText stripped;
  for (const int32_t c : UTF8ToUnicodeText(text)) {
    // U+EE5C lies in this range, so ReplaceBackslashPlaceholder has to run before this function if
    // the backslash is to survive.
    if (c < 0xE000 || c > 0xF8FF) stripped.push_back(c);
  }
  return stripped.ToString();
}

bool StartsWithChShZh(std::string_view text) {
  // At least one byte must follow the two letters: "shi" passes and "sh" does not. Capitals do not
  // match.
  return text.size() >= 3 && (text[0] == 'c' || text[0] == 's' || text[0] == 'z') && text[1] == 'h';
}

bool StartsWithVowelLetter(std::string_view text) {
  return text.size() >= 2 && std::string_view("aeiou").find(text[0]) != text.npos;
}

bool HasCombiningAcuteOnListedChar(std::string_view text) {
  const std::vector<int32_t> codepoints = CodepointsFromUtf8(text);
  return std::adjacent_find(codepoints.begin(), codepoints.end(), [](int32_t c, int32_t next) {
           return next == kCombiningAcute && IsStressableVowel(c);
         }) != codepoints.end();
}

std::string RemoveStressMarks(std::string_view text) {
  // Kept outside the lambda and captured by reference, because std::remove_if may copy its
  // predicate and the copies must share it.
  int32_t previous = 0;
  return WithoutCodepoints(text, [&previous](int32_t c) {
    const bool is_stress = c == kCombiningAcute && IsStressableVowel(previous);
    // Removed accents are remembered too, so of two accents after one vowel the first goes and the
    // second stays.
    previous = c;
    return is_stress;
  });
}

std::string StripCodepointsMatching(std::string_view text) {
  return WithoutCodepoints(text, IsHebrewPoint);
}

std::string ReplaceBackslashPlaceholder(std::string_view text) {
  return absl::StrReplaceAll(Sv(text), {{"\uEE5C", "\\"}});
}

std::string_view TextAfterLastSentenceStart(std::string_view text, bool* found) {
  constexpr std::string_view kSentenceStart = "<S>";
  const size_t start = text.rfind(kSentenceStart);
  *found = start != text.npos;
  // In "<S> a <S> b" the last mark starts at 6, so the result begins at 9 and is " b", with its
  // space.
  return *found ? text.substr(start + kSentenceStart.size()) : text;
}
