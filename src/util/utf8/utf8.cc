/*
 * Decodes, encodes, counts, checks and repairs UTF-8. Decode() is the base: the other readers pass
 * it a size limit and derive from its length and code point whether a character is good. The two
 * span functions measure valid prefixes, skipping ASCII eight bytes at a time and taking the rest
 * character by character. The validity checks and repairs build on these spans, so what counts as
 * valid is decided in one place.
 */
#include "util/utf8/utf8.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "base/logging.h"

namespace {

bool IsSurrogate(int32_t c) { return c >= 0xD800 && c <= 0xDFFF; }

// A byte is only read when those before it call for it, so a NUL ends the character as well.
int Decode(const char* text, size_t size, int32_t* codepoint) {
  const auto byte = [text](int i) { return static_cast<unsigned char>(text[i]); };
  const auto tail = [&byte](int i) { return byte(i) & 0x3F; };
  *codepoint = kReplacementCodepoint;
  // A 0 comes from these size checks alone and means that more bytes could still complete the
  // character. Bytes at hand are judged first, so a wrong second byte gives 1 even in a short
  // text.
  if (size < 1) return 0;
  const int32_t lead = byte(0);
  if (lead < 0x80) {
    *codepoint = lead;
    return 1;
  }
  if (size < 2) return 0;
  // A first byte below 0xC0 is here a continuation byte without a lead.
  if (!IsUtf8Continuation(text[1]) || lead < 0xC0) return 1;
  if (lead < 0xE0) {
    const int32_t c = (lead & 0x1F) << 6 | tail(1);
    // A value that fits a shorter form is refused: C0 80 would give 0, which needs one byte.
    if (c < 0x80) return 1;
    *codepoint = c;
    return 2;
  }
  if (size < 3) return 0;
  if (!IsUtf8Continuation(text[2])) return 1;
  if (lead < 0xF0) {
    const int32_t c = (lead & 0x0F) << 12 | tail(1) << 6 | tail(2);
    // Surrogates pass here, as ED A0 80 gives 0xD800. Callers that don't want them test for them.
    if (c < 0x800) return 1;
    *codepoint = c;
    return 3;
  }
  if (size < 4) return 0;
  if (lead >= 0xF8 || !IsUtf8Continuation(text[3])) return 1;
  const int32_t c = (lead & 0x07) << 18 | tail(1) << 12 | tail(2) << 6 | tail(3);
  // F4 90 80 80 gives 0x110000, just past the last code point.
  if (c < 0x10000 || c > 0x10FFFF) return 1;
  *codepoint = c;
  return 4;
}

// The length of the well-formed character at the start of the text, 0 when there is none.
int WellFormedLength(std::string_view text, int32_t* codepoint) {
  int length;
  // The decoder must run first, since it sets both `*codepoint` and `length`.
  return DecodeUtf8CharOk(text, codepoint, &length) && !IsSurrogate(*codepoint) ? length : 0;
}

// The length of the run of bytes from first to last at the start of the text, in steps of eight.
template <uint64_t kFirst, uint64_t kLast>
size_t SkipPlainAscii(std::string_view text) {
  // Multiplying a byte value by this repeats it in all eight bytes of a word.
  constexpr uint64_t kOnes = 0x0101010101010101;
  constexpr uint64_t kHigh = 0x80 * kOnes;
  size_t skipped = 0;
  // A word is skipped whole or not at all, so up to seven plain bytes at the end, or more before a
  // byte out of range, are left to the caller's slower path.
  for (uint64_t word; text.size() - skipped >= 8; skipped += 8) {
    // Each test moves a limit onto the high bit. With kLast 0x7E, 1 is added to each byte, so 0x7F
    // becomes 0x80 and shows. With kFirst 0x20, the high bit is set before subtracting: 0x1F gives
    // 0x9F - 0x20 = 0x7F and loses the bit, while 0x20 gives 0x80 and keeps it.
    std::memcpy(&word, text.data() + skipped, 8);
    // With the high bits clear, no byte carries into the next.
    if ((word & kHigh) != 0 || ((word + (0x7F - kLast) * kOnes) & kHigh) != 0 ||
        (((word | kHigh) - kFirst * kOnes) & kHigh) != kHigh) {
      break;
    }
  }
  return skipped;
}

}  // namespace

int DecodeUtf8Checked(std::string_view text, int32_t* codepoint) {
  return Decode(text.data(), text.size(), codepoint);
}

int DecodeUtf8CharNoLimit(const char* text, int32_t* codepoint) {
  // With this size no length check can fail, so the result is at least 1. The end of the text must
  // stop the decoder instead: a NUL is no continuation byte.
  return Decode(text, std::numeric_limits<size_t>::max(), codepoint);
}

bool DecodeUtf8CharOk(std::string_view text, int32_t* codepoint, int* length) {
  *length = DecodeUtf8Checked(text, codepoint);
  // A real U+FFFD takes three bytes, while the one that stands for an error comes with length 0 or
  // 1.
  return *length == 3 || *codepoint != kReplacementCodepoint;
}

bool Utf8HasFullChar(std::string_view text) {
  if (text.empty()) return false;
  if (static_cast<signed char>(text[0]) >= 0) return true;
  // A lone continuation byte announces 1, but Decode() wants a second byte before it calls it bad,
  // hence the minimum of 2.
  return text.size() >= static_cast<size_t>(std::max(2, Utf8CharLength(text[0])));
}

int EncodeUtf8(int32_t codepoint, char* out) {
  // Captures by reference, so it sees the replacement made below.
  const auto tail = [&codepoint](int shift) {
    return static_cast<char>(0x80 | (codepoint >> shift & 0x3F));
  };
  if (codepoint < 0 || codepoint > 0x10FFFF) codepoint = kReplacementCodepoint;
  if (codepoint < 0x80) {
    out[0] = static_cast<char>(codepoint);
    return 1;
  }
  if (codepoint < 0x800) {
    out[0] = static_cast<char>(0xC0 | codepoint >> 6);
    out[1] = tail(0);
    return 2;
  }
  if (codepoint < 0x10000) {
    // For example, 0x20AC gives E0 | 2, then 80 | 02 and 80 | 2C: the bytes E2 82 AC.
    out[0] = static_cast<char>(0xE0 | codepoint >> 12);
    out[1] = tail(6);
    out[2] = tail(0);
    return 3;
  }
  out[0] = static_cast<char>(0xF0 | codepoint >> 18);
  out[1] = tail(12);
  out[2] = tail(6);
  out[3] = tail(0);
  return 4;
}

int EncodeUtf8Checked(int32_t codepoint, char* out) {
  return EncodeUtf8(IsSurrogate(codepoint) ? kReplacementCodepoint : codepoint, out);
}

void AppendUtf8(int32_t codepoint, std::string* text) {
  // Negative values must not take the short way, as they are to become U+FFFD.
  if (codepoint >= 0 && codepoint < 0x80) {
    text->push_back(static_cast<char>(codepoint));
    return;
  }
  char bytes[4];
  text->append(bytes, EncodeUtf8Checked(codepoint, bytes));
}

void DecodeUtf8ToCodepoints(std::string_view text, std::vector<int32_t>* codepoints) {
  codepoints->clear();
  // Enough for any text, since a code point uses at least one byte.
  codepoints->reserve(text.size());
  while (!text.empty()) {
    int32_t c;
    int length;
    // The length is 0 for a character cut off at the end, and the loop would not advance. With 1,
    // E2 82 gives two U+FFFD.
    if (!DecodeUtf8CharOk(text, &c, &length)) length = 1;
    codepoints->push_back(c);
    text.remove_prefix(length);
  }
}

std::vector<int32_t> CodepointsFromUtf8(std::string_view text) {
  std::vector<int32_t> codepoints;
  DecodeUtf8ToCodepoints(text, &codepoints);
  return codepoints;
}

std::string CodepointsToUtf8(absl::Span<const int32_t> codepoints) {
  std::string text;
  text.reserve(codepoints.size());
  for (const int32_t c : codepoints) AppendUtf8(c, &text);
  return text;
}

int Utf8CharLength(char first_byte) {
  const auto byte = static_cast<unsigned char>(first_byte);
  return byte < 0xC0 ? 1 : byte < 0xE0 ? 2 : byte < 0xF0 ? 3 : 4;
}

int Utf8CodepointCount(std::string_view text) {
  int count = 0;
  for (const char byte : text) count += !IsUtf8Continuation(byte);
  return count;
}

int Utf8LengthInChars(std::string_view text) {
  int steps = 0;
  // The last step may jump past the end: "a\xF0" goes from 0 to 1 to 5 and counts 2.
  for (size_t i = 0; i < text.size(); i += Utf8CharLength(text[i])) ++steps;
  return steps;
}

const char* Utf8SkipChars(const char* text, int n) {
  for (; n > 0; --n) {
    for (int left = Utf8CharLength(*text); left > 0; --left) {
      // Tested at each byte, so a cut-off character can't carry the pointer over the NUL.
      if (*text == '\0') return text;
      ++text;
    }
  }
  return text;
}

const char* Utf8PrevCharStart(const char* start, const char* position) {
  if (position <= start) return position;
  do {
    // Steps back once before looking, then over continuation bytes, and stops at `start` even when
    // that is one of them.
    --position;
  } while (position > start && IsUtf8Continuation(*position));
  return position;
}

bool UniLib::IsValidCodepoint(int32_t c) { return c >= 0 && c <= 0x10FFFF && !IsSurrogate(c); }

bool IsInterchangeValidCodepoint(int32_t c) {
  // Negative values end here too and are refused.
  if (c < 0x20) return c == '\t' || c == '\n' || c == '\f' || c == '\r';
  if (c >= 0x7F && c <= 0x9F) return false;
  if (c >= 0xFDD0 && c <= 0xFDEF) return false;
  // The mask finds the last two code points of each plane, such as 0x1FFFE and 0x1FFFF.
  return UniLib::IsValidCodepoint(c) && (c & 0xFFFE) != 0xFFFE;
}

size_t SpanStructurallyValidUtf8(std::string_view text) {
  size_t span = 0;
  while (true) {
    span += SkipPlainAscii<0, 0x7F>(text.substr(span));
    int32_t c;
    const int length = WellFormedLength(text.substr(span), &c);
    // Also the way out at the end, where the empty rest has length 0.
    if (length == 0) return span;
    span += length;
  }
}

size_t SpanInterchangeValidUtf8(std::string_view text) {
  size_t span = 0;
  while (true) {
    // The range leaves out tab and line feed, which then pass one at a time through the check
    // below.
    span += SkipPlainAscii<0x20, 0x7E>(text.substr(span));
    int32_t c;
    const int length = WellFormedLength(text.substr(span), &c);
    if (length == 0 || !IsInterchangeValidCodepoint(c)) return span;
    span += length;
  }
}

bool IsStructurallyValidUtf8(std::string_view text) {
  return SpanStructurallyValidUtf8(text) == text.size();
}

bool IsInterchangeValidUtf8(std::string_view text) {
  return SpanInterchangeValidUtf8(text) == text.size();
}

size_t ReplaceInvalidUtf8Bytes(const char* src, size_t src_bytes, char replace_char, char* dst,
                               size_t dst_bytes) {
  CHECK(dst_bytes >= src_bytes);
  // The replacement must be valid by itself, so that it can't join with neighbouring bytes.
  CHECK(replace_char >= 0x20 && replace_char <= 0x7E);
  // Leaves before memmove, so an empty input needs no real pointers.
  if (src_bytes == 0) return 0;
  std::memmove(dst, src, src_bytes);
  const std::string_view text(dst, src_bytes);
  // Each round jumps over a valid span and overwrites the one byte after it. The bytes of a
  // surrogate, ED A0 80, thus become three replacements.
  for (size_t i = 0; (i += SpanStructurallyValidUtf8(text.substr(i))) < src_bytes; ++i) {
    dst[i] = replace_char;
  }
  return src_bytes;
}

std::string ReplaceInvalidUtf8Copy(std::string_view text, char replace_char) {
  std::string copy(text.size(), '\0');
  ReplaceInvalidUtf8Bytes(text.data(), text.size(), replace_char, copy.data(), copy.size());
  return copy;
}

void ConvertToInterchangeValid(std::string* text) {
  std::string valid;
  valid.reserve(text->size());
  for (std::string_view rest = *text; !rest.empty();) {
    const size_t span = SpanInterchangeValidUtf8(rest);
    valid.append(rest.substr(0, span));
    rest.remove_prefix(span);
    // Without this, a text that ends in a valid span would gain a space.
    if (rest.empty()) break;
    int32_t c;
    int length;
    // A character that decodes but isn't allowed goes as a whole, so EF BF BF leaves one space.
    // Malformed bytes go one by one, so C0 80 leaves two.
    rest.remove_prefix(DecodeUtf8CharOk(rest, &c, &length) ? length : 1);
    valid += ' ';
  }
  *text = std::move(valid);
}

Utf8FixedLengthDelimiter::Utf8FixedLengthDelimiter(int length) : length_(length) {
  // With 0, Find() would return the position it was given and no piece would advance.
  CHECK(0 < length);
}

absl::string_view Utf8FixedLengthDelimiter::Find(absl::string_view text, size_t position) const {
  const std::string_view all(text.data(), text.size());
  // Fewer bytes than characters wanted means that the rest is the last piece. An empty view at the
  // end tells StrSplit that no delimiter follows. `position` must not exceed the size, as the
  // subtraction is unsigned.
  if (all.size() - position < static_cast<size_t>(length_)) return text.substr(all.size());
  for (int i = 0; i < length_ && position < all.size(); ++i) {
    int32_t c;
    const int length = WellFormedLength(all.substr(position), &c);
    position += length == 0 ? 1 : length;
  }
  // The delimiter is empty, so the split drops no bytes. For "añ€😀x" and length 2 the cuts fall at
  // bytes 3 and 10.
  return text.substr(position, 0);
}
