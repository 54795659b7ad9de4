/*
 * Answers what key correction asks about a single key: its name in the predictions, whether a
 * point lies in it, and how to type it in place of another. Everything that concerns case goes
 * through the language utilities, because case depends on the language; these must outlive the
 * object. The geometry and the debug texts are static and need no language.
 */
#include "inputmethod/keyboard/decoder/runtime5/keycorrection/key-correction-utils.h"

#include "absl/strings/str_cat.h"
#include "base/logging.h"
#include "inputmethod/keyboard/decoder/runtime5/language/language-utils-interface.h"
#include "util/utf8/utf8.h"

namespace keyboard {
namespace decoder {
namespace keycorrection {
namespace {

// Keeps the first character when a change of case yields several.
int32_t FirstCodepoint(const std::string& text) {
  int32_t codepoint;
  DecodeUtf8Char(text.c_str(), &codepoint);
  return codepoint;
}

}  // namespace

KeyCorrectionUtils::KeyCorrectionUtils(const LanguageUtilsInterface* language_utils)
    : language_utils_(language_utils) {
  CHECK(language_utils != nullptr);
}

std::string KeyCorrectionUtils::ToLowerCase(const std::string& text) const {
  return language_utils_->ToLowerCase(text);
}

int32_t KeyCorrectionUtils::ToLowerCase(int32_t codepoint) const {
  // The language utilities change the case of texts, not of single characters, so the codepoint
  // makes a round trip through UTF-8.
  return FirstCodepoint(ToLowerCase(CodepointsToUtf8({codepoint})));
}

std::string KeyCorrectionUtils::KeyString(const Key& key) const {
  // The space key is recognized by its label, not by its code. For other keys the label goes
  // before the code, and the code serves keys without a label.
  if (key.label() == " ") return "sil";
  return ToLowerCase(key.label().empty() ? CodepointsToUtf8({key.code()}) : key.label());
}

bool KeyCorrectionUtils::IsPointInsideKey(const Key& key, float x, float y, float fraction) {
  // With fraction 0.5, a key at 5 with width 10 takes x from 2.5 up to, but not including, 7.5.
  const float x_reach = fraction * key.width() / 2;
  const float y_reach = fraction * key.height() / 2;
  return key.x() - x_reach <= x && x < key.x() + x_reach && key.y() - y_reach <= y &&
         y < key.y() + y_reach;
}

void KeyCorrectionUtils::ReplaceTappedKey(const Key& key, TouchPoint* point) const {
  if (point->has_text()) {
    // Text that lower-casing leaves unchanged counts as small, which includes characters without
    // case.
    const bool lower = point->text() == ToLowerCase(point->text());
    point->set_text(lower ? ToLowerCase(key.label()) : language_utils_->ToUpperCase(key.label()));
  } else if (point->tapped_code() == ToLowerCase(point->tapped_code())) {
    point->set_tapped_code(ToLowerCase(key.code()));
  } else {
    point->set_tapped_code(
        FirstCodepoint(language_utils_->ToUpperCase(CodepointsToUtf8({key.code()}))));
  }
}

std::string KeyCorrectionUtils::DebugString(const Key& key) {
  // Negative codes belong to special keys and are no characters, so they are not turned into
  // UTF-8.
  const std::string character = key.code() < 0 ? "" : CodepointsToUtf8({key.code()});
  return absl::StrCat("Key : [intV|", key.code(), "| charV=|", character, "| t=|", key.label(),
                      "| x=", key.x() - key.width() / 2, "..", key.x() + key.width() / 2,
                      " y=", key.y() - key.height() / 2, "..", key.y() + key.height() / 2, "]");
}

std::string KeyCorrectionUtils::DebugString(const KeyboardLayout& layout) {
  std::string text = absl::StrCat("Size = ", layout.keys_size(), "\nKeys:\n");
  for (const Key& key : layout.keys()) absl::StrAppend(&text, "--> ", DebugString(key), "\n");
  return text;
}

}  // namespace keycorrection
}  // namespace decoder
}  // namespace keyboard
