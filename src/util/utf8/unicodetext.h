#ifndef UTIL_UTF8_UNICODETEXT_H_
#define UTIL_UTF8_UNICODETEXT_H_

#include <cstddef>
#include <cstdint>
#include <iterator>
#include <string>
#include <string_view>

#include "util/utf8/utf8.h"

// Walks the code points of interchange-valid text.
class UnicodeTextIterator {
 public:
  using iterator_category = std::bidirectional_iterator_tag;
  using value_type = int32_t;
  using difference_type = std::ptrdiff_t;
  using pointer = const int32_t*;
  using reference = int32_t;

  UnicodeTextIterator() = default;
  explicit UnicodeTextIterator(const char* position) : position_(position) {}

  int32_t Current() const;
  void Next() { position_ += CharLength(); }
  void Prev() {
    while (IsUtf8Continuation(*--position_)) {
    }
  }
  int CharLength() const;
  // Writes the bytes of the character and returns their number.
  int CopyUtf8Bytes(char* out) const;

  const char* data() const { return position_; }
  std::string_view character() const { return {position_, static_cast<size_t>(CharLength())}; }

  int32_t operator*() const { return Current(); }
  UnicodeTextIterator& operator++() {
    Next();
    return *this;
  }
  UnicodeTextIterator operator++(int) {
    const UnicodeTextIterator before = *this;
    Next();
    return before;
  }
  UnicodeTextIterator& operator--() {
    Prev();
    return *this;
  }
  UnicodeTextIterator operator--(int) {
    const UnicodeTextIterator before = *this;
    Prev();
    return before;
  }
  friend bool operator==(UnicodeTextIterator a, UnicodeTextIterator b) {
    return a.position_ == b.position_;
  }
  friend bool operator!=(UnicodeTextIterator a, UnicodeTextIterator b) { return !(a == b); }
  friend bool operator<(UnicodeTextIterator a, UnicodeTextIterator b) {
    return a.position_ < b.position_;
  }
  friend bool operator<=(UnicodeTextIterator a, UnicodeTextIterator b) { return !(b < a); }

 private:
  const char* position_ = nullptr;
};

// Interchange-valid UTF-8 text, walked by code points. It owns its bytes or, until it is changed,
// looks at those of the caller.
class UnicodeText {
 public:
  using const_iterator = UnicodeTextIterator;
  using const_reverse_iterator = std::reverse_iterator<UnicodeTextIterator>;

  UnicodeText() = default;
  UnicodeText(const_iterator first, const_iterator last);
  UnicodeText(const UnicodeText& other);
  UnicodeText& operator=(const UnicodeText& other);
  UnicodeText(UnicodeText&&) = default;
  UnicodeText& operator=(UnicodeText&&) = default;

  // Take the text's bytes, repaired when they need it. PointToUtf8 copies only then: otherwise the
  // caller's bytes must outlive this text.
  UnicodeText& CopyUtf8(std::string_view text);
  UnicodeText& PointToUtf8(std::string_view text);

  void append(const UnicodeText& text);
  // A code point that is not interchange-valid becomes a space.
  void push_back(int32_t codepoint);
  void clear();

  std::string_view utf8() const { return aliases_ ? alias_ : std::string_view(owned_); }
  std::string ToString() const { return std::string(utf8()); }
  bool empty() const { return utf8().empty(); }
  int size() const { return Utf8CodepointCount(utf8()); }  // in characters

  const_iterator begin() const { return const_iterator(utf8().data()); }
  const_iterator end() const { return const_iterator(utf8().data() + utf8().size()); }
  const_reverse_iterator rbegin() const { return const_reverse_iterator(end()); }
  const_reverse_iterator rend() const { return const_reverse_iterator(begin()); }

  friend bool operator==(const UnicodeText& a, const UnicodeText& b) {
    return a.utf8() == b.utf8();
  }
  friend bool operator!=(const UnicodeText& a, const UnicodeText& b) { return !(a == b); }

 private:
  std::string* Own();

  std::string owned_;
  std::string_view alias_;
  bool aliases_ = false;
};

// A text that points to the bytes when they are interchange-valid, and to a repaired copy if not.
UnicodeText UTF8ToUnicodeText(std::string_view text);

#endif  // UTIL_UTF8_UNICODETEXT_H_
