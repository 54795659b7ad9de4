#ifndef UTIL_UTF8_UTF8_H_
#define UTIL_UTF8_UTF8_H_

#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "absl/strings/string_view.h"
#include "absl/types/span.h"

// All text is UTF-8 in byte strings; a code point is an int32_t, since callers use -1 for "none".
// Decoding never fails: what is malformed reads as U+FFFD.

constexpr int32_t kReplacementCodepoint = 0xFFFD;

// One character

// Reads the first character of the text and returns its length in bytes: 1 with U+FFFD for a bad
// byte, 0 with U+FFFD when the text is empty or ends inside the character. Encoded surrogates are
// read as they are.
int DecodeUtf8Checked(std::string_view text, int32_t* codepoint);

// Reads the first character of a text that is known to be whole or ends with a NUL, and returns its
// length in bytes, which is never 0.
int DecodeUtf8CharNoLimit(const char* text, int32_t* codepoint);
inline int DecodeUtf8Char(const char* text, int32_t* codepoint) {
  return DecodeUtf8CharNoLimit(text, codepoint);
}

// True for a good character, an encoded U+FFFD included. The length is that of DecodeUtf8Checked.
bool DecodeUtf8CharOk(std::string_view text, int32_t* codepoint, int* length);

// True when the text holds as many bytes as its first one announces.
bool Utf8HasFullChar(std::string_view text);

// Write 1 to 4 bytes and return their number. Values that are no code points become U+FFFD; the
// first form writes surrogates as they are, the second turns them into U+FFFD too.
int EncodeUtf8(int32_t codepoint, char* out);
int EncodeUtf8Checked(int32_t codepoint, char* out);

// Appends one character, as EncodeUtf8Checked writes it.
void AppendUtf8(int32_t codepoint, std::string* text);

// Whole texts

// Every bad byte gives one U+FFFD.
void DecodeUtf8ToCodepoints(std::string_view text, std::vector<int32_t>* codepoints);
std::vector<int32_t> CodepointsFromUtf8(std::string_view text);
std::string CodepointsToUtf8(absl::Span<const int32_t> codepoints);

inline bool IsUtf8Continuation(char byte) { return static_cast<signed char>(byte) < -64; }

// The length that a first byte announces; 1 for a continuation byte.
int Utf8CharLength(char first_byte);

// The number of bytes that start a character.
int Utf8CodepointCount(std::string_view text);

// The number of steps through the text by announced lengths.
int Utf8LengthInChars(std::string_view text);

// The place n characters on in a text that ends with a NUL, or that NUL.
const char* Utf8SkipChars(const char* text, int n);

// The start of the character before `position`; `position` itself at the start of the text.
const char* Utf8PrevCharStart(const char* start, const char* position);

// Validity and repair
//
// Structurally valid text is well-formed UTF-8: shortest forms, no surrogates. Interchange-valid
// text also has no control characters but tab, line feed, form feed and carriage return, and no
// noncharacters.

namespace UniLib {
// Any code point but a surrogate.
bool IsValidCodepoint(int32_t codepoint);
}  // namespace UniLib

bool IsInterchangeValidCodepoint(int32_t codepoint);

// The length of the longest valid prefix.
size_t SpanStructurallyValidUtf8(std::string_view text);
size_t SpanInterchangeValidUtf8(std::string_view text);

bool IsStructurallyValidUtf8(std::string_view text);
bool IsInterchangeValidUtf8(std::string_view text);

// Copies the text, with a printable ASCII character in place of every byte that is not part of a
// well-formed character. The length stays. `dst` may be `src`.
size_t ReplaceInvalidUtf8Bytes(const char* src, size_t src_bytes, char replace_char, char* dst,
                               size_t dst_bytes);
std::string ReplaceInvalidUtf8Copy(std::string_view text, char replace_char);

// Makes the text interchange-valid in place: a space for each bad character or byte.
void ConvertToInterchangeValid(std::string* text);

// Splits a text into pieces of n characters, the last one maybe shorter:
// absl::StrSplit(Sv(text), Utf8FixedLengthDelimiter(1), absl::SkipEmpty()).
class Utf8FixedLengthDelimiter {
 public:
  explicit Utf8FixedLengthDelimiter(int length);
  absl::string_view Find(absl::string_view text, size_t position) const;

 private:
  const int length_;
};

#endif  // UTIL_UTF8_UTF8_H_
