#ifndef I18N_UTF8_UNICODE_PROPERTY_H_
#define I18N_UTF8_UNICODE_PROPERTY_H_

#include <cstddef>
#include <cstdint>
#include <string_view>

#include "util/utf8/unicodetext.h"

// A set of code points, tested against characters and runs of text. Malformed text belongs to no
// set.
class UnicodeProperty {
 public:
  using Test = bool (*)(int32_t codepoint);
  explicit constexpr UnicodeProperty(Test test) : test_(test) {}

  bool Holds(int32_t codepoint) const { return test_(codepoint); }
  // The character that starts the text.
  bool Holds(std::string_view text) const;
  bool Holds(UnicodeText::const_iterator position) const { return Holds(*position); }
  bool Holds(UnicodeText::const_reverse_iterator position) const { return Holds(*position); }

  // The number of bytes of the longest run of members at the start and at the end of the text.
  size_t Span(std::string_view text) const;
  size_t SpanBackwards(std::string_view text) const;
  // The number of bytes before the first member.
  size_t SpanNot(std::string_view text) const;

  // Spans of members, or of others, as places in a text.
  UnicodeText::const_iterator Span(UnicodeText::const_iterator begin,
                                   UnicodeText::const_iterator end) const;
  UnicodeText::const_iterator SpanNot(UnicodeText::const_iterator begin,
                                      UnicodeText::const_iterator end) const;

 private:
  const Test test_;
};

const UnicodeProperty& HorizWhitespaceProperty();
const UnicodeProperty& WhitespaceProperty();
const UnicodeProperty& ChineseLetterProperty();
const UnicodeProperty& JapaneseLetterProperty();
const UnicodeProperty& ThaiLetterProperty();
const UnicodeProperty& UpperProperty();
const UnicodeProperty& TitleProperty();
const UnicodeProperty& LowerProperty();

bool IsUpperCodepoint(int32_t codepoint);
bool IsUpperUtf8Char(std::string_view character);
bool IsLowerCodepoint(int32_t codepoint);
bool IsWhitespaceCodepoint(int32_t codepoint);
bool IsWhitespaceUtf8Char(std::string_view character);
bool IsChineseLetter(int32_t codepoint);
// Han, kana, bopomofo and Hangul; no ASCII.
bool IsCjkCodepoint(int32_t codepoint);
// Letters, marks and numbers of any script, and a few signs that are typed inside words, "+" and
// "_" among them.
bool IsAlnumCodepoint(int32_t codepoint);

#endif  // I18N_UTF8_UNICODE_PROPERTY_H_
