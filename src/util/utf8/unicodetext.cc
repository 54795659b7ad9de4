/*
 * Stores text that is interchange-valid and reads code points from it. Input is checked or
 * repaired on its way in, so the iterator decodes without checks of its own. A text either owns
 * its bytes or views the caller's, as `aliases_` tells, and each change to a viewed text goes
 * through Own() or drops the view.
 */
#include "util/utf8/unicodetext.h"

#include <algorithm>
#include <ios>

#include "base/logging.h"

int32_t UnicodeTextIterator::Current() const {
  // Through unsigned char, as a negative char would spread its sign bit over the shifted result.
  const auto byte = [this](int i) { return static_cast<unsigned char>(position_[i]); };
  const auto tail = [&byte](int i) { return byte(i) & 0x3F; };
  switch (CharLength()) {
    case 1:
      return byte(0);
    case 2:
      // For example, C3 B1 gives 0x03 << 6 | 0x31, which is 0xF1.
      return (byte(0) & 0x1F) << 6 | tail(1);
    case 3:
      return (byte(0) & 0x0F) << 12 | tail(1) << 6 | tail(2);
    default:
      return (byte(0) & 0x07) << 18 | tail(1) << 12 | tail(2) << 6 | tail(3);
  }
}

int UnicodeTextIterator::CharLength() const { return Utf8CharLength(*position_); }

int UnicodeTextIterator::CopyUtf8Bytes(char* out) const {
  std::copy_n(position_, CharLength(), out);
  return CharLength();
}

UnicodeText::UnicodeText(const_iterator first, const_iterator last) {
  // Both iterators must come from the same text, or the length below means nothing.
  CHECK(first <= last) << " Incompatible iterators";
  owned_.assign(first.data(), last.data() - first.data());
}

// A copy owns its bytes even when `other` only views them, so it doesn't depend on the caller's
// buffer.
UnicodeText::UnicodeText(const UnicodeText& other) : owned_(other.utf8()) {}

// The copy is complete before the move replaces anything, so assigning a text to itself works.
UnicodeText& UnicodeText::operator=(const UnicodeText& other) { return *this = UnicodeText(other); }

UnicodeText& UnicodeText::CopyUtf8(std::string_view text) {
  owned_ = std::string(text);
  aliases_ = false;
  if (!IsInterchangeValidUtf8(owned_)) {
    LOG(WARNING) << "UTF-8 buffer is not interchange-valid.";
    ConvertToInterchangeValid(&owned_);
  }
  return *this;
}

UnicodeText& UnicodeText::PointToUtf8(std::string_view text) {
  if (IsInterchangeValidUtf8(text)) {
    alias_ = text;
    aliases_ = true;
    return *this;
  }
  LOG_EVERY_N_SEC(WARNING, 600) << "UTF-8 buffer is not interchange-valid.";
  owned_ = std::string(text);
  aliases_ = false;
  ConvertToInterchangeValid(&owned_);
  return *this;
}

void UnicodeText::append(const UnicodeText& text) { Own()->append(std::string(text.utf8())); }

void UnicodeText::push_back(int32_t codepoint) {
  if (IsInterchangeValidCodepoint(codepoint)) {
    AppendUtf8(codepoint, Own());
    return;
  }
  LOG(WARNING) << "Not an interchange-valid Unicode code point: 0x" << std::hex
               << static_cast<uint32_t>(codepoint);
  Own()->push_back(' ');
}

void UnicodeText::clear() {
  owned_.clear();
  // `alias_` keeps its old value, which isn't read while this is false.
  aliases_ = false;
}

std::string* UnicodeText::Own() {
  // The viewed bytes are copied before the first change, so the caller's buffer is never written.
  if (aliases_) owned_ = std::string(alias_);
  aliases_ = false;
  return &owned_;
}

UnicodeText UTF8ToUnicodeText(std::string_view text) {
  UnicodeText result;
  result.PointToUtf8(text);
  return result;
}
